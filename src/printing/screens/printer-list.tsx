/*
 * Lists the configured printers as cards, each with its address, its roles and its tuning, or a
 * line of text when there are none. Cards hold no state: they compare their printer's id with the
 * ids in state to see which roles it has, and hand each press to editor together with the id or
 * the printer. The list is then drawn from the state that follows.
 */
import { use } from "react";
import { StyleSheet, View } from "react-native";
import { LocaleContext } from "../../i18n/providers";
import {
  DEFAULT_EPSON_PRINT_DENSITY,
  DEFAULT_EPSON_PRINT_SPEED,
  type EpsonPrinterConfig,
} from "../../storage/settings/printer";
import { FormCard } from "../../widgets/form-card";
import { FormHeading } from "../../widgets/form-heading";
import { Button, IconButton, type IconName, Text, useAppTheme } from "../../widgets/kit";
import { isTseSelectablePrinter, type PrintersEditor, type PrintersState } from "./printers-editor";
import { TuningChoices } from "./tuning-choices";

/**
 * What the list and the editor card have in common: editor takes the actions, state gives the
 * values to draw. Both cards pass the pair on unchanged to their parts.
 */
export interface PrintersProps {
  editor: PrintersEditor;
  state: PrintersState;
}

export function PrinterList({ editor, state }: PrintersProps) {
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  return (
    <>
      <FormHeading isGroup title={t("printer.printersListTitle")} />
      {state.printers.length === 0 && (
        <Text variant="bodyMedium" style={{ color: colors.onSurfaceVariant }}>
          {t("printer.noPrintersConfigured")}
        </Text>
      )}
      {state.printers.map((printer, index) => (
        <PrinterCard key={printer.id} printer={printer} position={index + 1} editor={editor} state={state} />
      ))}
    </>
  );
}

function PrinterCard({
  printer,
  position,
  editor,
  state,
}: PrintersProps & { printer: EpsonPrinterConfig; position: number }) {
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  const { id, printSpeed, printDensity } = printer;
  // The roles are independent, so one printer can hold both, and either is enough to highlight the
  // card.
  const isReceiptPrinter = id === state.receiptPrinterId;
  const isTsePrinter = id === state.tsePrinterId;
  // The position is only a last resort for a printer without any name, and it isn't fixed: when
  // the first of two printers is removed, an unnamed "2" becomes "1".
  const title = printer.name || printer.bleName || `${t("printer.title")} ${position}`;
  // Tuning is mentioned only where it differs from the default. A default leaves false in the
  // array, which the filter drops before joining, so a printer with default tuning shows its
  // address alone.
  const details = [
    describeAddress(printer, t("printer.usbAutoDetectShort")),
    printSpeed !== DEFAULT_EPSON_PRINT_SPEED && `${t("printer.printSpeed")}: ${t(`printer.printSpeed_${printSpeed}`)}`,
    printDensity !== DEFAULT_EPSON_PRINT_DENSITY &&
      `${t("printer.printDensity")}: ${t(`printer.printDensity_${printDensity}`)}`,
  ];
  // The tuning choices below act on this printer through its id, whereas those in the editor card
  // go to the form's draft and carry no id.
  return (
    <FormCard isHeadless isHighlighted={isReceiptPrinter || isTsePrinter} testID={`printer-${id}`}>
      <View style={styles.head}>
        <View style={styles.texts}>
          <Text variant="titleMedium">{title}</Text>
          <Text variant="bodySmall" style={{ color: colors.onSurfaceVariant }}>
            {details.filter(Boolean).join(" · ")}
          </Text>
        </View>
        <IconButton
          icon="pencil-outline"
          style={styles.icon}
          accessibilityLabel={`${t("printer.editPrinterTitle")}: ${title}`}
          onPress={() => editor.onEditPrinter(printer)}
        />
        <IconButton
          icon="delete-outline"
          iconColor={colors.error}
          style={styles.icon}
          accessibilityLabel={`${t("printer.zplRemove")}: ${title}`}
          onPress={() => editor.onRemovePrinter(id)}
        />
      </View>
      <View style={styles.roles}>
        <RoleButton
          isHeld={isReceiptPrinter}
          heldMode="contained"
          icons={["check-circle", "receipt-text-outline"]}
          label={t(isReceiptPrinter ? "printer.activeReceiptPrinter" : "printer.useForReceipts")}
          onPress={() => editor.onSelectReceiptPrinter(id)}
        />
        {isTseSelectablePrinter(printer) && (
          <RoleButton
            isHeld={isTsePrinter}
            heldMode="contained-tonal"
            icons={["shield-check", "shield-key-outline"]}
            label={t(isTsePrinter ? "printer.activeTsePrinter" : "printer.useForTse")}
            onPress={() => editor.onSelectTsePrinter(id)}
          />
        )}
      </View>
      <TuningChoices
        printSpeed={printSpeed}
        printDensity={printDensity}
        onChange={(tuning) => editor.onUpdatePrinterTuning(id, tuning)}
      />
    </FormCard>
  );
}

/**
 * Whatever is neither "ble" nor "usb" is described by its IP, so a new transport needs a line of
 * its own before the last one.
 */
function describeAddress({ transport, ip, bleTarget, usbTarget }: EpsonPrinterConfig, anyUsb: string): string {
  if (transport === "ble") return `BLE · ${bleTarget}`;
  // Both an empty target and a bare "USB:", in upper or lower case, mean any device: "usb:" gives
  // the text for automatic detection, while "USB:1" is shown as it is.
  if (transport === "usb") return `USB · ${/^(USB:)?$/i.test(usbTarget) ? anyUsb : usbTarget}`;
  return `IP · ${ip}`;
}

/**
 * The caller chooses the label by the same condition as isHeld, since the button itself switches
 * only its mode and icon.
 */
interface RoleButtonProps {
  isHeld: boolean;
  heldMode: "contained" | "contained-tonal";
  /** While it holds the role, and while it doesn't. */
  icons: [IconName, IconName];
  label: string;
  onPress: () => void;
}

/**
 * It stays pressable while the role is held, so onPress can be called for a printer that already
 * has it.
 */
function RoleButton({ isHeld, heldMode, icons, label, onPress }: RoleButtonProps) {
  return (
    <Button
      compact
      mode={isHeld ? heldMode : "outlined"}
      icon={icons[isHeld ? 0 : 1]}
      isChosen={isHeld}
      onPress={onPress}
    >
      {label}
    </Button>
  );
}

const styles = StyleSheet.create({
  head: { flexDirection: "row", alignItems: "flex-start" },
  texts: { flex: 1, minWidth: 0 },
  // Level with the title.
  icon: { marginTop: -6, marginRight: -6 },
  roles: { flexDirection: "row", flexWrap: "wrap", gap: 8 },
});
