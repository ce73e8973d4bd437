/*
 * Holds back a step that would lose unsaved entries until the user has answered a dialog. Callers
 * pass the step to tryToLeave; it runs at once when nothing is unsaved, and otherwise waits in
 * pending, whose presence opens the dialog. The platform's back button takes the same way with
 * goBack, while closing or reloading the page is left to the browser's own question.
 */
import { use, useEffect, useState } from "react";
import { StyleSheet } from "react-native";
import { LocaleContext } from "../../i18n/providers";
import { addBackHandler } from "../../platform/back-button";
import { AppDialog } from "../../widgets/app-dialog";
import { AppDialogTitle } from "../../widgets/app-dialog-title";
import { Button, DialogActions, Text, useAppTheme } from "../../widgets/kit";
import type { ScreenNavigation } from "../../widgets/navigation";
import { hasUnsavedEntries } from "../../widgets/unsaved-entries";

const askBrowser = (event: BeforeUnloadEvent) => {
  // Preventing beforeunload makes the browser ask; a page can't put its own dialog there.
  if (hasUnsavedEntries()) event.preventDefault();
};

/** Nobody loses what they typed by a press on Back or another section. Gives the way out of a form, and the question. */
export function useLeaveGuard({ goBack }: ScreenNavigation) {
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  // Wrapped in an object, because React would call a bare function given to setPending instead of
  // storing it.
  const [pending, setPending] = useState<{ leave: () => void }>();

  const tryToLeave = (leave: () => void) => {
    if (hasUnsavedEntries()) setPending({ leave });
    else leave();
  };

  useEffect(() => {
    const removeBackHandler = addBackHandler(() => {
      if (!hasUnsavedEntries()) return false;
      setPending({ leave: goBack });
      return true;
    });
    window.addEventListener("beforeunload", askBrowser);
    return () => {
      removeBackHandler();
      window.removeEventListener("beforeunload", askBrowser);
    };
  }, [goBack]);

  const stay = () => setPending(undefined);
  const question = (
    <AppDialog
      visible={pending !== undefined}
      onDismiss={stay}
      showClose={false}
      style={styles.dialog}
      testID="dialog-unsaved"
    >
      <AppDialogTitle>{t("settings.unsavedTitle")}</AppDialogTitle>
      <Text variant="bodyMedium" style={styles.message}>
        {t("settings.unsavedMessage")}
      </Text>
      <DialogActions>
        <Button
          textColor={colors.error}
          onPress={() => {
            // pending still holds the step in this closure after stay() has closed the dialog. The
            // step is called directly, so the question doesn't come twice.
            stay();
            pending?.leave();
          }}
          testID="unsaved-discard"
        >
          {t("settings.unsavedDiscard")}
        </Button>
        <Button mode="contained" onPress={stay} testID="unsaved-stay">
          {t("settings.unsavedStay")}
        </Button>
      </DialogActions>
    </AppDialog>
  );
  return [tryToLeave, question] as const;
}

const styles = StyleSheet.create({
  dialog: { maxWidth: 440 },
  message: { paddingHorizontal: 24, paddingBottom: 8 },
});
