/*
 * Shows print speed and print density as two rows of segmented buttons. It keeps no state: the
 * current values come in as props, and a choice goes back through onChange for the owner to store
 * and pass in again. TuningChoice draws either row, finding its texts by the setting's name.
 */
import { use } from "react";
import { StyleSheet, View } from "react-native";
import { LocaleContext } from "../../i18n/providers";
import {
  EPSON_PRINT_DENSITIES,
  EPSON_PRINT_SPEEDS,
  type EpsonPrintDensity,
  type EpsonPrintSpeed,
} from "../../storage/settings/printer";
import { SegmentedButtons, Text, useAppTheme } from "../../widgets/kit";

export interface TuningChoicesProps {
  printSpeed: EpsonPrintSpeed;
  printDensity: EpsonPrintDensity;
  /**
   * Each call carries only the setting that was changed, so the receiver has to merge it into what
   * it holds.
   */
  onChange: (change: { printSpeed?: EpsonPrintSpeed; printDensity?: EpsonPrintDensity }) => void;
  hasHints?: boolean;
}

export function TuningChoices({ printSpeed, printDensity, onChange, hasHints }: TuningChoicesProps) {
  const props = { hasHint: hasHints };
  return (
    <>
      <TuningChoice
        {...props}
        name="printSpeed"
        value={printSpeed}
        values={EPSON_PRINT_SPEEDS}
        onChange={(value) => onChange({ printSpeed: value })}
      />
      <TuningChoice
        {...props}
        name="printDensity"
        value={printDensity}
        values={EPSON_PRINT_DENSITIES}
        onChange={(value) => onChange({ printDensity: value })}
      />
    </>
  );
}

interface TuningChoiceProps<Value extends string> {
  name: "printSpeed" | "printDensity";
  value: Value;
  values: readonly Value[];
  onChange: (value: Value) => void;
  hasHint?: boolean;
}

/**
 * Value ties the current value, the choices and the callback to one setting's type. Texts are
 * looked up by built keys: for printSpeed the label is "printer.printSpeed", the hint
 * "printer.printSpeedHint", and a choice adds "_" and its value. A new value therefore needs a
 * text of its own.
 */
function TuningChoice<Value extends string>({ name, value, values, onChange, hasHint }: TuningChoiceProps<Value>) {
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  const label = t(`printer.${name}`);
  return (
    <View style={styles.choice}>
      <Text variant="labelLarge" style={{ color: colors.onSurfaceVariant }}>
        {label}
      </Text>
      <SegmentedButtons
        accessibilityLabel={label}
        value={value}
        onValueChange={onChange}
        buttons={values.map((each) => ({ value: each, label: t(`printer.${name}_${each}`) }))}
      />
      {hasHint && (
        <Text variant="bodySmall" style={{ color: colors.onSurfaceVariant }}>
          {t(`printer.${name}Hint`)}
        </Text>
      )}
    </View>
  );
}

const styles = StyleSheet.create({ choice: { gap: 6 } });
