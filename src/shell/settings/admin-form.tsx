/*
 * Edits the admin PIN and the switches for what needs an admin. There is no common save button:
 * the switches and both PIN buttons store at once through one function, which passes on just the
 * fields it is given, reads the settings back and shows a message. The typed PIN is kept apart
 * from the stored settings, of which the form uses only whether a PIN is set.
 */
import { use, useState } from "react";
import { StyleSheet, View } from "react-native";
import { describeFailure } from "../../i18n/failure-text";
import { LocaleContext } from "../../i18n/providers";
import { getAdminSettings, saveAdminSettings } from "../../storage/settings/admin";
import { FormCard } from "../../widgets/form-card";
import { FormHeading } from "../../widgets/form-heading";
import { Button } from "../../widgets/kit";
import { SecretInput } from "../../widgets/secret-input";
import { SettingsFormScroll } from "../../widgets/settings-form-scroll";
import { SwitchRow } from "../../widgets/switch";
import { useMessage } from "../../widgets/use-message";

/**
 * The literal types let a field name index the settings directly. A further switch needs an entry
 * here and its field in the admin settings, but no change to the form below.
 */
const PROTECTIONS = [
  { field: "requireAdminToCreateCustomer", labelKey: "admin.requireCreateCustomer", testID: "admin-require-customer" },
  { field: "requireAdminToDeliverInvoice", labelKey: "admin.requireDeliverInvoice", testID: "admin-require-deliver" },
  { field: "requireAdminForSettings", labelKey: "admin.requireSettings", testID: "admin-require-settings" },
] as const;

export function AdminSettingsForm() {
  const { t } = use(LocaleContext);
  const [settings, setSettings] = useState(getAdminSettings);
  // Starts empty even when a PIN is stored. Blanks alone count as nothing typed, so the save
  // button stays disabled for them.
  const [pin, setPin] = useState("");
  const [showMessage, snackbar] = useMessage();

  // Takes any part of the admin settings: a switch sends its one field, and removing the PIN sends
  // an empty adminPin.
  const save = (fields: Parameters<typeof saveAdminSettings>[0], savedKey: string) => {
    try {
      saveAdminSettings(fields);
    } catch (error) {
      // Leaves before any state changes, so a switch stays at its stored value and the typed PIN
      // remains for another try.
      showMessage(describeFailure(error, t("admin.saveFailed")));
      return;
    }
    // Read back, not merged from the fields, because these carry the PIN itself while the form
    // needs adminPinSet.
    setSettings(getAdminSettings());
    showMessage(t(savedKey));
    // Compared with undefined because an empty PIN is a real value here: removing the PIN clears
    // the input too. A switch sends no PIN, so a half typed one survives it.
    if (fields.adminPin !== undefined) setPin("");
  };

  return (
    <SettingsFormScroll>
      <View testID="admin-settings-form" style={styles.form}>
        <FormHeading title={t("admin.title")} description={t("admin.description")} />
        <FormCard>
          <FormHeading isGroup title={t("admin.pinSection")} description={t("admin.pinSectionDescription")} />
          <View style={styles.pinLine}>
            <View style={styles.pinField}>
              <SecretInput
                label={t("admin.pinLabel")}
                value={pin}
                onChangeText={setPin}
                dirty={pin.trim() !== ""}
                keyboardType="numeric"
                testID="admin-pin-input"
                toggleTestID="admin-pin-toggle-visibility"
              />
            </View>
            <Button
              compact
              mode="contained"
              disabled={pin.trim() === ""}
              onPress={() => save({ adminPin: pin }, "admin.pinSaved")}
              testID="admin-save-pin"
            >
              {t("admin.savePin")}
            </Button>
            {settings.adminPinSet && (
              <Button
                compact
                mode="outlined"
                onPress={() => save({ adminPin: "" }, "admin.pinRemoved")}
                testID="admin-remove-pin"
              >
                {t("admin.removePin")}
              </Button>
            )}
          </View>
        </FormCard>
        <FormCard>
          <FormHeading
            isGroup
            title={t("admin.requireAdminSection")}
            description={t("admin.requireAdminDescription")}
          />
          {PROTECTIONS.map(({ field, labelKey, testID }) => (
            <SwitchRow
              key={field}
              label={t(labelKey)}
              value={settings[field]}
              onValueChange={(value) => save({ [field]: value }, "admin.saved")}
              testID={`${testID}-switch`}
            />
          ))}
        </FormCard>
      </View>
      {snackbar}
    </SettingsFormScroll>
  );
}

/**
 * The PIN field starts at a width of 200 and grows; buttons that no longer fit beside it wrap to
 * the next line.
 */
const styles = StyleSheet.create({
  form: { gap: 16 },
  pinLine: { flexDirection: "row", flexWrap: "wrap", alignItems: "center", gap: 12, paddingTop: 8 },
  pinField: { flexGrow: 1, flexShrink: 1, flexBasis: 200, minWidth: 200 },
});
