/*
 * Lists past day closings page by page and lets the user choose how far back they reach. The panel
 * keeps the pages itself, but not the lookback: a chip reports the new values to the owner, they
 * come back as props, and the effect then reads the list. A tapped row goes to onSelect.
 */
import { use, useEffect, useState } from "react";
import { StyleSheet } from "react-native";
import { formatDateTime } from "../i18n";
import { LocaleContext } from "../i18n/providers";
import { listReconciliationsPage } from "../sales/reconciliation";
import type { Reconciliation } from "../sales/types";
import { Button, IconButton, Text, useAppTheme } from "../widgets/kit";
import { PagedList } from "./paged-list";
import { PagedRows } from "./paged-rows";
import { PanelFrame, type SidePanelProps } from "./panel-frame";
import { LIST_ROW_HEIGHT, ListRow } from "./receipt-list-item";
import { useLentAction } from "./use-lent-action";

/** How far back the history reaches; without either it has no limit. */
export interface HistoryLookback {
  months: number;
  years: number;
}

/**
 * historyMonthsAgo and historyYearsAgo are the current lookback. The owner has to store what
 * onHistoryLookbackChange reports and pass it back, or the chips have no effect.
 */
export interface ReconciliationHistoryPanelProps extends SidePanelProps {
  /** A change reads the list anew. */
  refreshKey: number;
  historyMonthsAgo: number;
  historyYearsAgo: number;
  onHistoryLookbackChange: (lookback: HistoryLookback) => void;
  onSelect: (item: Reconciliation) => void;
}

/** The day closings of the past. */
export function ReconciliationHistoryPanel(props: ReconciliationHistoryPanelProps) {
  const { refreshKey, historyMonthsAgo: months, historyYearsAgo: years, onSelect, onClose, documentScroll } = props;
  const { t, locale } = use(LocaleContext);
  const { colors } = useAppTheme();
  // The function form makes one list for the life of the panel. A list made in each drawing would
  // lose its pages and start the effect again.
  const [pages] = useState(() => new PagedList<Reconciliation>("[ReconciliationHistoryPanel] loadItems error:"));
  // Closing is lent out under onBindBack as well. While it is pressed there, the frame is told
  // through isCloseHeld.
  const isCloseHeld = useLentAction(props.onBindBack, onClose);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the key stands for a closing made meanwhile
  useEffect(() => {
    // The second argument names the question: 2 months and 1 year give "2 1". A new refreshKey
    // leaves it as it is, so the same question is asked again, while a chip changes it.
    void pages.load(
      (place) => listReconciliationsPage({ monthsAgo: months, yearsAgo: years, ...place }),
      `${months} ${years}`,
    );
  }, [pages, refreshKey, months, years]);

  // Fills in the part that doesn't change: with 2 months and 1 year, look({ months: 3 }) reports {
  // months: 3, years: 1 }.
  const look = (change: Partial<HistoryLookback>) => props.onHistoryLookbackChange({ months, years, ...change });
  // Each press on a chip adds one, and the reset takes both back to 0. A chip at 0 is inactive but
  // already labelled with 1, which is what the first press gives; from 2 on the label is plural.
  return (
    <PanelFrame
      documentScroll={documentScroll}
      title={t("recon.previousReports", "Previous reports")}
      testID="panel-reconciliation-history"
      onClose={onClose}
      isCloseHeld={isCloseHeld}
      controls={
        <>
          <LookbackChip
            label={t(months > 1 ? "recon.minusMonthsPlural" : "recon.minusMonths", { count: Math.max(1, months) })}
            isActive={months > 0}
            onPress={() => look({ months: months + 1 })}
            testID="lookback-months"
          />
          <LookbackChip
            label={t(years > 1 ? "recon.minusYearsPlural" : "recon.minusYears", { count: Math.max(1, years) })}
            isActive={years > 0}
            onPress={() => look({ years: years + 1 })}
            testID="lookback-years"
          />
          <IconButton
            icon="backup-restore"
            size={20}
            accessibilityLabel={t("recon.resetLookback", "Reset lookback")}
            disabled={months === 0 && years === 0}
            onPress={() => look({ months: 0, years: 0 })}
            testID="lookback-reset"
          />
        </>
      }
    >
      <PagedRows
        pages={pages}
        rowHeight={LIST_ROW_HEIGHT}
        documentScroll={documentScroll}
        renderRow={(item) => (
          <ListRow accessibilityLabel={`#${item.id}`} testID={`closing-row-${item.id}`} onPress={() => onSelect(item)}>
            <Text aria-hidden variant="bodyLarge" numberOfLines={1}>{`#${item.id}`}</Text>
            <Text variant="bodySmall" style={{ color: colors.onSurfaceVariant }}>
              {item.createdAt ? formatDateTime(new Date(item.createdAt), locale) : "—"}
            </Text>
          </ListRow>
        )}
      />
    </PanelFrame>
  );
}

interface LookbackChipProps {
  label: string;
  isActive: boolean;
  onPress: () => void;
  testID: string;
}

/**
 * onPress and testID go through to the button untouched. An inactive chip sets just the border and
 * leaves the background to the button.
 */
function LookbackChip({ label, isActive, ...press }: LookbackChipProps) {
  const { colors } = useAppTheme();
  const look = isActive
    ? { backgroundColor: colors.primaryContainer, borderColor: colors.primary }
    : { borderColor: colors.outlineVariant };
  return (
    <Button mode="outlined" size="extra-small" isChosen={isActive} style={[styles.chip, look]} {...press}>
      {label}
    </Button>
  );
}

/**
 * Keeps the chips at their full width when the row gets tight.
 */
const styles = StyleSheet.create({ chip: { flexShrink: 0 } });
