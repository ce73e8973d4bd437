/*
 * Draws one receipt line: picture, name, quantity and prices, total, and a short flash when the
 * line was added or bumped. The row is memoised on what it shows, and puts its parts into a press
 * area if it has a handler, else into a plain view. The parts get the line itself and work out
 * their texts from the shared money functions. A line without a price shows "?" both as price and
 * as total.
 */
import { memo, use, useId, useState } from "react";
import { Image, StyleSheet, type TextStyle, View, type ViewStyle } from "react-native";
import { useFormatMoney } from "../i18n/currency-context";
import { LocaleContext } from "../i18n/providers";
import { getProductImageUri } from "../sales/catalog/picture-uris";
import {
  clampRebatePct,
  receiptLineGrossTotal,
  receiptLineTotal,
  receiptLineUnitPrice,
  toNumber,
} from "../sales/money";
import type { ReceiptLine, ReturnedLine } from "../sales/types";
import { PressArea } from "../tiles/press-area";
import { isPosDialogSmall } from "../widgets/dialog-layout";
import { Icon, Text, useAppTheme } from "../widgets/kit";
import type { ReceiptLineFlash } from "./line-flash";

/** Lines of a stored receipt also tell what came back. */
export type ShownLine = ReceiptLine &
  Partial<Pick<ReturnedLine, "returnedQty" | "fullyReturned" | "partiallyReturned">>;

export interface ReceiptLineItemProps {
  line: ShownLine;
  /** Position in the list, for the alternating background. */
  index?: number;
  /**
   * Counts only together with a token; the list sets both on the flashing line and null on the
   * others.
   */
  flashKind?: ReceiptLineFlash["kind"] | null;
  /** A new one starts the flash once. */
  flashToken?: number | null;
  onPress?: (lineId: string) => void;
}

/** What can be seen of a line. Each change of a receipt brings new records of all its lines. */
const DRAWN_FIELDS = [
  "id",
  "name",
  "qty",
  "price",
  "rebatePct",
  "settlement",
  "productId",
  "imghash",
  "imageUri",
  "returnedQty",
  "fullyReturned",
  "partiallyReturned",
] as const satisfies (keyof ShownLine)[];

/**
 * True keeps the row as it was drawn. A field that a part of the row begins to show must also join
 * the list above, or the row goes stale when only that field changes. The handler is compared as
 * well, since a skipped redraw would leave the old one in place. A change of language gets through
 * regardless, because it comes by context.
 */
function isDrawnAlike(before: ReceiptLineItemProps, after: ReceiptLineItemProps): boolean {
  return (
    before.index === after.index &&
    before.flashKind === after.flashKind &&
    before.flashToken === after.flashToken &&
    before.onPress === after.onPress &&
    DRAWN_FIELDS.every((field) => before.line[field] === after.line[field])
  );
}

export const ReceiptLineItem = memo(function ReceiptLineItem(props: ReceiptLineItemProps) {
  const { line, index = 0, flashKind = null, flashToken = null, onPress } = props;
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  // The press area's label names only the item and hides its content from screen readers. These
  // ids point to quantity, prices and total as its description, so each of those parts must carry
  // its id.
  const [detailsId, totalsId] = [useId(), useId()];
  const background = index % 2 === 0 ? colors.surfaceContainerLow : colors.surfaceContainerHighest;
  // The picture's key is made of the fields that decide which picture is shown. When one changes,
  // the thumbnail starts afresh and forgets an earlier failure to load.
  const content = (
    <>
      <LineFlash kind={flashKind} token={flashToken} />
      <LineThumbnail key={`${line.productId} ${line.imghash} ${line.imageUri}`} line={line} />
      <LineDescription line={line} detailsId={detailsId} />
      <LineTotals line={line} id={totalsId} />
    </>
  );
  // The list looks a bumped row up by this very id to scroll to it, so a change here has to be
  // made there too.
  const testID = `receipt-line-${line.id}`;
  if (!onPress) {
    return (
      <View testID={testID} style={[styles.row, { backgroundColor: background }]}>
        {content}
      </View>
    );
  }
  return (
    <PressArea
      testID={testID}
      accessibilityLabel={t("receipt.editItem", "Edit {{name}}", { name: line.name })}
      describedBy={`${detailsId} ${totalsId}`}
      onPress={() => onPress(line.id)}
      style={({ pressed }) => [styles.row, { backgroundColor: pressed ? colors.surfaceContainerHigh : background }]}
    >
      {content}
    </PressArea>
  );
}, isDrawnAlike);

/** Fades by itself: the next change of the receipt takes the flash to another line, but doesn't cut this one short. */
function LineFlash({ kind, token }: { kind: ReceiptLineFlash["kind"] | null; token: number | null }) {
  const { colors } = useAppTheme();
  // Begins with the token the row was mounted with, but without a kind. So a row that is mounted
  // while already marked stays quiet, and only a later token makes it flash.
  const [last, setLast] = useState({ kind: null as ReceiptLineFlash["kind"] | null, token });
  // Set while drawing, so React redraws at once with the new flash. The tokens are equal then,
  // which ends the loop. Going from null to 4 stores 4; going back to null stores nothing, and the
  // fade runs on.
  if (kind && token !== null && token !== last.token) setLast({ kind, token });
  if (!last.kind) return null;
  const backgroundColor = last.kind === "bump" ? colors.secondaryContainer : colors.primaryContainer;
  // The token as key mounts a new view, and so restarts the animation when the same line flashes
  // twice. Presses pass through to the row.
  return <View key={last.token} pointerEvents="none" style={[flashStyles[last.kind], { backgroundColor }]} />;
}

/**
 * The line's own address wins; otherwise product id or image hash leads to one. Null means that
 * the placeholder is drawn.
 */
export function resolveLineImageUri(line: Pick<ReceiptLine, "imageUri" | "productId" | "imghash">): string | null {
  if (line.imageUri) return line.imageUri;
  if (!line.productId && !line.imghash) return null;
  try {
    // This runs while the row is drawn, so an error let through would take down the screen for the
    // sake of a picture.
    return getProductImageUri(line.productId, line.imghash);
  } catch {
    return null;
  }
}

function LineThumbnail({ line }: { line: ReceiptLine }) {
  const { colors } = useAppTheme();
  // Stays true until the thumbnail is mounted anew, so a broken address isn't tried again on each
  // redraw.
  const [hasFailed, setHasFailed] = useState(false);
  const uri = resolveLineImageUri(line);
  if (uri && !hasFailed) {
    return <Image source={{ uri }} resizeMode="cover" onError={() => setHasFailed(true)} style={styles.thumbnail} />;
  }
  return (
    <View style={[styles.thumbnail, { backgroundColor: colors.primaryContainer }]}>
      <Icon name="package-variant" size={22} color={colors.onPrimaryContainer} />
    </View>
  );
}

function LineDescription({ line, detailsId }: { line: ShownLine; detailsId: string }) {
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  const formatMoney = useFormatMoney();
  // The currency stays beside its amount where the text wraps.
  const formatUnbroken = (amount: number) => formatMoney(amount).replaceAll(" ", "\u00a0");
  // Both the reduced price and the percentage hang on this being above 0; without a rebate neither
  // is shown.
  const pct = clampRebatePct(line.rebatePct);
  const struck = line.fullyReturned && [styles.struck, { color: colors.onSurfaceVariant }];
  // Only null and undefined count as missing. A price of 0 is a real one and is shown as an
  // amount.
  const price = line.price == null ? "?" : formatUnbroken(line.price);
  const reducedPrice = line.price != null && pct > 0 ? ` → ${formatUnbroken(receiptLineUnitPrice(line))}` : "";
  return (
    <View style={styles.description}>
      <Text variant="bodyLarge" numberOfLines={isPosDialogSmall() ? 1 : undefined} style={[styles.name, struck]}>
        {line.name}
      </Text>
      <View id={detailsId} style={styles.details}>
        <Text variant="bodyMedium" style={[styles.detail, { color: colors.onSurfaceVariant }, struck]}>
          {`${line.qty} × ${price}${reducedPrice}`}
        </Text>
        {pct > 0 && (
          <Text variant="labelMedium" style={{ color: colors.primary }}>
            {t("receipt.rebatePct", "−{{pct}}%", { pct })}
          </Text>
        )}
        {line.fullyReturned ? (
          <Text variant="labelMedium" style={{ color: colors.error }}>
            {t("receipt.returned", "Returned")}
          </Text>
        ) : (
          line.partiallyReturned && (
            <Text variant="labelMedium">
              {t("receipt.returnedPartial", "Returned {{count}}/{{total}}", {
                count: line.returnedQty,
                total: toNumber(line.qty),
              })}
            </Text>
          )
        )}
      </View>
    </View>
  );
}

function LineTotals({ line, id }: { line: ShownLine; id: string }) {
  const { colors } = useAppTheme();
  const formatMoney = useFormatMoney();
  // Carries the same id as the full totals, so the row's description finds the text in either
  // case.
  if (line.price == null) {
    return (
      <Text id={id} variant="titleSmall" style={styles.totals}>
        ?
      </Text>
    );
  }
  // The gross amount appears, struck through, only beside a rebate. Negative amounts take the
  // error colour, but the total of a fully returned line is struck and muted whatever its sign.
  const gross = receiptLineGrossTotal(line);
  const total = receiptLineTotal(line);
  return (
    <View id={id} style={styles.totals}>
      {clampRebatePct(line.rebatePct) > 0 && (
        <Text
          variant="bodySmall"
          style={[styles.struck, { color: gross < 0 ? colors.error : colors.onSurfaceVariant }]}
        >
          {formatMoney(gross)}
        </Text>
      )}
      <Text
        variant="titleSmall"
        style={
          line.fullyReturned
            ? [styles.struck, { color: colors.onSurfaceVariant }]
            : { color: total < 0 ? colors.error : colors.onSurface }
        }
      >
        {formatMoney(total)}
      </Text>
    </View>
  );
}

/**
 * The description gives way when the row is narrow, the totals never do: their flexShrink of 0
 * keeps amounts whole.
 */
const styles = StyleSheet.create({
  row: {
    flexDirection: "row",
    alignItems: "center",
    gap: 12,
    paddingHorizontal: 12,
    paddingVertical: 8,
    // The browser lays out and paints only rows in sight.
    contentVisibility: "auto",
    containIntrinsicSize: "auto 46px",
  } as ViewStyle,
  thumbnail: { width: 40, height: 40, borderRadius: 8, alignItems: "center", justifyContent: "center" },
  description: { flex: 1, minWidth: 0, gap: 2 },
  name: { hyphens: "auto" } as TextStyle,
  detail: { flexShrink: 1 },
  details: { flexDirection: "row", flexWrap: "wrap", alignItems: "center", columnGap: 8 },
  totals: { alignItems: "flex-end", flexShrink: 0 },
  struck: { textDecorationLine: "line-through" },
});

/**
 * Covers the row with a colour that goes from opaque to invisible within the given time.
 */
function fade(durationMs: number): ViewStyle {
  return {
    position: "absolute",
    inset: 0,
    // Its own style, not the animation's: the browser would keep an ended one busy on each row it ever flashed.
    opacity: 0,
    animationKeyframes: { from: { opacity: 1 }, to: { opacity: 0 } },
    animationDuration: `${durationMs}ms`,
    animationTimingFunction: "ease-in-out",
  } as ViewStyle;
}

/**
 * The keys must be the flash kinds, as the flash looks its style up by kind. A bump fades a little
 * more slowly than an added line, 540 ms against 420.
 */
const flashStyles = StyleSheet.create({ add: fade(420), bump: fade(540) });
