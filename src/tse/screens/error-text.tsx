import { Text, useAppTheme } from "../../shell/widgets/kit";

export interface ErrorTextProps {
  /** Nothing is drawn for an empty one. */
  text: string;
  testID?: string;
  variant?: "bodyMedium" | "bodySmall";
}

/** Selectable, since users send such messages to whoever helps them. */
export function ErrorText({ text, testID, variant = "bodyMedium" }: ErrorTextProps) {
  const { colors } = useAppTheme();
  if (!text) return null;
  return (
    <Text role="alert" variant={variant} selectable style={{ color: colors.error }} testID={testID}>
      {text}
    </Text>
  );
}
