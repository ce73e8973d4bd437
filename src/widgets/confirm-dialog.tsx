/*
 * Shows a title and paragraphs in a dialog and reports the reply through onAnswer: true from the
 * confirm button, false when the dialog is dismissed. Neither reply changes visible here, so the
 * caller has to do that after an answer.
 */
import { StyleSheet } from "react-native";
import { AppDialog } from "./app-dialog";
import { AppDialogTitle } from "./app-dialog-title";
import { Button, DialogActions, type IconName, Text, useAppTheme } from "./kit";

export interface ConfirmDialogProps {
  visible: boolean;
  onAnswer: (isConfirmed: boolean) => void;
  icon: IconName;
  title: string;
  /**
   * Each text is also its paragraph's React key, so the same text must not occur twice.
   */
  paragraphs: readonly string[];
  confirmLabel: string;
  testID: string;
  confirmTestID: string;
}

/** Asks before something goes that is hard to get back. */
export function ConfirmDialog({ visible, onAnswer, paragraphs, ...props }: ConfirmDialogProps) {
  const { colors } = useAppTheme();
  return (
    <AppDialog visible={visible} onDismiss={() => onAnswer(false)} style={styles.dialog} testID={props.testID}>
      <AppDialogTitle icon={props.icon} iconColor={colors.error}>
        {props.title}
      </AppDialogTitle>
      {paragraphs.map((paragraph) => (
        <Text key={paragraph} variant="bodyMedium" style={styles.paragraph}>
          {paragraph}
        </Text>
      ))}
      <DialogActions>
        <Button textColor={colors.error} onPress={() => onAnswer(true)} testID={props.confirmTestID}>
          {props.confirmLabel}
        </Button>
      </DialogActions>
    </AppDialog>
  );
}

/**
 * The cast to object gets overflowWrap, a style of the web, past the native types.
 */
const styles = StyleSheet.create({
  dialog: { maxWidth: 480 },
  paragraph: { paddingHorizontal: 24, paddingBottom: 8, overflowWrap: "anywhere" } as object,
});
