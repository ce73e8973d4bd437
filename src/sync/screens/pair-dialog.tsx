/*
 * Draws the dialog in which the user types the pairing code. It keeps no state of its own: what it
 * shows comes from `state`, and each key press or button goes to the editor, whose next state
 * draws it anew.
 */
import { use } from "react";
import { StyleSheet, View } from "react-native";
import { LocaleContext } from "../../i18n/providers";
import { AppDialog } from "../../widgets/app-dialog";
import { AppDialogTitle } from "../../widgets/app-dialog-title";
import { AppTextInput } from "../../widgets/app-text-input";
import { Button, DialogActions, Text, useAppTheme } from "../../widgets/kit";
import { isValidSyncPin } from "../pairing";
import type { SyncEditorState, SyncSettingsEditor } from "./settings-editor";

export interface PairDialogProps {
  editor: SyncSettingsEditor;
  state: SyncEditorState;
}

/**
 * While `pairing` is true, the dialog can't be dismissed and both buttons are disabled, so the
 * request under way keeps its dialog. The editor's methods are passed on detached, so they must
 * work without being called on the editor.
 */
export function PairDialog({ editor, state }: PairDialogProps) {
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  // An empty `pairPinError` means no error; otherwise its text takes the place of the hint below
  // the field.
  const { pairing, pairPin, pairPinError } = state;
  // The same check that pairing itself applies, so the confirm button is enabled only for a code
  // that would pass it.
  const isComplete = isValidSyncPin(pairPin);
  return (
    <AppDialog
      visible={state.pairDialogOpen}
      onDismiss={editor.closePairDialog}
      dismissable={!pairing}
      showClose={false}
      style={styles.dialog}
      testID="dialog-sync-pair"
    >
      <AppDialogTitle>{t("sync.pairDialogTitle")}</AppDialogTitle>
      <View style={styles.body}>
        <Text variant="bodyMedium" style={{ color: colors.onSurfaceVariant }}>
          {t("sync.pairDialogDescription")}
        </Text>
        <AppTextInput
          label={t("sync.pairingCodeFull")}
          value={pairPin}
          onChangeText={editor.changePairPin}
          onSubmitEditing={editor.onPerformPair}
          keyboardType="number-pad"
          autoFocus
          disableAutofill
          error={pairPinError !== ""}
          supportingText={pairPinError || t("sync.pairingCodeSupport")}
          testID="sync-pair-pin"
        />
      </View>
      <DialogActions>
        <Button onPress={editor.closePairDialog} disabled={pairing}>
          {t("common.cancel")}
        </Button>
        <Button
          mode="contained"
          loading={pairing}
          disabled={pairing || !isComplete}
          onPress={editor.onPerformPair}
          testID="dialog-sync-pair-confirm"
        >
          {t("sync.pair")}
        </Button>
      </DialogActions>
    </AppDialog>
  );
}

const styles = StyleSheet.create({ dialog: { maxWidth: 440 }, body: { gap: 20, paddingHorizontal: 24 } });
