/*
 * Draws the input side of the tax registration dialog: the portal link, the choice between
 * registration and deregistration, the text fields, the TSE's serial and the outcome of the last
 * action. It keeps no entries itself: each change goes to the draft, and the new values come back
 * through `state`. The fields come from the table FIELDS, where a condition can hide one depending
 * on the filing type or on what was detected of the TSE. `data` holds the values prepared for the
 * sheet, and from it come the serial and the hint about missing fields.
 */
import { use, useEffect, useRef } from "react";
import { Linking, StyleSheet, type TextInputProps, type TextStyle, View } from "react-native";
import { LocaleContext } from "../../i18n/providers";
import { AppTextInput } from "../../widgets/app-text-input";
import { SegmentedButtons, Text, useAppTheme } from "../../widgets/kit";
import { ErrorText } from "./error-text";
import { MEIN_ELSTER_HOST } from "./registration/registration-sheet";
import type { TseTaxRegistrationData } from "./registration/tax-registration-data";
import type { TaxRegistrationDraft, TaxRegistrationEntries, TaxRegistrationState } from "./tax-registration-draft";

/**
 * Built from the host that is also shown as the link's text, so that text and target can't differ.
 */
const MEIN_ELSTER_URL = `https://${MEIN_ELSTER_HOST}/`;

interface Field {
  /**
   * The filing type is left out because the segmented buttons set it; the remaining names serve as
   * keys for reading `state` and for draft.change.
   */
  name: Exclude<keyof TaxRegistrationEntries, "filingType">;
  labelKey: string;
  hintKey?: string;
  testID: string;
  /**
   * Spread before the common props, so label, value and onChangeText given there win over anything
   * set here.
   */
  input?: TextInputProps;
  /**
   * A field without this function is shown in each case.
   */
  isShown?: (state: TaxRegistrationState, data: TseTaxRegistrationData) => boolean;
}

/**
 * `as const` keeps "none" a literal type; as a plain string it would not fit TextInputProps. The
 * date fields spread this in, so they share one hint and no keyboard alters what is typed.
 */
const DATE = { hintKey: "tse.taxRegDateHint", input: { autoCapitalize: "none", autoCorrect: false } } as const;
const isDeregistration = ({ filingType }: TaxRegistrationState) => filingType === "deregistration";

/**
 * The order here is the order on screen. A new field needs its name in TaxRegistrationEntries
 * first.
 */
const FIELDS: Field[] = [
  {
    name: "deviceCount",
    labelKey: "tse.taxRegDeviceCount",
    hintKey: "tse.taxRegDeviceCountHint",
    testID: "tse-tax-reg-device-count",
    input: { keyboardType: "number-pad" },
  },
  {
    name: "bsiCertIdOverride",
    labelKey: "tse.taxRegBsiCertInput",
    hintKey: "tse.taxRegBsiCertHint",
    testID: "tse-tax-reg-bsi-id",
    input: { autoCapitalize: "characters", autoCorrect: false },
    // Asked for only when no certificate id was detected. The comparison is with the empty string,
    // so a detected id takes the input away.
    isShown: (_, { tse }) => tse.detectedBsiCertId === "",
  },
  {
    name: "acquisitionDate",
    labelKey: "tse.taxRegAcquisitionDate",
    testID: "tse-tax-reg-acquisition-date",
    ...DATE,
  },
  {
    name: "commissioningDate",
    labelKey: "tse.taxRegCommissioningDate",
    testID: "tse-tax-reg-commissioning-date",
    ...DATE,
  },
  {
    name: "decommissioningDate",
    labelKey: "tse.taxRegDecommissioningDate",
    testID: "tse-tax-reg-decommissioning-date",
    isShown: isDeregistration,
    ...DATE,
  },
  {
    name: "decommissioningReason",
    labelKey: "tse.taxRegDecommissioningReason",
    testID: "tse-tax-reg-decommissioning-reason",
    isShown: isDeregistration,
  },
];

/**
 * `state` and `data` must belong to the same draft, since edits go to `draft` and are expected
 * back in them.
 */
export interface TaxRegistrationControlsProps {
  draft: TaxRegistrationDraft;
  state: TaxRegistrationState;
  data: TseTaxRegistrationData;
  showShareHint: boolean;
}

/**
 * Hiding a field only leaves it out of the drawing; nothing here clears its text. Whoever uses the
 * entries has to go by the filing type and not by whether a field is filled.
 */
export function TaxRegistrationControls({ draft, state, data, showShareHint }: TaxRegistrationControlsProps) {
  const { colors } = useAppTheme();
  const { t } = use(LocaleContext);
  const hint = { color: colors.onSurfaceVariant };
  const openPortal = () => {
    // openURL rejects if the device can't open the link. That is ignored, as the host stays
    // readable in the text and can be typed in by hand.
    Linking.openURL(MEIN_ELSTER_URL).catch(() => {});
  };
  return (
    <View style={styles.controls}>
      <Text variant="bodySmall">
        {t("tse.taxRegElsterNotice")}{" "}
        <Text
          variant="bodySmall"
          role="link"
          onPress={openPortal}
          testID="tse-tax-reg-elster-link"
          style={{ color: colors.primary, textDecorationLine: "underline" }}
        >
          {MEIN_ELSTER_HOST}
        </Text>
      </Text>
      {data.missingFields.length > 0 && (
        <Text variant="bodySmall" style={hint} testID="tse-tax-reg-missing-hint">
          {t("tse.taxRegMissingFieldsHint")}
        </Text>
      )}
      <SegmentedButtons
        accessibilityLabel={t("tse.taxRegTitle")}
        value={state.filingType}
        onValueChange={(filingType) => draft.change({ filingType })}
        buttons={[
          { value: "registration", label: t("tse.taxRegTypeRegistration") },
          { value: "deregistration", label: t("tse.taxRegTypeDeregistration") },
        ]}
      />
      {FIELDS.filter(({ isShown }) => !isShown || isShown(state, data)).map((field) => (
        <View key={field.name} style={styles.field}>
          <AppTextInput
            {...field.input}
            label={t(field.labelKey)}
            value={state[field.name]}
            onChangeText={(text) => draft.change({ [field.name]: text })}
            disableAutofill
            supportingText={field.hintKey && t(field.hintKey)}
            testID={field.testID}
          />
        </View>
      ))}
      {data.tse.serial !== "" && (
        <View>
          <Text variant="labelMedium" style={hint}>
            {t("tse.epsonSerialHex")}
          </Text>
          <Text variant="bodySmall" selectable testID="tse-tax-reg-serial-selectable" style={styles.serial}>
            {data.tse.serial}
          </Text>
        </View>
      )}
      <Feedback {...state} />
      {showShareHint && (
        <Text variant="bodySmall" style={hint}>
          {t("tse.taxRegNoPrinterShareHint")}
        </Text>
      )}
    </View>
  );
}

/** Brings itself into sight: the buttons stay while the entries scroll. */
function Feedback({ feedbackError, feedbackSuccess }: TaxRegistrationState) {
  const { colors } = useAppTheme();
  const place = useRef<View>(null);
  // Runs after the message has been drawn, so the ref is set by then. It depends on the two texts:
  // typing elsewhere doesn't scroll, and neither does the same message again unless it was cleared
  // in between.
  useEffect(() => {
    // On the web the ref holds a DOM element, which React Native's types don't know, hence the
    // cast. It is null while there is no message, hence the `?.` below.
    const element = place.current as unknown as HTMLElement | null;
    if (feedbackError || feedbackSuccess) element?.scrollIntoView({ block: "center" });
  }, [feedbackError, feedbackSuccess]);
  // Has to stay below the hooks, as React needs the same hooks in each render.
  if (!feedbackError && !feedbackSuccess) return null;
  return (
    <View ref={place}>
      <ErrorText text={feedbackError} testID="tse-tax-reg-error" />
      {feedbackSuccess !== "" && (
        <Text
          variant="bodyMedium"
          role="status"
          selectable
          testID="tse-tax-reg-success"
          style={[styles.breakable, { color: colors.primary }]}
        >
          {feedbackSuccess}
        </Text>
      )}
    </View>
  );
}

/**
 * The casts are there because React Native's text styles have no overflowWrap. With "anywhere", a
 * long serial or path without spaces breaks inside instead of running out of its column.
 */
const styles = StyleSheet.create({
  controls: { gap: 10 },
  // The label stands half above its field.
  field: { paddingTop: 7 },
  serial: { fontFamily: "monospace", overflowWrap: "anywhere" } as TextStyle,
  breakable: { overflowWrap: "anywhere" } as TextStyle,
});
