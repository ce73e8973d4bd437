/*
 * Draws a developer screen in two parts: a strip of controls that fills the till with test
 * receipts, and below it the sales view with fog on and plain coloured blocks as its layers. The
 * button starts the bulk run, whose steps come back as progress text. When the run ends, the last
 * paid receipt is read again for the layer over the fog. Leaving the screen sets a flag that the
 * run asks for, so it stops soon afterwards.
 */
import { use, useEffect, useRef, useState } from "react";
import { ScrollView, StyleSheet, View } from "react-native";
import { errorMessage } from "../base/values";
import { LocaleContext } from "../i18n/providers";
import { requestUiRefresh } from "../i18n/ui-refresh";
import { MainView } from "../pos/main-view";
import { loadLastPaidReceipt } from "../sales/receipt-queries";
import { PaidReceiptOverlay } from "../tiles/paid-receipt-overlay";
import { ScreenBar } from "../widgets/app-bar";
import { Button, Text, useAppTheme } from "../widgets/kit";
import { type BulkSeedProgress, runBulkReceiptReconciliationSeed } from "./fog-stack-test-seed";
import type { ScreenProps } from "./navigation";

/**
 * The phase check narrows the union, since the receipt counters exist in that phase alone. Batch 2
 * of 3 with receipt 4 of 5 and 9 created reads "Batch 2/3 · receipt 4/5 (9 total)".
 */
function describeProgress(progress: BulkSeedProgress): string {
  const { batchIndex, batchCount, receiptsCreated } = progress;
  return progress.phase === "receipt"
    ? `Batch ${batchIndex}/${batchCount} · receipt ${progress.receiptIndex}/${progress.receiptsPerBatch} (${receiptsCreated} total)`
    : `Reconciled batch ${batchIndex}/${batchCount} (${receiptsCreated} receipts)`;
}

/** For developers: the layers of the sales screen in plain colours, and a till full of receipts. Only its route leads here. */
export function FogStackTestScreen({ navigation }: ScreenProps) {
  const { colors } = useAppTheme();
  const { t } = use(LocaleContext);
  // The loader is passed, not called, so that React reads the receipt on mount and not at every
  // render.
  const [receipt, setReceipt] = useState(loadLastPaidReceipt);
  const [isBusy, setIsBusy] = useState(false);
  const [progress, setProgress] = useState("");
  const [error, setError] = useState("");
  // A ref, because the running seed must see the current value; state would stay as it was in the
  // render that started the run.
  const isClosed = useRef(false);

  useEffect(() => {
    // Set back on mount: where React runs effects twice, as strict mode does in development, the
    // first clean-up would otherwise leave the flag true and cancel a run before its first
    // receipt.
    isClosed.current = false;
    return () => {
      isClosed.current = true;
    };
  }, []);

  const runBulkSeed = async () => {
    setIsBusy(true);
    setProgress("");
    setError("");
    try {
      const { cancelled, receiptsCreated, reconciliationsCreated } = await runBulkReceiptReconciliationSeed({
        // Asked between receipts, so the one in work is still finished after the screen has
        // closed.
        shouldCancel: () => isClosed.current,
        onProgress: (step) => setProgress(describeProgress(step)),
      });
      // Reached after a cancelled run too, since the receipts written before the stop remain. If
      // the run throws, the overlay keeps the receipt it had.
      setReceipt(loadLastPaidReceipt());
      requestUiRefresh();
      setProgress(
        cancelled
          ? `Cancelled after ${receiptsCreated} receipts / ${reconciliationsCreated} reconciliations`
          : `Done: ${receiptsCreated} receipts, ${reconciliationsCreated} reconciliations`,
      );
    } catch (failure) {
      // The last progress text is left standing beside the error, so it still tells how far the
      // run came.
      setError(errorMessage(failure));
    } finally {
      setIsBusy(false);
    }
  };

  return (
    <View style={[styles.screen, { backgroundColor: colors.background }]} testID="fog-stack-test-screen">
      <ScreenBar title={t("pos.fogStackTest")} onBack={navigation.goBack} backTestID="fog-stack-test-back" />
      <ScrollView style={styles.controls} contentContainerStyle={styles.controlsContent}>
        <Button
          mode="contained"
          loading={isBusy}
          disabled={isBusy}
          onPress={runBulkSeed}
          style={styles.seed}
          testID="fog-stack-bulk-seed"
        >
          {t("pos.fogStackBulkSeed")}
        </Button>
        {progress !== "" && <Text variant="bodySmall">{progress}</Text>}
        {error !== "" && (
          <Text variant="bodySmall" role="alert" style={{ color: colors.error }}>
            {error}
          </Text>
        )}
        <Text variant="bodySmall">{t("pos.fogStackBulkSeedHint")}</Text>
      </ScrollView>
      <MainView
        fog
        onFogPress={navigation.goBack}
        receiptSide={
          <View style={styles.placeholder}>
            <Text variant="titleMedium">{t("pos.fogStackTest")}</Text>
            <Text variant="bodySmall">{t("pos.fogStackTestHint")}</Text>
          </View>
        }
        catalog={<View style={styles.background} testID="fog-stack-background" />}
        overFog={
          <View style={styles.foreground} testID="fog-stack-foreground">
            {receipt ? <PaidReceiptOverlay receipt={receipt} /> : <Text style={styles.word}>YELLOW</Text>}
          </View>
        }
      />
    </View>
  );
}

/**
 * The controls take the height of their content up to 140 and scroll beyond that, which keeps room
 * for the layers below.
 */
const styles = StyleSheet.create({
  screen: { flex: 1 },
  controls: { flexGrow: 0, flexShrink: 0, maxHeight: 140 },
  controlsContent: { gap: 4, paddingHorizontal: 12, paddingBottom: 8 },
  seed: { alignSelf: "flex-start" },
  placeholder: { flex: 1, alignItems: "center", justifyContent: "center", gap: 8, padding: 16 },
  background: { flex: 1, minHeight: 600, backgroundColor: "#2878C8" },
  foreground: {
    width: 220,
    height: 360,
    alignItems: "center",
    justifyContent: "center",
    backgroundColor: "#F0C828",
    borderWidth: 4,
    borderColor: "#FFFFFF",
  },
  word: { fontSize: 32, fontWeight: "bold", color: "#000000" },
});
