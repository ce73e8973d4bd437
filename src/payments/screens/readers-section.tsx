/*
 * Draws the part of the card payment form where readers are listed, paired, chosen and removed.
 * The components keep no state of their own: what they show comes from the editor's state, and
 * each press goes to an editor method, whose state change comes back down as new props. The add
 * button passes no texts along, because the editor takes the code and the name from the same state
 * that the two entries write to.
 */
import { Fragment, use } from "react";
import { StyleSheet, View } from "react-native";
import { LocaleContext } from "../../i18n/providers";
import { ErrorText } from "../../widgets/error-text";
import { FormCard } from "../../widgets/form-card";
import { FormHeading } from "../../widgets/form-heading";
import { Button, Divider, IconButton, Text, useAppTheme } from "../../widgets/kit";
import { formatReaderDevice, formatReaderStatus } from "../credential-checks";
import type { SumUpReader } from "../readers";
import { SumUpEntry, type SumUpSectionProps } from "./sumup-entry";

export function SumUpReadersSection(props: SumUpSectionProps) {
  const { t } = use(LocaleContext);
  const { editor, state } = props;
  // Loading replaces the whole list and adding appends to it, so either one locks both buttons.
  // Otherwise a list asked for before a pairing could arrive after it and drop the new reader from
  // view.
  const isBusy = state.addingReader || state.readersLoading;
  return (
    <FormCard testID="sumup-readers">
      <FormHeading isGroup title={t("sumup.readersTitle")} description={t("sumup.readersDescription")} />
      <ReaderList {...props} />
      <SumUpEntry name="pairingCode" {...props} />
      <SumUpEntry name="readerName" {...props} />
      <Button
        mode="outlined"
        icon="plus"
        loading={state.addingReader}
        disabled={isBusy}
        onPress={editor.onAddReader}
        testID="sumup-add-reader"
      >
        {t("sumup.addReader")}
      </Button>
      <Button mode="text" icon="refresh" disabled={isBusy} onPress={editor.loadReaders}>
        {t("sumup.refreshReaders")}
      </Button>
    </FormCard>
  );
}

function ReaderList({ editor, state }: SumUpSectionProps) {
  const { t } = use(LocaleContext);
  const { readers, readersLoading, readersError } = state;
  // Only a first load shows this text. During a refresh the rows already known stay on screen.
  if (readersLoading && readers.length === 0) return <Text variant="bodyMedium">{t("sumup.loadingReaders")}</Text>;
  // An error takes the place of the rows even if some are still in the state. The editor empties
  // it when the next load begins.
  if (readersError) return <ErrorText text={readersError} />;
  if (readers.length === 0) return <Text variant="bodyMedium">{t("sumup.noReaders")}</Text>;
  return readers.map((reader, index) => (
    <Fragment key={reader.id}>
      {index > 0 && <Divider />}
      <ReaderRow reader={reader} editor={editor} state={state} />
    </Fragment>
  ));
}

function ReaderRow({ reader, editor, state }: SumUpSectionProps & { reader: SumUpReader }) {
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  const name = reader.name || t("sumup.unnamedReader");
  // A press on the chosen reader is ignored below, as selecting it again would only restart the
  // service and repeat the message.
  const isSelected = reader.id === state.activeReaderId;
  const muted = { color: colors.onSurfaceVariant };
  return (
    <View style={styles.row}>
      <View style={styles.texts}>
        <Text variant="titleMedium">{name}</Text>
        <Text variant="bodySmall" style={muted}>
          {formatReaderDevice(reader)}
        </Text>
        <Text variant="bodySmall" style={muted}>
          {t("sumup.statusLabel", { status: formatReaderStatus(reader.status) })}
        </Text>
      </View>
      <View style={styles.actions}>
        <Button
          compact
          mode={isSelected ? "contained-tonal" : "outlined"}
          icon={isSelected ? "check-circle" : undefined}
          isChosen={isSelected}
          disabled={state.deletingReader}
          accessibilityLabel={isSelected ? t("sumup.selected") : t("sumup.useReader", { name })}
          onPress={() => !isSelected && editor.onSelectReader(reader.id)}
        >
          {t(isSelected ? "sumup.selected" : "sumup.select")}
        </Button>
        <IconButton
          icon="delete-outline"
          disabled={state.deletingReader}
          accessibilityLabel={t("sumup.removeReader", { name })}
          onPress={() => editor.onDeleteReader(reader.id)}
        />
      </View>
    </View>
  );
}

/**
 * The texts ask for 160 and the gap for 8, so with buttons 150 wide a row narrower than 318 wraps.
 * The automatic margin keeps the buttons at the right edge on either line.
 */
const styles = StyleSheet.create({
  row: { flexDirection: "row", flexWrap: "wrap", alignItems: "center", gap: 8 },
  texts: { flexGrow: 1, flexShrink: 1, flexBasis: 160, gap: 2 },
  actions: { flexDirection: "row", alignItems: "center", gap: 8, marginLeft: "auto" },
});
