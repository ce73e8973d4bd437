/*
 * Draws the label printers' part of the settings: the configured printers with their live status,
 * and below them a card for adding another. ZplPrintersSection creates the editor and hands it
 * down with its current state; the components below keep none of their own. Presses and typing
 * call the editor, whose new state then comes back down through the props. The add card swaps its
 * connection fields by transport.
 */
import { use, useEffect } from "react";
import { StyleSheet, type TextInputProps, View } from "react-native";
import { LocaleContext } from "../../i18n/providers";
import type { ZplPrinterConfig } from "../../storage/settings/zpl-printer";
import { AppTextInput, isSettingsFieldDirty } from "../../widgets/app-text-input";
import { ChoiceButtons } from "../../widgets/choice-buttons";
import { FormCard } from "../../widgets/form-card";
import { FormHeading } from "../../widgets/form-heading";
import { Button, Divider, IconButton, Text, useAppTheme } from "../../widgets/kit";
import { statusTextStyle } from "../../widgets/status-lines";
import { useStateHolder } from "../../widgets/use-state-holder";
import { formatZplLiveStatus, zplStatusColor } from "../service";
import { DeviceSearch } from "./device-search";
import { ZplPrintersEditor, type ZplPrintersState } from "./zpl-printers-editor";

/**
 * Passed down as a pair: state is what to draw, and editor is what to call. Reading state from the
 * props keeps the drawing in step with each change.
 */
interface SectionProps {
  editor: ZplPrintersEditor;
  state: ZplPrintersState;
}

/** Below the receipt printers of the settings form. */
export function ZplPrintersSection({ onMessage }: { onMessage: (message: string) => void }) {
  const { t } = use(LocaleContext);
  const [editor, state] = useStateHolder(() => new ZplPrintersEditor(onMessage));
  // Subscribes once on mounting. show returns the function that ends the subscription, and React
  // calls it as the cleanup when the section goes away.
  useEffect(editor.show, []);
  return (
    <View style={styles.section} testID="zpl-printers-section">
      <FormHeading isGroup title={t("printer.zplTitle")} description={t("printer.zplDescription")} />
      <ZplPrinterList editor={editor} state={state} />
      <AddZplPrinter editor={editor} state={state} />
    </View>
  );
}

function ZplPrinterList({ editor, state }: SectionProps) {
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  const { printers, refreshing } = state;
  // Without printers there is nothing to refresh, so this branch leaves out the refresh button
  // along with the list.
  if (printers.length === 0) {
    return (
      <Text variant="bodyMedium" style={{ color: colors.onSurfaceVariant }} testID="zpl-printers-empty">
        {t("printer.zplNoneConfigured")}
      </Text>
    );
  }
  return (
    <>
      <FormCard isHeadless testID="zpl-printers-list">
        {printers.map((printer, index) => (
          <View key={printer.id} style={styles.printer} testID={`zpl-printer-row-${printer.id}`}>
            {index > 0 && <Divider />}
            <ZplPrinterRow printer={printer} editor={editor} state={state} />
          </View>
        ))}
      </FormCard>
      <View style={styles.actions}>
        <Button
          mode="outlined"
          icon="refresh"
          loading={refreshing}
          disabled={refreshing}
          onPress={editor.onRefresh}
          testID="zpl-printers-refresh"
        >
          {t("printer.zplRefresh")}
        </Button>
      </View>
    </>
  );
}

/**
 * One printer with its actions. A running test disables the test button in every row, since the
 * editor allows one at a time, but only the row whose id is testingId shows the spinner. A
 * disabled printer can't be tested, though it can still be toggled or removed.
 */
function ZplPrinterRow({ printer, editor, state }: SectionProps & { printer: ZplPrinterConfig }) {
  const { t } = use(LocaleContext);
  const theme = useAppTheme();
  const { id, enabled, transport } = printer;
  const name = printer.name || id;
  // A printer may have no status yet. Then status is undefined, the identity line is left out and
  // the configured address stands in for the target.
  const status = state.statuses.find((each) => each.id === id);
  // Built for all three transports, with the printer's own picked below, and only where the status
  // names no target. A USB printer without a device name shows the text for any Zebra.
  const addresses = {
    tcp: `${printer.host}:${printer.port}`,
    ble: printer.bleAddress,
    usb: printer.usbDeviceName || t("printer.zplUsbAnyZebra"),
  };
  // Parts that are missing or blank are filtered out before joining, so a status with only the
  // serial "123" gives "SN: 123" with no separators. With none at all, the line isn't drawn.
  const identity = [
    status?.productName,
    status?.serial && `SN: ${status.serial}`,
    status?.firmware && `FW: ${status.firmware}`,
  ];
  const muted = { color: theme.colors.onSurfaceVariant };
  return (
    <>
      <View style={styles.head}>
        <View style={styles.texts}>
          <Text variant="titleMedium">
            {name}{" "}
            <Text variant="labelSmall" style={muted}>
              {transport.toUpperCase()}
            </Text>
          </Text>
          <Text variant="bodySmall" style={muted}>
            {status?.target || addresses[transport]}
          </Text>
          {identity.some(Boolean) && (
            <Text variant="bodySmall" style={muted}>
              {identity.filter(Boolean).join(" · ")}
            </Text>
          )}
          <Text variant="bodyMedium">
            {t("printerStatus.status")}{" "}
            <Text variant="bodyMedium" style={[styles.status, statusTextStyle(zplStatusColor(status, theme))]}>
              {formatZplLiveStatus(status, t)}
            </Text>
          </Text>
        </View>
        <IconButton
          icon="delete-outline"
          iconColor={theme.colors.error}
          style={styles.icon}
          accessibilityLabel={`${t("printer.zplRemove")}: ${name}`}
          onPress={() => editor.onRemove(id)}
          testID={`zpl-printer-delete-${id}`}
        />
      </View>
      <View style={styles.actions}>
        <Button
          mode="outlined"
          loading={state.testingId === id}
          disabled={!enabled || state.testingId !== ""}
          onPress={() => editor.onPrintTestLabel(printer)}
          testID={`zpl-printer-test-${id}`}
        >
          {t("printer.zplTestPrint")}
        </Button>
        <Button mode="outlined" onPress={() => editor.onToggle(id)} testID={`zpl-printer-toggle-${id}`}>
          {t(enabled ? "printer.zplDisable" : "printer.zplEnable")}
        </Button>
      </View>
    </>
  );
}

function AddZplPrinter({ editor, state }: SectionProps) {
  const { t } = use(LocaleContext);
  // Each transport has its own component, so switching mounts other fields. What was typed
  // survives the switch, because the entries live in the editor and not in the fields.
  const Connection = { tcp: TcpFields, ble: BleFields, usb: UsbFields }[state.transport];
  return (
    <FormCard>
      <FormHeading isGroup title={t("printer.zplAddPrinter")} />
      <ChoiceButtons
        label={t("printer.zplTransport")}
        value={state.transport}
        onChange={editor.onChangeTransport}
        choices={[
          { value: "ble", label: t("printer.zplTransportBle"), icon: "bluetooth", testID: "zpl-transport-ble" },
          { value: "tcp", label: t("printer.zplTransportTcp"), icon: "lan", testID: "zpl-transport-tcp" },
          { value: "usb", label: t("printer.zplTransportUsb"), icon: "usb", testID: "zpl-transport-usb" },
        ]}
        testID="zpl-transport-picker"
      />
      <ZplEntry editor={editor} state={state} name="name" hint="printer.zplNameHint" autoCapitalize="words" />
      <Connection editor={editor} state={state} />
      <View style={styles.actions}>
        <Button mode="contained-tonal" icon="plus" onPress={editor.onAdd} testID="zpl-add-printer-button">
          {t("printer.zplSavePrinter")}
        </Button>
      </View>
    </FormCard>
  );
}

/**
 * The keys have to match the editor's entry names: ZplEntry uses the same name to find the label
 * here and the value, saved text and error in the state.
 */
const ENTRIES = {
  name: { label: "printer.zplName", testID: "zpl-input-name" },
  host: { label: "printer.zplHost", testID: "zpl-input-host" },
  port: { label: "printer.zplPort", testID: "zpl-input-port" },
  bleAddress: { label: "printer.zplBleAddress", testID: "zpl-input-ble-address" },
};

interface ZplEntryProps extends SectionProps, TextInputProps {
  name: keyof typeof ENTRIES;
  hint?: string;
}

/**
 * A text field bound to one entry of the editor. The remaining props are spread first, so a caller
 * can set things like the keyboard but can't replace the value, the change handler or the error.
 */
function ZplEntry({ editor, state, name, hint, ...input }: ZplEntryProps) {
  const { t } = use(LocaleContext);
  const { label, testID } = ENTRIES[name];
  // An error takes the place of the hint. It is shown as it stands, while label and hint are keys
  // that still have to be translated.
  const error = state.entryErrors[name];
  return (
    <View style={styles.entry}>
      <AppTextInput
        {...input}
        label={t(label)}
        value={state.entries[name]}
        onChangeText={(text) => editor.changeEntry(name, text)}
        dirty={isSettingsFieldDirty(state.entries[name], state.saved[name])}
        error={Boolean(error)}
        supportingText={error || (hint && t(hint))}
        disableAutofill
        testID={testID}
      />
    </View>
  );
}

/**
 * Both fields are always shown, and the port starts out with the default from the editor's empty
 * entries.
 */
function TcpFields(props: SectionProps) {
  return (
    <>
      <ZplEntry {...props} name="host" autoCapitalize="none" />
      <ZplEntry {...props} name="port" keyboardType="number-pad" />
    </>
  );
}

/**
 * The address can be typed or picked from the search; both ways end in the same entry, so a picked
 * device also appears in the field.
 */
function BleFields({ editor, state }: SectionProps) {
  const { t } = use(LocaleContext);
  const { scanningBle, bleDevices, entries, entryErrors } = state;
  // Brought to the form used for the devices below, so that a typed " aa:bb" still marks the
  // device "AA:BB" as selected.
  const address = entries.bleAddress.trim().toUpperCase();
  // Shown only after a search that ended with an empty list. A failed first scan also leaves an
  // empty list, but sets an error on the address field, and the notice would then say it twice.
  // Before any search, bleDevices is undefined and the comparison is false.
  const isNoneFound = bleDevices?.length === 0 && !scanningBle && !entryErrors.bleAddress;
  return (
    <>
      <ZplEntry
        editor={editor}
        state={state}
        name="bleAddress"
        hint="printer.zplBleAddressHint"
        autoCapitalize="characters"
      />
      <DeviceSearch
        icon="bluetooth-connect"
        label={t(scanningBle ? "printer.zplScanningBle" : "printer.zplScanBle")}
        isSearching={scanningBle}
        onSearch={editor.onScanBle}
        testID="zpl-scan-ble"
        devices={(bleDevices ?? []).map((device) => ({
          key: device.address,
          name: device.name || device.address,
          details: [device.address, device.rssi ? `${device.rssi} dBm` : ""],
          isSelected: device.address.trim().toUpperCase() === address,
          // Hands over the whole device, because the editor takes the name from it as well as the
          // address.
          onSelect: () => editor.onSelectBleDevice(device),
        }))}
        notice={isNoneFound && t("printer.zplNoBleFound")}
      />
    </>
  );
}

/**
 * The list always opens with the entry for any Zebra, which is selected while usbDeviceName is
 * blank. Devices found follow it, so this choice is there even before a search or when nothing was
 * found.
 */
function UsbFields({ editor, state }: SectionProps) {
  const { t } = use(LocaleContext);
  const { loadingUsb, usbDevices, usbDeviceName } = state;
  return (
    <DeviceSearch
      icon="usb"
      label={t("printer.zplScanUsb")}
      isSearching={loadingUsb}
      onSearch={editor.onListUsb}
      testID="zpl-scan-usb"
      devices={[
        {
          key: "",
          name: t("printer.zplUsbAnyZebra"),
          details: [],
          isSelected: usbDeviceName === "",
          // Called with no argument on purpose: that is how the editor tells this choice from a
          // device. The arrow function keeps anything passed by the list from being taken for one.
          onSelect: () => void editor.onSelectUsbDevice(),
        },
        ...(usbDevices ?? []).map((device) => ({
          key: device.deviceName,
          name: device.productName || device.deviceName,
          details: [device.manufacturerName, device.serialNumber && `SN: ${device.serialNumber}`, device.deviceName],
          isSelected: device.deviceName === usbDeviceName,
          // May go on to ask for USB permission and list the devices again; void marks that the
          // row doesn't wait for it.
          onSelect: () => void editor.onSelectUsbDevice(device),
        })),
      ]}
      notice={usbDevices?.length === 0 && t("printer.zplNoUsbFound")}
    />
  );
}

/**
 * The texts may shrink below their natural width through minWidth 0, so a long name or address
 * wraps and leaves room for the delete button.
 */
const styles = StyleSheet.create({
  section: { gap: 12 },
  printer: { gap: 12 },
  head: { flexDirection: "row", alignItems: "flex-start" },
  texts: { flex: 1, minWidth: 0, gap: 2 },
  // Level with the title.
  icon: { marginTop: -6, marginRight: -6 },
  status: { fontWeight: "600" },
  actions: { flexDirection: "row", flexWrap: "wrap", gap: 8 },
  // The label stands half above its field.
  entry: { paddingTop: 5 },
});
