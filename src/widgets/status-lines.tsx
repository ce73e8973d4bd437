import { type ReactNode, use } from "react";
import { StyleSheet, type TextStyle, View } from "react-native";
import { formatDateTime } from "../i18n/format";
import { LocaleContext } from "../i18n/providers";
import { STATUS_WARNING_COLOR } from "../theme/palettes";
import { Text, useAppTheme } from "./kit";

/** Yellow letters are too pale for light themes: there, and everywhere, the yellow lies behind them. */
export function statusTextStyle(color: string): TextStyle {
  return color === STATUS_WARNING_COLOR ? styles.warning : { color };
}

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
        <Text
          selectable={isCode}
          style={[color !== undefined && [statusTextStyle(color), styles.bold], isCode && styles.code]}
        >
          {value}
        </Text>
      )}
    </Text>
  );
}

export function StatusHint({ color, children }: { color?: string; children: ReactNode }) {
  const { colors } = useAppTheme();
  return (
    <Text variant="bodySmall" style={statusTextStyle(color ?? colors.onSurfaceVariant)}>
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
  bold: { fontWeight: "bold" },
  warning: { color: "#1A3035", backgroundColor: STATUS_WARNING_COLOR, paddingHorizontal: 4, borderRadius: 4 },
  code: { fontFamily: "monospace", overflowWrap: "anywhere" } as object,
  buttons: { flexDirection: "row", flexWrap: "wrap", alignItems: "center", justifyContent: "flex-end", gap: 8 },
});
