/*
 * Draws one catalog tile as a pressable button whose face depends on the item's type: a sign, the
 * logo, a category or a product. The memoized function component reads theme, currency and
 * language from their contexts and hands what the class needs down as props. The class extends the
 * shared tile button, which supplies the pressing, and fills in colours, button properties and
 * content. Lettering is sized per tile, and a picture that fails to load is remembered in the
 * state so that the placeholder can take over.
 */
import { memo, type ReactNode, use, useId } from "react";
import { StyleSheet } from "react-native";
import placeholderUrl from "../../assets/product-placeholder.svg";
import { formatMoney, t } from "../../i18n";
import { CurrencyContext } from "../../i18n/currency-context";
import { LocaleContext } from "../../i18n/providers";
import type { CatalogItem, CatalogProductItem } from "../../sales/types";
import {
  type ExtraPressProps,
  PressableTileButton,
  type PressableTileProps,
  type PressableTileState,
  type TileColors,
} from "../../tiles/tile-button";
import { type AppTheme, Icon, useAppTheme } from "../../widgets/kit";
import type { CatalogTileItem } from "./catalog-layers";
import { fitLettering, NOWHERE } from "./tile-lettering";
import "./catalog-tile.css";

/** Ten columns on a small monitor. */
const TINY_TILE = 80;

export interface CatalogTileProps {
  item: CatalogTileItem;
  /** Of the box that the tile fills. */
  size: number;
  onTilePress: (item: CatalogTileItem) => void;
}

/** Drawn again only for another item, size, theme, language or currency. */
export const CatalogTile = memo(function CatalogTile(props: CatalogTileProps) {
  // The value is not used, but reading it subscribes the tile to the language. Without it the memo
  // would keep the old texts, since t and formatMoney are plain functions that make nothing
  // render.
  use(LocaleContext);
  const theme = useAppTheme();
  const currency = use(CurrencyContext);
  // Unique for each tile on the page, as the same item may be shown in the grid and in a dialog at
  // once.
  const faceId = useId();
  return props.size > 0 ? <CatalogTileButton {...props} theme={theme} currency={currency} faceId={faceId} /> : null;
});

interface ButtonProps extends CatalogTileProps, PressableTileProps {
  theme: AppTheme;
  currency: string;
  faceId: string;
}

interface ButtonState extends PressableTileState {
  /** A picture that could not be drawn. */
  failedUri: string | null;
}

class CatalogTileButton extends PressableTileButton<ButtonProps, ButtonState> {
  /**
   * Replaces the initial state of the base class, so pressed has to be set here as well.
   */
  override state: ButtonState = { pressed: false, failedUri: null };

  override resolveColors(): TileColors {
    const { colors } = this.props.theme;
    // Back and add have coloured faces and need a ripple that matches them. Types that are not
    // listed fall through to onSurface.
    const ripple = { back: colors.onSecondaryContainer, add: colors.onTertiaryContainer } as Record<string, string>;
    return { rippleColor: ripple[this.props.item.type] ?? colors.onSurface };
  }

  /**
   * The label is the bare name. For products and the add tile, describedBy points to the face, so
   * that price, stock and the like are announced too.
   */
  override getPressableProps(): ExtraPressProps {
    const { item, faceId, onTilePress, theme } = this.props;
    return {
      onPress: () => onTilePress(item),
      testID: `catalog-tile-${item.type}-${item.id}`,
      accessibilityLabel: item.name || item.type,
      describedBy: ["product", "add"].includes(item.type) ? faceId : undefined,
      style: [styles.tile, { backgroundColor: theme.colors.tileBackground }],
    };
  }

  override renderContent(): ReactNode {
    const { size, faceId } = this.props;
    return (
      <div id={faceId} className={size < TINY_TILE ? "tiny catalog-tile" : "catalog-tile"}>
        {this.renderFace()}
      </div>
    );
  }

  private renderFace(): ReactNode {
    const { item, size, theme } = this.props;
    const { colors } = theme;
    switch (item.type) {
      // The arrow is a quarter of the tile and at most 28: on a tile of 80 it is 20, and from 112
      // on it no longer grows.
      case "back":
        return (
          <div className="sign" style={{ background: colors.secondaryContainer, color: colors.onSecondaryContainer }}>
            <Icon name="arrow-left" size={Math.min(28, size / 4)} />
            <Sign tileSize={size} fontSize={24} text={t("catalog.back", "Back")} />
          </div>
        );
      case "add":
        return (
          <div className="sign" style={{ background: colors.tertiaryContainer, color: colors.onTertiaryContainer }}>
            <Sign tileSize={size} fontSize={45} text="+" />
            <Sign tileSize={size} fontSize={14} text={t("catalog.addLine", "Position")} />
          </div>
        );
      // The empty alt keeps the picture silent, because the button already carries the item's name
      // as its label.
      case "logo":
        return <img className="logo" src="./icon.svg" alt="" />;
      case "category":
        return (
          <>
            {this.renderPicture(item)}
            <div className="category band">
              <div className="name" style={fitLettering(item.name, size, 16)}>
                {item.name}
              </div>
            </div>
          </>
        );
      // With the other types handled above, the compiler narrows the item to a product here. A new
      // type in the union would show up as a type error in this call.
      default:
        return this.renderProduct(item);
    }
  }

  /**
   * The name is hidden from assistive technology because the button's label already says it.
   * NOWHERE keeps the price in one piece for the fitting: 15 characters on a tile of 130 get 126 /
   * (15 * 0.56) = 15 instead of the wanted 20.
   */
  private renderProduct(item: CatalogProductItem): ReactNode {
    const { size, theme, currency } = this.props;
    const price = getPriceText(item, currency);
    return (
      <>
        {this.renderPicture(item, placeholderUrl)}
        <div className="band">
          <div aria-hidden className="name" style={fitLettering(item.name, size, 12)}>
            {item.name}
          </div>
          <div className="price" style={fitLettering(price, size, 20, NOWHERE)}>
            {price}
          </div>
        </div>
        {item.useStock && <div className={item.stock > 0 ? "stock badge" : "stock out badge"}>{item.stock}</div>}
        {item.variantCount > 0 && (
          <div className="variants badge" style={{ background: theme.colors.primary, color: theme.colors.onPrimary }}>
            {item.variantCount}
          </div>
        )}
      </>
    );
  }

  /**
   * The failed address is compared, not a mere flag, so an item that gets another picture has it
   * tried at once. Categories pass no placeholder: without a usable picture they show just the
   * band with their name.
   */
  private renderPicture({ imageUri }: CatalogItem, placeholder?: string): ReactNode {
    const uri = imageUri && imageUri !== this.state.failedUri ? imageUri : null;
    const source = uri ?? placeholder;
    // Decoded in the same frame as the tile: a picture that follows later looks like flicker.
    return source && <img src={source} alt="" decoding="sync" onError={() => this.setState({ failedUri: uri })} />;
  }
}

/**
 * With variants, the range from lowest to highest replaces the product's own price, and a missing
 * bound counts as 0. The set merges equal bounds: 3 and 3 give one price, 3 and 5 give two with a
 * dash between.
 */
function getPriceText(item: CatalogProductItem, currency: string): string {
  const { price, variantCount, variantMinPrice, variantMaxPrice } = item;
  const prices = variantCount <= 0 ? [price] : [variantMinPrice ?? 0, variantMaxPrice ?? 0];
  return [...new Set(prices)].map((amount) => formatMoney(amount, { currency })).join(" - ");
}

/**
 * A lone plus sign of 45 on a tile of 100 becomes 45 * 100 / 130, rounded to 34.6.
 */
function Sign({ text, tileSize, fontSize }: { text: string; tileSize: number; fontSize: number }) {
  return <div style={fitLettering(text, tileSize, fontSize)}>{text}</div>;
}

const styles = StyleSheet.create({ tile: { width: "100%", height: "100%", overflow: "hidden" } });
