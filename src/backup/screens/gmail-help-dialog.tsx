/*
 * Shows a dialog with an introduction and three translated steps for Gmail, the first two on the
 * left and the third on the right.
 */
import { use } from "react";
import { View } from "react-native";
import { LocaleContext } from "../../i18n/providers";
import { Text, useAppTheme } from "../../widgets/kit";
import { TwoColumnDialog } from "./two-column-dialog";

/**
 * The numbers are part of the text keys: step 2 reads email.gmailHelpStep2Title and
 * email.gmailHelpStep2Body.
 */
const STEPS = [1, 2, 3] as const;

export interface GmailHelpDialogProps {
  visible: boolean;
  onDismiss: () => void;
}

export function GmailHelpDialog({ visible, onDismiss }: GmailHelpDialogProps) {
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  // Taken apart by position, so a fourth step would be built but not shown until it is given a
  // place below.
  const [first, second, third] = STEPS.map((step) => (
    <View key={step}>
      <Text variant="titleSmall" style={{ color: colors.onSurface }}>
        {t(`email.gmailHelpStep${step}Title`)}
      </Text>
      <Text variant="bodyMedium" selectable style={{ color: colors.onSurfaceVariant }}>
        {t(`email.gmailHelpStep${step}Body`)}
      </Text>
    </View>
  ));
  return (
    <TwoColumnDialog
      visible={visible}
      onDismiss={onDismiss}
      icon="email-outline"
      title={t("email.gmailHelpTitle")}
      widths={{ portrait: 440, landscape: 720 }}
      left={
        <>
          <Text variant="bodyMedium">{t("email.gmailHelpIntro")}</Text>
          {first}
          {second}
        </>
      }
      right={third}
      testID="dialog-email-help"
    />
  );
}
