/*
 * Draws the breadcrumb path and the search field of the bar above the catalog. Neither component
 * keeps the path or the text itself: both show what they are given and report taps, typing, Enter
 * and Escape through callbacks. The search field can also be focused and blurred from outside
 * through its ref.
 */
import { Fragment, type KeyboardEvent, type Ref, use, useImperativeHandle, useRef } from "react";
import { ScrollView, StyleSheet, type TextInput, View } from "react-native";
import { LocaleContext } from "../../i18n/providers";
import { PressArea } from "../../tiles/press-area";
import { AppTextInput } from "../../widgets/app-text-input";
import { Text, useAppTheme } from "../../widgets/kit";
import type { CatalogPathEntry } from "./catalog-controller";
import {
  CATALOG_TOP_CHROME_HEIGHT,
  CATALOG_TOP_CHROME_INNER_HEIGHT,
  CATALOG_TOP_CHROME_PADDING_V,
  OUTER_GAP,
} from "./catalog-geometry";

export interface CatalogBreadcrumbProps {
  /**
   * From the top level down, without the Home crumb, which is added when drawing.
   */
  path: readonly CatalogPathEntry[];
  onNavigate: (path: readonly CatalogPathEntry[]) => void;
}

export function CatalogBreadcrumb({ path, onNavigate }: CatalogBreadcrumbProps) {
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  // Home in front shifts the crumbs by one, so a crumb's index is also the length of the path it
  // leads to. With Drinks and Hot open, Home gives an empty path, index 1 gives Drinks alone, and
  // index 2 is Hot itself.
  const crumbs = [{ id: "", name: t("catalog.home", "Home") }, ...path];
  return (
    <ScrollView
      horizontal
      showsHorizontalScrollIndicator={false}
      style={[styles.chrome, styles.path]}
      contentContainerStyle={styles.crumbs}
    >
      {crumbs.map((crumb, index) => {
        // The crumbs are one longer than the path, so this is the last one. At the top level that
        // is Home, which then cannot be pressed.
        const isCurrent = index === path.length;
        return (
          <Fragment key={crumb.id}>
            {index > 0 && (
              <Text variant="titleMedium" style={{ color: colors.onSurfaceVariant }}>
                {" / "}
              </Text>
            )}
            <PressArea
              disabled={isCurrent}
              accessibilityLabel={crumb.name}
              testID={`catalog-crumb-${index}`}
              onPress={() => onNavigate(path.slice(0, index))}
              style={styles.crumb}
            >
              <Text variant="titleMedium" style={{ color: isCurrent ? colors.onSurface : colors.primary }}>
                {crumb.name}
              </Text>
            </PressArea>
          </Fragment>
        );
      })}
    </ScrollView>
  );
}

/**
 * Callers get these two calls and not the text input itself.
 */
export interface CatalogSearchBarHandle {
  focus: () => void;
  blur: () => void;
}

export interface CatalogSearchBarProps {
  ref?: Ref<CatalogSearchBarHandle>;
  value: string;
  onChangeText: (text: string) => void;
  onSubmit: () => void;
  onClose: () => void;
}

export function CatalogSearchBar({ ref, value, onChangeText, onSubmit, onClose }: CatalogSearchBarProps) {
  const { t } = use(LocaleContext);
  const field = useRef<TextInput>(null);
  // The handle is made once and looks up the field at each call, so it needs no dependencies.
  // Without a mounted field the calls do nothing.
  useImperativeHandle(ref, () => ({ focus: () => field.current?.focus(), blur: () => field.current?.blur() }), []);
  // Escape is used up here, so that handlers further up do not react to the same key press.
  const closeOnEscape = (event: KeyboardEvent) => {
    if (event.key !== "Escape") return;
    event.preventDefault();
    event.stopPropagation();
    onClose();
  };
  // Key presses bubble up from the field to this view. The handler is spread in because the view's
  // type does not list onKeyDown. After Enter the field keeps the focus, ready for the next
  // search.
  return (
    <View {...{ onKeyDown: closeOnEscape }} style={[styles.chrome, styles.search]}>
      <AppTextInput
        ref={field}
        testID="catalog-search"
        aria-label={t("pos.search", "Search")}
        placeholder={t("catalog.searchPlaceholder", "Search name, SKU, barcode…")}
        value={value}
        onChangeText={onChangeText}
        onSubmitEditing={onSubmit}
        blurOnSubmit={false}
        returnKeyType="search"
        autoFocus
        autoCapitalize="none"
        autoCorrect={false}
        disableAutofill
        style={styles.searchField}
      />
    </View>
  );
}

/**
 * The zero minimum width lets a long path scroll instead of widening its row. In the reversed row,
 * the automatic right margin pushes a short path back to the left. A crumb's padding of 8 is
 * cancelled by its margin of -8, which widens the touch area without moving the words.
 */
const styles = StyleSheet.create({
  chrome: { flex: 1, minWidth: 0, paddingVertical: CATALOG_TOP_CHROME_PADDING_V },
  // A long path shows its end, the level on screen, without measuring anything.
  path: { flexDirection: "row-reverse", paddingVertical: 0 },
  crumbs: { alignItems: "center", paddingHorizontal: OUTER_GAP, marginRight: "auto" },
  // A finger may miss the word.
  crumb: { height: CATALOG_TOP_CHROME_HEIGHT, justifyContent: "center", paddingHorizontal: 8, marginHorizontal: -8 },
  search: { paddingLeft: OUTER_GAP },
  searchField: {
    height: CATALOG_TOP_CHROME_INNER_HEIGHT,
    minHeight: CATALOG_TOP_CHROME_INNER_HEIGHT,
    paddingVertical: 0,
    fontSize: 15,
  },
});
