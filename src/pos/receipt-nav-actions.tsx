/*
 * Shows a heading with a clock and six tiles that lead to starting, finding and reopening
 * receipts, the last of them reporting the most urgent warning. ReceiptNavActions picks one of
 * three layouts from the window size, builds the tiles as plain data from its props and the app's
 * warnings, and hands each to ReceiptNavTile for colours, size and press handling. Apart from the
 * status tile, which opens its dialog itself, presses go to the callbacks of the parent.
 */
import { type ReactNode, use, useEffect, useState } from "react";
import { StyleSheet, useWindowDimensions, View, type ViewStyle } from "react-native";
import { formatDateTime } from "../i18n";
import { LocaleContext } from "../i18n/providers";
import type { WarningState } from "../storage/app-state";
import {
  type ExtraPressProps,
  PressableTileButton,
  type PressableTileProps,
  type TileColors,
} from "../tiles/tile-button";
import { type AppTheme, Icon, type IconName, Text, useAppTheme } from "../widgets/kit";
import { openStatusDialog, type StatusDialogName } from "../widgets/status-dialogs";
import { useAppStore } from "../widgets/use-app-store";
import { isNarrowPortraitBottomLayout, isSmallLandscapeBottomLayout } from "../widgets/window-layout";

/**
 * The clock is set anew every 15 seconds, so the time shown can lag behind by about that much.
 */
const CLOCK_MS = 15_000;

export interface ReceiptNavActionsProps {
  /** Parked receipts, and those with a pending card payment. */
  parkedCount: number;
  /** Empty: nothing has been paid since the last day closing. */
  lastReceiptId: string;
  /** Orders can be searched on the shop's server. */
  syncPaired: boolean;
  onStartReceipt: () => void;
  onOpenParked: () => void;
  onLastReceipt: () => void;
  onAllReceipts: () => void;
  onSearchReceipts: () => void;
}

/**
 * Colours a tile by meaning. "info" has no colours of its own in resolveColors and looks like a
 * tile without a tone.
 */
type Tone = "primary" | "error" | "warning" | "info";

interface NavAction {
  id: string;
  icon: IconName;
  label: string;
  onPress: () => void;
  tone?: Tone;
  disabled?: boolean;
}

/** The most pressing trouble first. */
const STATUSES: {
  applies: (warnings: WarningState) => boolean;
  dialog: StatusDialogName;
  icon: IconName;
  /**
   * Spread into t as its first two arguments, so the order of key and English text matters.
   */
  label: [key: string, english: string];
  tone: Tone;
}[] = [
  {
    applies: ({ tseError }) => tseError,
    dialog: "tse",
    icon: "shield-off-outline",
    label: ["receipt.statusTseError", "TSE error"],
    tone: "error",
  },
  {
    applies: ({ syncError }) => syncError,
    dialog: "sync",
    icon: "cloud-off-outline",
    label: ["receipt.statusSyncError", "Sync error"],
    tone: "warning",
  },
  {
    applies: ({ reportDue }) => reportDue,
    dialog: "recon",
    icon: "alert-circle",
    label: ["receipt.statusReconDue", "Reconciliation due"],
    tone: "info",
  },
  { applies: () => true, dialog: "info", icon: "check", label: ["receipt.statusInfo", "Info"], tone: "info" },
];

/** Beside the catalog while no receipt is being sold. */
export function ReceiptNavActions({ parkedCount: count, lastReceiptId, ...props }: ReceiptNavActionsProps) {
  const { t } = use(LocaleContext);
  const theme = useAppTheme();
  const window = useWindowDimensions();
  const warnings = useAppStore(({ state }) => state);
  // The last entry of STATUSES applies to everything, so find always has a result and the
  // assertion holds. With both tseError and reportDue set, the TSE entry wins because it comes
  // first.
  const status = STATUSES.find(({ applies }) => applies(warnings))!;
  // The narrow portrait check goes first, so a window that met both conditions would get the
  // single row.
  const layout = isNarrowPortraitBottomLayout(window)
    ? "row"
    : isSmallLandscapeBottomLayout(window)
      ? "small"
      : "normal";

  const actions: NavAction[] = [
    {
      id: "start",
      icon: "receipt",
      label: t("receipt.startReceipt", "Start receipt"),
      onPress: props.onStartReceipt,
      tone: "primary",
    },
    {
      id: "parked",
      icon: "pause-circle",
      label:
        count > 0
          ? t("receipt.openParkedCount", "Open parked ({{count}})", { count })
          : t("receipt.openParked", "Open parked"),
      onPress: props.onOpenParked,
      disabled: count === 0,
    },
    {
      id: "last",
      icon: "history",
      label: t("receipt.lastReceipt", "Last receipt"),
      onPress: props.onLastReceipt,
      disabled: !lastReceiptId,
    },
    {
      id: "all",
      icon: "format-list-bulleted",
      label: t("receipt.allReceipts", "All receipts"),
      onPress: props.onAllReceipts,
    },
    {
      id: "search",
      icon: "magnify",
      label: t("receipt.searchOrder", "Search receipt"),
      onPress: props.onSearchReceipts,
      disabled: !props.syncPaired,
    },
    {
      id: "status",
      icon: status.icon,
      label: t(...status.label),
      // Uses the same entry that gave the icon and label, so the dialog matches what the tile
      // says.
      onPress: () => openStatusDialog(status.dialog),
      tone: status.tone,
    },
  ];

  return (
    <View style={[layout !== "row" && styles.panel, { backgroundColor: theme.colors.surfaceContainer }]}>
      {layout !== "row" && <Heading small={layout === "small"} />}
      <View testID="receipt-nav-grid" style={[styles.grid, layout === "row" && styles.singleRow]}>
        {actions.map((action) => (
          <ReceiptNavTile key={action.id} action={action} layout={layout} theme={theme} />
        ))}
      </View>
    </View>
  );
}

/**
 * A component of its own, so a tick of the clock renders only the heading again and not the tiles.
 * The row layout leaves it out and so runs no timer.
 */
function Heading({ small }: { small: boolean }) {
  const { t, locale } = use(LocaleContext);
  const { colors } = useAppTheme();
  const variant = small ? "titleSmall" : "titleMedium";
  const [now, setNow] = useState(() => new Date());
  // The empty dependency list starts one timer per mount. The cleanup stops it, or it would go on
  // setting state after the heading is gone.
  useEffect(() => {
    const timer = setInterval(() => setNow(new Date()), CLOCK_MS);
    return () => clearInterval(timer);
  }, []);
  return (
    <View style={styles.heading}>
      <Text variant={variant} numberOfLines={1} style={styles.title}>
        {t("receipt.navHeading", "Receipts")}
      </Text>
      <Text
        variant={variant}
        numberOfLines={1}
        testID="receipt-nav-clock"
        style={{ color: colors.onSurfaceVariant, fontVariant: ["tabular-nums"] }}
      >
        {formatDateTime(now, locale)}
      </Text>
    </View>
  );
}

type Layout = "row" | "small" | "normal";

interface TileProps extends PressableTileProps {
  action: NavAction;
  layout: Layout;
  theme: AppTheme;
}

/**
 * Indexed by layout, as is the height below, so a new layout has to be given a value in both
 * tables.
 */
const ICON_SIZE: Record<Layout, number> = { row: 28, small: 20, normal: 36 };
/** A row as high as the open receipt's total and buttons: they take its place when the first tile is tapped. */
const MIN_HEIGHT: Record<Layout, number> = { row: 150, small: 52, normal: 120 };

/**
 * Supplies colours, press props and content to the shared tile button through three overrides; the
 * content colour chosen in resolveColors comes back as the argument of renderContent.
 */
class ReceiptNavTile extends PressableTileButton<TileProps> {
  override resolveColors(): TileColors {
    const { colors } = this.props.theme;
    const { tone, disabled } = this.props.action;
    const of = (backgroundColor: string, contentColor: string) => ({ backgroundColor, contentColor });
    // Tones are tested before disabled, so a disabled tile with one of these three tones would
    // keep its full colour. The tiles that can be disabled here, parked, last and search, have no
    // tone and are dimmed to an opacity of 0.38.
    if (tone === "error") return of(colors.errorContainer, colors.onErrorContainer);
    if (tone === "warning") return of(colors.tertiaryContainer, colors.onTertiaryContainer);
    if (tone === "primary") return of(colors.primaryContainer, colors.onPrimaryContainer);
    if (disabled) return { ...of(colors.surfaceVariant, colors.onSurfaceVariant), opacity: 0.38 };
    return of(colors.tileBackground, colors.onSurface);
  }

  override getPressableProps(): ExtraPressProps {
    // The id of the action ends up in the testID, as in "receipt-nav-parked", so renaming an id
    // also changes what tests look for.
    const { action, layout } = this.props;
    return {
      testID: `receipt-nav-${action.id}`,
      accessibilityLabel: action.label,
      disabled: action.disabled,
      onPress: action.onPress,
      style: [styles.tile, layout === "row" ? styles.rowTile : styles.gridTile, { minHeight: MIN_HEIGHT[layout] }],
    };
  }

  override renderContent({ contentColor }: TileColors): ReactNode {
    // Two lines are allowed for a label in every layout, but only the normal one uses the large
    // type.
    const { action, layout } = this.props;
    return (
      <>
        <Icon name={action.icon} size={ICON_SIZE[layout]} color={contentColor} />
        <Text
          variant={layout === "normal" ? "labelLarge" : "labelSmall"}
          numberOfLines={2}
          style={[styles.label, layout === "row" && styles.rowLabel, { color: contentColor }]}
        >
          {action.label}
        </Text>
      </>
    );
  }
}

/**
 * The grid holds two tiles per line: two at a basis of 40% fit and grow into the rest, while a
 * third would make 120% and wraps. Six tiles thus give three lines. singleRow comes after grid in
 * the style list and turns the wrapping off. The casts let web-only properties such as overflowY
 * and hyphens past the native style types.
 */
const styles = StyleSheet.create({
  panel: { flex: 1, minHeight: 0, overflowY: "auto" } as ViewStyle,
  heading: { flexDirection: "row", alignItems: "center", gap: 12, paddingHorizontal: 16, paddingTop: 12 },
  title: { flex: 1, minWidth: 0 },
  grid: { flexDirection: "row", flexWrap: "wrap", gap: 8, padding: 8 },
  singleRow: { flexWrap: "nowrap", gap: 4, padding: 4 },
  tile: { alignItems: "center", justifyContent: "center", gap: 4, padding: 4, minWidth: 0 },
  gridTile: { flexGrow: 1, flexShrink: 1, flexBasis: "40%" },
  rowTile: { flex: 1, paddingHorizontal: 1 },
  // Six of them on a phone: "Geparkten" just fits. Room for two lines in each keeps the icons level.
  rowLabel: { letterSpacing: 0, minHeight: 32 },
  label: { textAlign: "center", maxWidth: "100%", hyphens: "auto" } as object,
});
