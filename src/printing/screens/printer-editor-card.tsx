/*
 * Shows the form that adds a printer or changes an existing one, with one kind of address input at
 * a time. The form holds no values of its own: what it shows comes from state, and every change or
 * press goes to editor, whose new state is then drawn. A non-empty editingId switches the titles
 * and the save button from adding to changing, and brings the cancel button. Bluetooth and USB
 * also offer a device search that can be used instead of typing the target.
 */
import { use, useEffect, useRef } from "react";
import { StyleSheet, type TextInputProps, View } from "react-native";
import { LocaleContext } from "../../i18n/providers";
import { AppTextInput, isSettingsFieldDirty } from "../../widgets/app-text-input";
import { ChoiceButtons } from "../../widgets/choice-buttons";
import { FormCard } from "../../widgets/form-card";
import { FormHeading } from "../../widgets/form-heading";
import { Button } from "../../widgets/kit";
import { isEpsonBleAvailable } from "../epson/native-printer";
import { DeviceSearch } from "./device-search";
import type { PrintersProps } from "./printer-list";
import { TuningChoices } from "./tuning-choices";

/**
 * A keyboard that capitalizes or corrects words would alter an address while it is typed.
 */
const ADDRESS: TextInputProps = { autoCapitalize: "none", autoCorrect: false };
/**
 * The target that names no particular USB device; it stands for automatic detection in the list of
 * choices.
 */
const ANY_USB = "USB:";

/** Adds a printer, or changes one of the list. */
export function PrinterEditorCard({ editor, state }: PrintersProps) {
  const { t } = use(LocaleContext);
  const { editingId, transport, printSpeed, printDensity } = state;
  const isEditing = editingId !== "";
  const heading = useRef<View>(null);
  // It stands below the whole list: on a phone, the press would seem to do nothing.
  useEffect(() => {
    // Runs when editingId changes, so cancelling, which empties it, doesn't scroll, and neither
    // does choosing the same printer twice in a row. The cast is needed because scrollIntoView
    // belongs to DOM elements and not to the type of View.
    if (editingId) (heading.current as unknown as HTMLElement).scrollIntoView({ block: "start", behavior: "smooth" });
  }, [editingId]);
  const isNative = isEpsonBleAvailable();
  // Without the native module only the network address can be entered, whatever transport the
  // state holds: with "ble" in the state, the form still shows the IP field. The three components
  // are declared at module level, so the choice keeps its identity between renders; one created in
  // here would be mounted anew each time and its field would lose the focus.
  const Address = { network: NetworkAddress, ble: BleAddress, usb: UsbAddress }[isNative ? transport : "network"];
  return (
    <FormCard testID="printer-editor">
      <View ref={heading}>
        <FormHeading isGroup title={t(isEditing ? "printer.editPrinterTitle" : "printer.addPrinterTitle")} />
      </View>
      <AppTextInput
        label={t("printer.printerName")}
        value={state.entries.name}
        onChangeText={(text) => editor.changeEntry("name", text)}
        dirty={isSettingsFieldDirty(state.entries.name, state.saved.name)}
        supportingText={t("printer.printerNameHint")}
        disableAutofill
      />
      {isNative && (
        <ChoiceButtons
          label={t("printer.connectionType")}
          value={transport}
          onChange={editor.onChangeTransport}
          choices={[
            { value: "network", label: t("printer.transportNetwork"), icon: "lan" },
            { value: "ble", label: t("printer.transportBle"), icon: "bluetooth" },
            { value: "usb", label: t("printer.transportUsb"), icon: "usb" },
          ]}
        />
      )}
      <Address editor={editor} state={state} />
      <TuningChoices hasHints printSpeed={printSpeed} printDensity={printDensity} onChange={editor.onChangeTuning} />
      <View style={styles.actions}>
        <Button mode="contained-tonal" icon={isEditing ? "check" : "plus"} onPress={editor.onSavePrinterDraft}>
          {t(isEditing ? "printer.updatePrinterButton" : "printer.addPrinterButton")}
        </Button>
        {isEditing && (
          <Button mode="outlined" onPress={editor.onCancelEdit}>
            {t("printer.cancelEditButton")}
          </Button>
        )}
      </View>
    </FormCard>
  );
}

/**
 * The name picks the value, the saved value, the error and the label all at once, so it has to be
 * the same word in the state and in the translations. Properties passed in come after ADDRESS and
 * can override it, but not the label, value or handlers set behind them.
 */
function AddressInput({
  name,
  hint,
  editor,
  state,
  ...input
}: PrintersProps & TextInputProps & { name: "ip" | "bleTarget" | "usbTarget"; hint?: string }) {
  const { t } = use(LocaleContext);
  // An error takes the place of the hint; the hint is back as soon as the error is empty.
  const error = state.entryErrors[name];
  return (
    <View style={styles.entry}>
      <AppTextInput
        {...ADDRESS}
        {...input}
        label={t(`printer.${name}`)}
        value={state.entries[name]}
        onChangeText={(text) => editor.changeEntry(name, text)}
        dirty={isSettingsFieldDirty(state.entries[name], state.saved[name])}
        error={Boolean(error)}
        supportingText={error || hint}
        disableAutofill
      />
    </View>
  );
}

function NetworkAddress(props: PrintersProps) {
  return <AddressInput {...props} name="ip" inputMode="decimal" />;
}

function BleAddress({ editor, state }: PrintersProps) {
  const { t } = use(LocaleContext);
  // While bleDevices is null or undefined, there are no rows and no notice. Only a list that
  // exists and is empty brings the notice that nothing was found.
  const { scanningBle, bleDevices, entries } = state;
  return (
    <>
      <AddressInput editor={editor} state={state} name="bleTarget" hint={t("printer.bleTargetHint")} />
      <DeviceSearch
        icon="bluetooth-connect"
        label={t(scanningBle ? "printer.bleScanning" : "printer.bleScan")}
        isSearching={scanningBle}
        onSearch={editor.onScanBle}
        devices={(bleDevices ?? []).map((device) => ({
          key: device.target,
          name: device.deviceName || device.target,
          details: [device.target, device.modelSeries],
          isSelected: device.target === entries.bleTarget.trim(),
          // A row counts as selected when its target equals the typed text without outer blanks,
          // so typing a listed target marks its row too.
          onSelect: () => editor.onSelectBleDevice(device),
        }))}
        notice={bleDevices?.length === 0 && t("printer.bleNoneFound")}
      />
    </>
  );
}

function UsbAddress({ editor, state }: PrintersProps) {
  const { t } = use(LocaleContext);
  const { scanningUsb, usbDevices, entries } = state;
  // An empty field means automatic detection: blanks only are trimmed to "", which becomes "USB:",
  // and the first row is the selected one.
  const target = entries.usbTarget.trim() || ANY_USB;
  return (
    <>
      <AddressInput editor={editor} state={state} name="usbTarget" hint={t("printer.usbTargetHint")} />
      <DeviceSearch
        icon="usb"
        label={t(scanningUsb ? "printer.usbScanning" : "printer.usbScan")}
        isSearching={scanningUsb}
        onSearch={editor.onScanUsb}
        devices={[
          {
            key: ANY_USB,
            name: t("printer.usbAutoDetect"),
            details: [ANY_USB],
            isSelected: target === ANY_USB,
            // Called without a device, which is how the editor can tell automatic detection from a
            // found one. This row is there before any search, and it doesn't keep the notice away,
            // as that counts usbDevices alone.
            onSelect: () => void editor.onSelectUsbDevice(),
          },
          ...(usbDevices ?? []).map((device) => ({
            key: device.target,
            name: device.deviceName || device.productName || device.target,
            details: [
              device.target,
              device.modelSeries,
              t(device.hasPermission ? "printer.usbPermissionGranted" : "printer.usbGrantPermission"),
            ],
            isSelected: device.target === target,
            onSelect: () => void editor.onSelectUsbDevice(device),
          })),
        ]}
        notice={usbDevices?.length === 0 && t("printer.usbNoneFound")}
      />
    </>
  );
}

const styles = StyleSheet.create({
  // The label stands half above its field.
  entry: { paddingTop: 5 },
  actions: { flexDirection: "row", flexWrap: "wrap", gap: 8 },
});
