import { cloneElement, isValidElement, memo, type ReactElement, type ReactNode, useState } from "react";
import { type LayoutChangeEvent, StyleSheet, View, type ViewStyle } from "react-native";
import { t } from "../i18n";
import { useAppTheme } from "../widgets/kit";
import { PressArea, type PressHandler } from "./press-area";

/** Between the popup and each edge of the catalog. */
export const CATALOG_FOG_POPUP_MARGIN = 16;

export interface FogHandlers {
  onFogPress?: PressHandler;
  onFogPressIn?: PressHandler;
  onFogPressOut?: PressHandler;
}

/** What an element above the fog is given. */
export interface OverFogProps {
  onDismiss?: PressHandler;
  onDismissPressIn?: PressHandler;
  onDismissPressOut?: PressHandler;
  /** Given where the page scrolls: the element reports how high it wants to be. */
  onContentHeight?: (height: number) => void;
}

export interface CatalogStageProps extends FogHandlers {
  catalog?: ReactNode;
  stacked: boolean;
  fog?: boolean;
  overFog?: ReactNode;
}

/** The catalog under a veil that dims it while a receipt panel is open, and closes that panel when pressed. */
export const CatalogStage = memo(function CatalogStage(props: CatalogStageProps) {
  const { catalog, stacked, fog = false, overFog, onFogPress, onFogPressIn, onFogPressOut } = props;
  const { colors } = useAppTheme();
  const [catalogHeight, setCatalogHeight] = useState(0);
  const [overlayHeight, setOverlayHeight] = useState(0);
  const hasOverlay = isShown(overFog);
  if (!hasOverlay && overlayHeight !== 0) setOverlayHeight(0);

  const dismiss = { onDismiss: onFogPress, onDismissPressIn: onFogPressIn, onDismissPressOut: onFogPressOut };
  const popup = isValidElement(overFog)
    ? cloneElement(overFog as ReactElement<OverFogProps>, {
        ...dismiss,
        ...(stacked && { onContentHeight: setOverlayHeight }),
      })
    : overFog;
  const minHeight =
    stacked && hasOverlay ? Math.max(catalogHeight, overlayHeight + 2 * CATALOG_FOG_POPUP_MARGIN) : undefined;

  return (
    <View
      testID="catalog-stage"
      style={[
        stacked ? styles.stageBelow : styles.stageBeside,
        stacked && (fog || hasOverlay) && styles.grown,
        { backgroundColor: colors.background, minHeight },
      ]}
    >
      <View
        style={stacked ? styles.naturalHeight : styles.filled}
        onLayout={stacked ? (event: LayoutChangeEvent) => setCatalogHeight(event.nativeEvent.layout.height) : undefined}
      >
        {catalog}
      </View>
      <CatalogFogLayer fog={fog} documentScroll={stacked} {...dismiss}>
        {popup}
      </CatalogFogLayer>
    </View>
  );
});

export interface CatalogFogLayerProps {
  fog?: boolean;
  /** The page scrolls: the popup is as tall as its content. */
  documentScroll?: boolean;
  onDismiss?: PressHandler;
  onDismissPressIn?: PressHandler;
  onDismissPressOut?: PressHandler;
  /** The popup. A press beside it reaches the backdrop. */
  children?: ReactNode;
  accessibilityLabel?: string;
}

export const CatalogFogLayer = memo(function CatalogFogLayer(props: CatalogFogLayerProps) {
  const { fog = false, documentScroll = false, children, accessibilityLabel = t("common.close", "Close") } = props;
  const hasPopup = isShown(children);
  if (!fog && !hasPopup) return <View testID="catalog-fog-layer" pointerEvents="none" style={styles.layer} />;
  return (
    <View testID="catalog-fog-layer" pointerEvents="box-none" style={styles.layer}>
      <PressArea
        testID="catalog-fog-layer-backdrop"
        accessibilityLabel={accessibilityLabel}
        onPress={props.onDismiss}
        onPressIn={props.onDismissPressIn}
        onPressOut={props.onDismissPressOut}
        hidden={!fog}
        style={[styles.layer, fog && styles.fog]}
      />
      {hasPopup && (
        <View pointerEvents="box-none" style={[styles.popup, documentScroll && styles.centred]}>
          {children}
        </View>
      )}
    </View>
  );
});

const isShown = (node: ReactNode): boolean => node != null && node !== false && node !== "";

const styles = StyleSheet.create({
  stageBeside: { flexGrow: 2, flexShrink: 1, flexBasis: 0, minWidth: 0, overflow: "hidden" },
  // At least a window high, so that the page can scroll as far as the receipt above it grows.
  stageBelow: { width: "100%", flexShrink: 0, minHeight: "100%" },
  grown: { flexGrow: 1, alignSelf: "stretch" },
  filled: { flex: 1, minHeight: 0 },
  naturalHeight: { width: "100%" },
  layer: { position: "absolute", inset: 0 } as ViewStyle,
  fog: { backgroundColor: "rgba(0, 0, 0, 0.5)" },
  popup: { position: "absolute", inset: CATALOG_FOG_POPUP_MARGIN, alignItems: "center", zIndex: 1 } as ViewStyle,
  centred: { justifyContent: "center" },
});
