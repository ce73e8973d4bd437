/*
 * Lets the user type process data, has the TSE sign it and shows the resulting signature. The text
 * is kept on one line while typing and trimmed before it goes to signCustomTseProcess; the result
 * is kept for display and passed to onSigned. Errors in the input appear at the text field,
 * failures of signing below the button.
 */
import { use, useState } from "react";
import { StyleSheet, View } from "react-native";
import { describeFailure } from "../../i18n/failure-text";
import { LocaleContext } from "../../i18n/providers";
import { AppTextInput } from "../../widgets/app-text-input";
import { FormCard } from "../../widgets/form-card";
import { FormHeading } from "../../widgets/form-heading";
import { Button, Divider } from "../../widgets/kit";
import { ReadOnlyField } from "../../widgets/read-only-field";
import type { CustomTseSignatureResult } from "../custom-signature";
import { signCustomTseProcess } from "../service";
import { ErrorText } from "./error-text";

export interface TseCustomSignatureSectionProps {
  onSigned?: (result: CustomTseSignatureResult) => void;
}

export function TseCustomSignatureSection({ onSigned }: TseCustomSignatureSectionProps) {
  const { t } = use(LocaleContext);
  const [processData, setProcessData] = useState("");
  const [signing, setSigning] = useState(false);
  const [inputError, setInputError] = useState("");
  const [signError, setSignError] = useState("");
  const [lastResult, setLastResult] = useState<CustomTseSignatureResult>();

  const changeProcessData = (text: string) => {
    // Pasted text may hold line breaks; each run of them becomes one space, so "a\r\nb" turns into
    // "a b". Any edit also clears both errors, as they concerned the former text.
    setProcessData(text.replace(/[\r\n]+/g, " "));
    setInputError("");
    setSignError("");
  };
  const sign = async () => {
    // The return key comes here too; a second press must not leave a second receipt.
    if (signing) return;
    // Text of blanks alone counts as empty: it gets the error at the field and never reaches the
    // TSE.
    const text = processData.trim();
    setInputError(text ? "" : t("tse.customSigEmptyError"));
    setSignError("");
    if (!text) return;
    setSigning(true);
    try {
      const result = await signCustomTseProcess({ processData: text });
      // What was typed meanwhile is the next text.
      setProcessData((current) => (current === processData ? "" : current));
      // Replaced only on success, so after a failed attempt the previous signature stays on
      // display beside the error.
      setLastResult(result);
      onSigned?.(result);
    } catch (error) {
      setSignError(describeFailure(error, t("tse.customSigFailed")));
    } finally {
      // Runs after success and failure alike; otherwise the button would stay disabled and the
      // return key would be ignored.
      setSigning(false);
    }
  };

  return (
    <FormCard testID="tse-custom-signature-section">
      <FormHeading isGroup title={t("tse.customSigSectionTitle")} description={t("tse.customSigSectionDescription")} />
      <AppTextInput
        label={t("tse.customSigProcessDataLabel")}
        value={processData}
        onChangeText={changeProcessData}
        onSubmitEditing={sign}
        returnKeyType="done"
        autoCapitalize="none"
        autoCorrect={false}
        disableAutofill
        error={inputError !== ""}
        supportingText={inputError || t("tse.customSigProcessDataHint")}
        testID="tse-custom-sig-process-data-input"
      />
      <Button
        mode="contained"
        icon="shield-check"
        loading={signing}
        disabled={signing}
        onPress={sign}
        testID="tse-custom-sig-submit-btn"
      >
        {t("tse.customSigButton")}
      </Button>
      <ErrorText isOutcome text={signError} testID="tse-custom-sig-error" />
      {lastResult && <SignatureResult result={lastResult} />}
    </FormCard>
  );
}

function SignatureResult({ result }: { result: CustomTseSignatureResult }) {
  const { t } = use(LocaleContext);
  const { receiptId, processData, transactionNumber, signatureCounter, processType, signatureValue } = result;
  // Parts that are missing or zero are dropped. Transaction 12 with counter 40 and no process type
  // reads "#12 · Sig #40"; with no part left, the field is not shown at all.
  const transaction = [
    transactionNumber && `#${transactionNumber}`,
    signatureCounter && `Sig #${signatureCounter}`,
    processType,
  ].filter(Boolean);
  return (
    <View style={styles.result} testID="tse-custom-sig-result">
      <Divider />
      <ReadOnlyField mono label={t("tse.customSigReceiptId")} value={`${receiptId} (${processData})`} />
      {transaction.length > 0 && (
        <ReadOnlyField mono label={t("tse.customSigTransactionLabel")} value={transaction.join(" · ")} />
      )}
      <ReadOnlyField mono label={t("tse.customSigSignatureLabel")} value={signatureValue} />
    </View>
  );
}

const styles = StyleSheet.create({ result: { gap: 12 } });
