/*
 * Draws a row for each device, with its name, its details and a button that picks it, and an
 * optional notice below. It keeps no state: the caller says which device is selected, and a press
 * only calls that device's onSelect, so the mark moves once new props arrive.
 */
import { use } from "react";
import { StyleSheet, View } from "react-native";
import { LocaleContext } from "../../i18n/providers";
import { Button, Text, useAppTheme } from "../../shell/widgets/kit";

export interface DeviceChoiceProps {
  /**
   * The key has to be unique in the list, as React tells the rows apart by it. Empty or undefined
   * details are dropped before joining: "A", undefined and "B" show as "A · B".
   */
  devices: { key: string; name: string; details: (string | undefined)[]; isSelected: boolean; onSelect: () => void }[];
  /** Shown below the devices. */
  notice?: string | false;
}

/** What a search has found, to pick from. */
export function DeviceChoice({ devices, notice }: DeviceChoiceProps) {
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  return (
    <>
      {devices.map(({ key, name, details, isSelected, onSelect }) => (
        <View key={key} style={styles.device}>
          <View style={styles.texts}>
            <Text variant="bodyLarge">{name}</Text>
            <Text variant="bodySmall" style={{ color: colors.onSurfaceVariant }}>
              {details.filter(Boolean).join(" · ")}
            </Text>
          </View>
          <Button
            compact
            mode={isSelected ? "contained" : "outlined"}
            isChosen={isSelected}
            accessibilityLabel={`${t(isSelected ? "sumup.selected" : "sumup.select")}: ${name}`}
            onPress={onSelect}
          >
            {t(isSelected ? "sumup.selected" : "sumup.select")}
          </Button>
        </View>
      ))}
      {notice && (
        <Text variant="bodyMedium" role="status" style={{ color: colors.onSurfaceVariant }}>
          {notice}
        </Text>
      )}
    </>
  );
}

const styles = StyleSheet.create({
  device: { flexDirection: "row", alignItems: "center", gap: 12 },
  texts: { flex: 1, minWidth: 0 },
});
