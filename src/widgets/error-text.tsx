import { useEffect, useRef } from "react";
import { StyleSheet, View } from "react-native";
import { Text, useAppTheme } from "./kit";

export interface ErrorTextProps {
  /** Nothing is drawn for an empty one. */
  text: string;
  /** For people, where the text is that of a device or server. */
  explanation?: string;
  /** It answers what the user has just done, so it comes into sight. */
  isOutcome?: boolean;
  testID?: string;
  variant?: "bodyMedium" | "bodySmall";
}

/** Selectable, since users send such messages to whoever helps them. */
export function ErrorText({
  text,
  explanation = "",
  isOutcome = false,
  testID,
  variant = "bodyMedium",
}: ErrorTextProps) {
  const { colors } = useAppTheme();
  const box = useRef<View>(null);
  useEffect(() => {
    if (isOutcome && text) (box.current as unknown as HTMLElement).scrollIntoView({ block: "nearest" });
  }, [isOutcome, text]);
  if (!text) return null;
  const style = [styles.breakable, { color: colors.error }];
  return (
    <View ref={box} role="alert" testID={testID} style={isOutcome && styles.outcome}>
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

const styles = StyleSheet.create({
  breakable: { overflowWrap: "anywhere" } as object,
  outcome: { scrollMarginBlock: 16 } as object,
});
