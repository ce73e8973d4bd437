/*
 * Edits the shop's details and the form of its receipt numbers behind one save button. Two copies
 * of the texts are held, the typed and the saved, and their difference marks a field as dirty.
 * Saving tidies the typed texts, checks the currency, stores the result and makes it both copies.
 * The language has its own component, which shares this form's error text.
 */
import { use, useState } from "react";
import { StyleSheet, type TextInputProps, type TextStyle } from "react-native";
import { errorMessage } from "../../base/values";
import { LocaleContext } from "../../i18n/providers";
import { parseReceiptNumberLength, peekNextReceiptId } from "../../sales/receipt-id";
import {
  DEFAULT_RECEIPT_PREFIX,
  getBaseInfoSettings,
  getLanguage,
  isCurrencyCode,
  saveBaseInfoSettings,
} from "../../storage/settings/base-info";
import { AppTextInput, isSettingsFieldDirty } from "../../widgets/app-text-input";
import { ErrorText } from "../../widgets/error-text";
import { FormHeading } from "../../widgets/form-heading";
import { Button, Text } from "../../widgets/kit";
import { SettingsFormScroll } from "../../widgets/settings-form-scroll";
import { useMessage } from "../../widgets/use-message";
import { BaseInfoLanguage } from "./base-info-language";

/**
 * This order is the order on the screen, and these are the texts trimmed on saving. The two
 * receipt fields stay out, as they are drawn under their own heading.
 */
const SHOP_FIELDS = ["company", "locationName", "address", "zip", "city", "currency", "revenueTaxId"] as const;
type Field = (typeof SHOP_FIELDS)[number] | "receiptPrefix" | "receiptNumberLength";

const INPUT_PROPS: { [Name in Field]?: TextInputProps } = {
  currency: { autoCapitalize: "characters" },
  revenueTaxId: { autoCapitalize: "characters" },
  receiptPrefix: { autoCapitalize: "characters" },
  receiptNumberLength: { keyboardType: "number-pad", maxLength: 2 },
};

function readFields(): Record<Field, string> {
  // The language and the receipt counter are taken out, so that saving this form does not write
  // back the values read when it opened.
  const { language: _language, receiptNextNumber: _counter, ...fields } = getBaseInfoSettings();
  return fields;
}

/** Receipts, the card service and the TSE know currencies by their codes only. */
function toCurrencyCode(text: string): string {
  // " eur " becomes "EUR", and so do "€" and "Euro"; other texts are merely trimmed and raised,
  // and left to the check on saving.
  const code = text.trim().toUpperCase();
  return ["€", "EURO"].includes(code) ? "EUR" : code;
}

/** Blanks around the shop's texts are slips; in a prefix they are part of the number. */
function toStoredFields(fields: Record<Field, string>): Record<Field, string> {
  // The length goes through the same parser as the preview, so the stored length is the one the
  // preview used.
  const stored = { ...fields, receiptNumberLength: String(parseReceiptNumberLength(fields.receiptNumberLength)) };
  for (const name of SHOP_FIELDS) stored[name] = stored[name].trim();
  return { ...stored, currency: toCurrencyCode(fields.currency) };
}

function previewNextReceiptId({ receiptPrefix, receiptNumberLength }: Record<Field, string>): string {
  // Works on the typed fields, so the number shown changes before anything is saved. An empty
  // prefix is previewed as the default one.
  return peekNextReceiptId({
    receiptPrefix: receiptPrefix || DEFAULT_RECEIPT_PREFIX,
    receiptNumberLength: parseReceiptNumberLength(receiptNumberLength),
  });
}

/** Keeps the number on one line: its hyphen would break it. */
function NextReceiptId({ nextId }: { nextId: string }) {
  const { t } = use(LocaleContext);
  // Splitting at the placeholder lets the number be an element of its own between the halves. In a
  // translation without the placeholder the number stands at the end.
  const [before, after] = t("baseInfo.receiptNumbersDescription").split("{{nextId}}");
  return (
    <>
      {before}
      <Text style={styles.unbroken}>{nextId}</Text>
      {after}
    </>
  );
}

export function BaseInfoSettingsForm() {
  const { t, setLocale } = use(LocaleContext);
  const [saved, setSaved] = useState(readFields);
  const [fields, setFields] = useState(saved);
  const [error, setError] = useState("");
  const [showMessage, snackbar] = useMessage();

  const save = () => {
    const stored = toStoredFields(fields);
    // An empty currency is let through. A wrong one ends the save before anything is written, so
    // the other fields are not stored either.
    if (stored.currency && !isCurrencyCode(stored.currency)) {
      setError(t("baseInfo.currencyError"));
      return;
    }
    try {
      saveBaseInfoSettings(stored);
      setLocale(getLanguage());
      // Both copies take the tidied texts, so the inputs show what was stored and nothing counts
      // as dirty. After a failed save these lines are skipped and the typing stays.
      setFields(stored);
      setSaved(stored);
      setError("");
      showMessage(t("common.saved"));
    } catch (failure) {
      setError(errorMessage(failure, t("baseInfo.saveFailed")));
    }
  };
  // Called as a function on purpose: a component defined in here would be a new type at every
  // render, and the input would lose its focus with each letter. The receipt fields pass their own
  // labels, as their text keys differ from their names.
  const renderField = (name: Field, label = t(`baseInfo.${name}`)) => (
    <AppTextInput
      key={name}
      label={label}
      value={fields[name]}
      onChangeText={(text) => setFields({ ...fields, [name]: text })}
      dirty={isSettingsFieldDirty(fields[name], saved[name])}
      disableAutofill
      testID={`base-info-${name}`}
      {...INPUT_PROPS[name]}
    />
  );

  return (
    <SettingsFormScroll>
      <FormHeading title={t("baseInfo.title")} description={t("baseInfo.description")} />
      <BaseInfoLanguage onError={setError} />
      {SHOP_FIELDS.map((name) => renderField(name))}
      <FormHeading
        isGroup
        title={t("baseInfo.receiptNumbersTitle")}
        description={<NextReceiptId nextId={previewNextReceiptId(fields)} />}
      />
      {renderField("receiptPrefix", t("baseInfo.prefix"))}
      {renderField("receiptNumberLength", t("baseInfo.numberLength"))}
      <ErrorText isOutcome text={error} />
      <Button mode="contained" onPress={save} testID="base-info-save">
        {t("common.save")}
      </Button>
      {snackbar}
    </SettingsFormScroll>
  );
}

/**
 * The inline block holds the number together, and pre-wrap keeps blanks that the prefix may
 * contain. Both are web styles, hence the cast.
 */
const styles = StyleSheet.create({
  unbroken: { display: "inline-block", whiteSpace: "pre-wrap", fontWeight: "500" } as unknown as TextStyle,
});
