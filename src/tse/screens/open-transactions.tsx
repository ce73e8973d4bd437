/*
 * Shows the transactions that a signing device still holds open and lets the user finish them with
 * zero, one at a time. OpenTransactionsBlock reads the status and chooses between loading, error,
 * none and the list. The list never removes a line itself: after finishing a transaction it asks
 * for a fresh status and depends on its parent to pass in the new transactions. Its own state
 * covers just the running number and the last failure.
 */
import { use, useState } from "react";
import { StyleSheet, View } from "react-native";
import { errorMessage, toText } from "../../base/values";
import { LocaleContext } from "../../i18n/providers";
import { Button, Text, useAppTheme } from "../../widgets/kit";
import { formatOpenTransaction } from "../display-texts";
import { refreshTseStatus } from "../service";
import { finalizeOpenTseTransactionWithZero } from "../signing-backfill";
import type { TseStatus } from "../status";
import type { OpenTseTransaction } from "../types";
import { ErrorText } from "./error-text";

export interface OpenTseTransactionListProps {
  transactions?: OpenTseTransaction[];
  disabled?: boolean;
}

/**
 * The trimmed number identifies a transaction in the busy and failure states. An empty result
 * disables its button, since an empty string also stands for "nothing is running".
 */
const numberOf = ({ transactionNumber }: OpenTseTransaction) => toText(transactionNumber).trim();

export function OpenTseTransactionList({ transactions = [], disabled = false }: OpenTseTransactionListProps) {
  const { t } = use(LocaleContext);
  // While this holds a number, the buttons of all lines are disabled, so a second finalization
  // can't start from this list before the first has ended.
  const [finalizingNumber, setFinalizingNumber] = useState("");
  const [failure, setFailure] = useState({ number: "", message: "" });
  // This return has to stay below the hooks, because React needs the same hooks in the same order
  // on every render.
  if (transactions.length === 0) return null;

  // Clears the old failure first, then waits for the transaction to finish before refreshing, so
  // that the refresh sees the result.
  const finalize = async (transaction: OpenTseTransaction) => {
    const number = numberOf(transaction);
    setFinalizingNumber(number);
    setFailure({ number: "", message: "" });
    try {
      await finalizeOpenTseTransactionWithZero(transaction);
      await refreshTseStatus();
    } catch (error) {
      const message = errorMessage(error, String(error));
      console.error(`[TSE] Finalize-with-zero failed for ${number}:`, message);
      setFailure({ number, message });
      // The TSE may have finished it all the same, and only its answer was lost.
      refreshTseStatus().catch(() => {});
    } finally {
      // Runs after success and failure alike, otherwise the buttons would stay locked. The refresh
      // in the error path isn't awaited, so it doesn't hold this up.
      setFinalizingNumber("");
    }
  };

  // Ties the message to its transaction. If finishing 17 fails but the next status no longer lists
  // 17, the message goes away with the line.
  const isFailureCurrent = transactions.some((transaction) => numberOf(transaction) === failure.number);
  return (
    <View style={styles.list}>
      {transactions.map((transaction, index) => {
        // The number also feeds the key: 17 with external id "a" gives "17-a", while a line at
        // index 2 with neither gives "tx-2".
        const number = numberOf(transaction);
        const { externalTransactionId, external_transaction_id } = transaction;
        return (
          <View
            key={`${number || "tx"}-${externalTransactionId || external_transaction_id || index}`}
            style={styles.line}
          >
            <Text variant="bodyMedium" selectable style={styles.text}>
              {formatOpenTransaction(transaction)}
            </Text>
            <Button
              mode="outlined"
              compact
              disabled={disabled || finalizingNumber !== "" || number === ""}
              loading={number !== "" && number === finalizingNumber}
              onPress={() => finalize(transaction)}
              testID={`tse-finalize-zero-${number || index}`}
            >
              {t("tse.finalizeWithZero", "Finalize with 0")}
            </Button>
          </View>
        );
      })}
      {isFailureCurrent && <ErrorText text={failure.message} variant="bodySmall" />}
    </View>
  );
}

export interface OpenTransactionsBlockProps {
  status: TseStatus;
  disabled: boolean;
}

export function OpenTransactionsBlock({ status, disabled }: OpenTransactionsBlockProps) {
  const { colors } = useAppTheme();
  const { t } = use(LocaleContext);
  const { openTransactions, openTransactionsError, polling } = status;
  const count = openTransactions.length;

  // The order matters. Loading shows just while the list is empty, so polling doesn't hide known
  // lines. The error comes before the empty case, so a failed query isn't presented as "none".
  const renderContent = () => {
    if (polling && count === 0) return <Text variant="bodyLarge">{t("common.loading")}</Text>;
    if (openTransactionsError) return <ErrorText text={openTransactionsError} />;
    if (count === 0) return <Text variant="bodyLarge">{t("common.none")}</Text>;
    return <OpenTseTransactionList transactions={openTransactions} disabled={disabled} />;
  };
  return (
    <View style={styles.block}>
      <Text variant="labelLarge" style={{ color: colors.onSurfaceVariant }}>
        {count > 0 ? t("tse.openTransactionsCount", { count }) : t("tse.openTransactions")}
      </Text>
      {renderContent()}
    </View>
  );
}

const styles = StyleSheet.create({
  block: { gap: 4 },
  list: { gap: 8 },
  line: { flexDirection: "row", flexWrap: "wrap", alignItems: "center", justifyContent: "flex-end", gap: 8 },
  text: {
    flexGrow: 1,
    flexShrink: 1,
    flexBasis: 220,
    fontFamily: "monospace",
    overflowWrap: "anywhere",
  } as object,
});
