/*
 * Draws a labelled group of buttons and marks the one whose value equals the given value. It keeps
 * no state: a press hands that button's value to onChange, and the mark moves once the caller
 * renders again with the new value. Buttons that don't fit beside each other wrap onto further
 * rows.
 */
import { StyleSheet, View } from "react-native";
import { Button, type IconName, Text, useAppTheme } from "./kit";

export interface ChoiceButtonsProps<Value extends string> {
  label: string;
  value: Value;
  onChange: (value: Value) => void;
  /**
   * The values serve as React keys too, so no two choices may share one.
   */
  choices: readonly { value: Value; label: string; icon?: IconName; testID?: string }[];
  testID?: string;
}

/** One of several, for labels too long to stand in one row on every window. */
export function ChoiceButtons<Value extends string>(props: ChoiceButtonsProps<Value>) {
  const { label, value, onChange, choices, testID } = props;
  const { colors } = useAppTheme();
  return (
    <View style={styles.choice} role="group" aria-label={label} testID={testID}>
      <Text variant="labelLarge" style={{ color: colors.onSurfaceVariant }}>
        {label}
      </Text>
      <View style={styles.buttons}>
        {choices.map((choice) => {
          // A value that matches no choice leaves every button unmarked. The chosen button swaps
          // its own icon for the tick.
          const isChosen = choice.value === value;
          return (
            <Button
              key={choice.value}
              compact
              mode={isChosen ? "contained-tonal" : "outlined"}
              icon={isChosen ? "check-circle" : choice.icon}
              isChosen={isChosen}
              onPress={() => onChange(choice.value)}
              testID={choice.testID}
            >
              {choice.label}
            </Button>
          );
        })}
      </View>
    </View>
  );
}

const styles = StyleSheet.create({
  choice: { gap: 6 },
  buttons: { flexDirection: "row", flexWrap: "wrap", gap: 8 },
});
