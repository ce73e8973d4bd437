import { StyleSheet, View } from "react-native";
import { Text, useAppTheme } from "./kit";

export interface ErrorTextProps {
  /** Nothing is drawn for an empty one. */
  text: string;
  /** For people, where the text is that of a device or server. */
  explanation?: string;
  testID?: string;
  variant?: "bodyMedium" | "bodySmall";
}

/** Selectable, since users send such messages to whoever helps them. */
export function ErrorText({ text, explanation = "", testID, variant = "bodyMedium" }: ErrorTextProps) {
  const { colors } = useAppTheme();
  if (!text) return null;
  const style = [styles.breakable, { color: colors.error }];
  return (
    <View role="alert" testID={testID}>
      {explanation !== "" && (
        <Text variant={variant} selectable style={style}>
          {explanation}
        </Text>
      )}
      <Text variant={explanation ? "bodySmall" : variant} selectable style={style}>
        {text}
      </Text>
    </View>
  );
}

const styles = StyleSheet.create({ breakable: { overflowWrap: "anywhere" } as object });
