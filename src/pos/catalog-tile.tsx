/*
 * Draws one square tile of the catalog: a category, a product, or the back, add and logo tiles.
 * The memoised function component reads language and theme through hooks and passes the theme on
 * to a class component, which overrides the colours, press props and content of the shared tile
 * button. The item's type decides between a sign, the logo and a picture with a name band. A tap
 * hands the whole item to the caller, and the only state added here is the address of a picture
 * that failed to load.
 */
import { memo, type ReactNode, use } from "react";
import { StyleSheet, Text, type TextStyle, View, type ViewStyle } from "react-native";
import placeholderUrl from "../assets/product-placeholder.svg";
import { formatMoney, t } from "../i18n";
import { LocaleContext } from "../i18n/providers";
import type { CatalogItem, CatalogProductItem } from "../sales/types";
import { type AppTheme, Icon, useAppTheme } from "../shell/widgets/kit";
import type { CatalogTileItem } from "./catalog-layers";
import {
  type ExtraPressProps,
  PressableTileButton,
  type PressableTileProps,
  type PressableTileState,
  TILE_RADIUS,
  type TileColors,
  tileSurface,
} from "./tile-button";
import { fitLettering, NOWHERE, TILE_TEXT_MARGIN } from "./tile-lettering";

/**
 * The memo compares these props by identity, so item and onTilePress have to stay the same objects
 * between renders. An inline arrow function as onTilePress would draw every tile again each time
 * the parent renders.
 */
export interface CatalogTileProps {
  item: CatalogTileItem;
  /**
   * Edge length, used for both width and height; the lettering is fitted to it as well.
   */
  size: number;
  onTilePress: (item: CatalogTileItem) => void;
}

/** Drawn again only for another item, size, theme or language. */
export const CatalogTile = memo(function CatalogTile(props: CatalogTileProps) {
  // The value is not used. Reading the context is what gets a memoised tile drawn again after a
  // change of language, because t and formatMoney are plain imports that trigger no render.
  use(LocaleContext);
  const theme = useAppTheme();
  // Without a positive size nothing is drawn, so no lettering or icon is ever fitted to a tile of
  // width 0.
  return props.size > 0 ? <CatalogTileButton {...props} theme={theme} /> : null;
});

interface ButtonProps extends CatalogTileProps, PressableTileProps {
  theme: AppTheme;
}

interface ButtonState extends PressableTileState {
  /** A picture that could not be drawn. */
  failedUri: string | null;
}

class CatalogTileButton extends PressableTileButton<ButtonProps, ButtonState> {
  /**
   * This initial value replaces the one of the base class as a whole, so pressed has to be
   * repeated here.
   */
  override state: ButtonState = { pressed: false, failedUri: null };

  override resolveColors(): TileColors {
    const { colors } = this.props.theme;
    // The cast allows a lookup with any tile type. Logo, category and product have no entry and
    // fall back to onSurface.
    const ripple = { back: colors.onSecondaryContainer, add: colors.onTertiaryContainer } as Record<string, string>;
    return { rippleColor: ripple[this.props.item.type] ?? colors.onSurface };
  }

  /**
   * The test id joins type and id, as in catalog-tile-category-10, so a category and a product
   * with the same id stay apart. A nameless item is announced by its type. Hidden overflow cuts
   * the picture to the rounded corners.
   */
  override getPressableProps(): ExtraPressProps {
    const { item, size, onTilePress } = this.props;
    return {
      onPress: () => onTilePress(item),
      testID: `catalog-tile-${item.type}-${item.id}`,
      accessibilityLabel: item.name || item.type,
      disableShadow: true,
      style: { width: size, height: size, borderRadius: TILE_RADIUS, overflow: "hidden" },
    };
  }

  override renderContent(): ReactNode {
    const { item, size, theme } = this.props;
    const { colors } = theme;
    switch (item.type) {
      case "back":
        // The arrow takes a quarter of the tile up to 28: a tile of 80 gets 20, and from 112
        // upwards it stays at 28.
        return (
          <SignFace color={colors.secondaryContainer}>
            <Icon name="arrow-left" size={Math.min(28, size / 4)} color={colors.onSecondaryContainer} />
            <SignText tileSize={size} fontSize={24} color={colors.onSecondaryContainer}>
              {t("catalog.back", "Back")}
            </SignText>
          </SignFace>
        );
      case "add":
        return (
          <SignFace color={colors.tertiaryContainer}>
            <SignText tileSize={size} fontSize={45} color={colors.onTertiaryContainer}>
              +
            </SignText>
            <SignText tileSize={size} fontSize={14} color={colors.onTertiaryContainer}>
              {t("catalog.addLine", "Position")}
            </SignText>
          </SignFace>
        );
      case "logo":
        return <img src="./icon.svg" alt="" draggable={false} style={logoStyle} />;
      default:
        // The cases above have narrowed the item to a category or a product.
        return this.renderGoods(item);
    }
  }

  private renderGoods(item: CatalogItem): ReactNode {
    const { size, theme } = this.props;
    // The failed address is remembered instead of a mere flag, so a later picture with another
    // address gets its own attempt.
    const uri = item.imageUri && item.imageUri !== this.state.failedUri ? item.imageUri : null;
    const isProduct = item.type === "product";
    const priceText = isProduct ? getPriceText(item) : "";
    // A product without a usable picture shows the placeholder; a category then shows just its
    // name band on the tile background.
    const source = uri ?? (isProduct ? placeholderUrl : null);
    const nameFont = isProduct ? theme.fonts.labelSmall : theme.fonts.titleMedium;
    return (
      <>
        {source && (
          <img
            src={source}
            alt=""
            draggable={false}
            // In the same frame as the tile: a picture that follows later looks like flicker.
            decoding="sync"
            onError={() => this.setState({ failedUri: uri })}
            style={pictureStyle}
          />
        )}
        <View style={[styles.band, isProduct ? styles.productBand : styles.categoryBand]}>
          <Text
            numberOfLines={2}
            style={[nameFont as TextStyle, styles.name, fitLettering(item.name, size, nameFont.fontSize)]}
          >
            {item.name}
          </Text>
          {isProduct && (
            <Text numberOfLines={1} style={[styles.price, fitLettering(priceText, size, 20, NOWHERE)]}>
              {priceText}
            </Text>
          )}
        </View>
        {isProduct && item.useStock && (
          <Badge side="left" color="#fff" backgroundColor={item.stock > 0 ? "#2e7d32" : "#d32f2f"}>
            {item.stock}
          </Badge>
        )}
        {isProduct && item.variantCount > 0 && (
          <Badge side="right" color={theme.colors.onPrimary} backgroundColor={theme.colors.primary}>
            {item.variantCount}
          </Badge>
        )}
      </>
    );
  }

  /**
   * The outer view has the same size as the button and carries the background, which shows
   * wherever the content leaves the tile uncovered, as around the logo.
   */
  override render(): ReactNode {
    const { size, theme } = this.props;
    return (
      <View style={[tileSurface, { width: size, height: size, backgroundColor: theme.colors.tileBackground }]}>
        {super.render()}
      </View>
    );
  }
}

/**
 * A parent's own price is ignored in favour of the range of its variants: 2 and 3.5 give both
 * amounts joined by a dash, 2 and 2 just one. A missing bound counts as 0.
 */
function getPriceText({ price, variantCount, variantMinPrice, variantMaxPrice }: CatalogProductItem): string {
  if (variantCount <= 0) return formatMoney(price);
  const [min, max] = [variantMinPrice ?? 0, variantMaxPrice ?? 0];
  return min === max ? formatMoney(min) : `${formatMoney(min)} - ${formatMoney(max)}`;
}

function SignFace({ color, children }: { color: string; children: ReactNode }) {
  return <View style={[styles.sign, { backgroundColor: color }]}>{children}</View>;
}

/**
 * The children must be a plain string, because the text itself is needed to fit the font size to
 * the tile.
 */
function SignText(props: { color: string; tileSize: number; fontSize: number; children: string }) {
  const { color, tileSize, fontSize, children } = props;
  return (
    <Text numberOfLines={1} style={[styles.signText, { color }, fitLettering(children, tileSize, fontSize)]}>
      {children}
    </Text>
  );
}

/**
 * The side becomes the style key, so stock on the left and variant count on the right can appear
 * together. A stock of 0 is still shown, in red like a negative one.
 */
function Badge(props: { side: "left" | "right"; color: string; backgroundColor: string; children: number }) {
  const { side, color, backgroundColor, children } = props;
  return (
    <View style={[styles.badge, { [side]: 5, backgroundColor }]}>
      <Text style={[styles.badgeText, { color }]}>{children}</Text>
    </View>
  );
}

/**
 * Plain CSS for an img element, which takes no StyleSheet entry. The picture fills the tile and is
 * cropped, not distorted; the band comes later in the tree and so lies over it.
 */
const pictureStyle = { position: "absolute", inset: 0, width: "100%", height: "100%", objectFit: "cover" } as const;
/**
 * Centred by the numbers: 14% on either side and 72% in between make 100%.
 */
const logoStyle = { position: "absolute", inset: "14%", width: "72%", height: "72%", objectFit: "contain" } as const;

/**
 * The product band sits at the bottom edge. The category band starts at half the height and moves
 * up by half its own, which keeps it centred with one line of text or two.
 */
const styles = StyleSheet.create({
  sign: { flex: 1, alignItems: "center", justifyContent: "center", paddingHorizontal: 4 },
  signText: { fontFamily: "system-ui, sans-serif", textAlign: "center", maxWidth: "100%" },
  band: { position: "absolute", left: 0, right: 0, backgroundColor: "rgba(0, 0, 0, 0.55)" },
  productBand: { bottom: 0, paddingHorizontal: TILE_TEXT_MARGIN, paddingTop: 4, paddingBottom: 4 },
  categoryBand: {
    top: "50%",
    transform: [{ translateY: "-50%" }],
    paddingHorizontal: TILE_TEXT_MARGIN,
    paddingVertical: 8,
  } as unknown as ViewStyle,
  name: { color: "#fff", textAlign: "center", overflowWrap: "anywhere", hyphens: "auto" } as TextStyle,
  price: { color: "#b8f0c8", fontFamily: "system-ui, sans-serif", fontWeight: "700", textAlign: "center" },
  badge: {
    position: "absolute",
    top: 5,
    minWidth: 20,
    height: 20,
    paddingHorizontal: 5,
    borderRadius: 10,
    alignItems: "center",
    justifyContent: "center",
  },
  badgeText: { fontFamily: "system-ui, sans-serif", fontSize: 12, fontWeight: "700" },
});
