import { type ReactNode, use } from "react";
import { StyleSheet, View } from "react-native";
import { LocaleContext } from "../../i18n/providers";
import { Icon, Text, useAppTheme } from "./kit";
import { StatusAction, type StatusActionProps } from "./status-action";

/** Not in the catalogs: it goes with the last missing part. */
const NOTICE = { de: "Dieser Bereich ist noch nicht eingerichtet.", en: "This area is not set up yet." };

/** Stands where a part of the till is still missing, and says so. */
export function NotSetUp({ notice = NOTICE }: { notice?: typeof NOTICE }) {
  const { colors } = useAppTheme();
  const { locale } = use(LocaleContext);
  return (
    <View style={styles.notice}>
      <Icon name="information-outline" size={24} color={colors.onSurfaceVariant} />
      <Text variant="bodyLarge" style={{ color: colors.onSurfaceVariant, flexShrink: 1 }}>
        {locale === "de" ? notice.de : notice.en}
      </Text>
    </View>
  );
}

interface NotSetUpActionProps extends Omit<StatusActionProps, "maxWidth" | "renderBody"> {
  /** Where the plain notice would say too much. */
  notice?: typeof NOTICE;
  /** Below the notice; given a way to close the dialog. */
  renderActions?: (close: () => void) => ReactNode;
}

/** An icon of the app bar whose dialog holds only the notice. */
export function NotSetUpAction({ notice, renderActions, ...action }: NotSetUpActionProps) {
  return (
    <StatusAction
      {...action}
      maxWidth={{ portrait: 420, landscape: 420 }}
      renderBody={(_context, { close }) => (
        <>
          <NotSetUp notice={notice} />
          {renderActions?.(close)}
        </>
      )}
    />
  );
}

const styles = StyleSheet.create({
  notice: { flexDirection: "row", alignItems: "center", gap: 12, paddingVertical: 8 },
});
