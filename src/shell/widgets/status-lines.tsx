import { type ReactNode, use } from "react";
import { StyleSheet, View } from "react-native";
import { formatDateTime } from "../../i18n/format";
import { LocaleContext } from "../../i18n/providers";
import { Text, useAppTheme } from "./kit";

/** One half of a status dialog. */
export function StatusColumn({ title, children }: { title?: string; children: ReactNode }) {
  return (
    <View style={styles.column}>
      {title !== undefined && <StatusHeading>{title}</StatusHeading>}
      {children}
    </View>
  );
}

export function StatusHeading({ color, children }: { color?: string; children: ReactNode }) {
  const { colors } = useAppTheme();
  return (
    <Text
      variant="titleSmall"
      role="heading"
      {...{ "aria-level": 3 }}
      style={{ color: color ?? colors.onSurface, fontWeight: "bold" }}
    >
      {children}
    </Text>
  );
}

export interface StatusLineProps {
  /** Ends with its colon. Without a value, the line is all there is to say. */
  label: string;
  value?: string;
  /** Of the value; one in colour is bold, so that it tells without the colour, too. */
  color?: string;
  /** For serial numbers and names that are compared letter by letter. */
  isCode?: boolean;
  testID?: string;
}

export function StatusLine({ label, value, color, isCode, testID }: StatusLineProps) {
  return (
    <Text variant="bodyMedium" testID={testID}>
      {label}
      {value !== undefined && " "}
      {value !== undefined && (
        <Text selectable={isCode} style={[color !== undefined && { color, fontWeight: "bold" }, isCode && styles.code]}>
          {value}
        </Text>
      )}
    </Text>
  );
}

export function StatusHint({ color, children }: { color?: string; children: ReactNode }) {
  const { colors } = useAppTheme();
  return (
    <Text variant="bodySmall" style={{ color: color ?? colors.onSurfaceVariant }}>
      {children}
    </Text>
  );
}

export function StatusButtons({ children }: { children: ReactNode }) {
  return <View style={styles.buttons}>{children}</View>;
}

/** When something last happened, for people. */
export function useStatusTime(): (time: number | null | undefined) => string {
  const { t, locale } = use(LocaleContext);
  return (time) => (time ? formatDateTime(new Date(time), locale) : t("common.never"));
}

const styles = StyleSheet.create({
  column: { gap: 6 },
  code: { fontFamily: "monospace", overflowWrap: "anywhere" } as object,
  buttons: { flexDirection: "row", flexWrap: "wrap", alignItems: "center", justifyContent: "flex-end", gap: 8 },
});
