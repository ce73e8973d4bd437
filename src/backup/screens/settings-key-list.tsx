import { View } from "react-native";
import { Text, useAppTheme } from "../../widgets/kit";

export interface SettingsKeyListProps {
  title: string;
  keys: readonly string[];
}

/** What a settings code holds, by the names that whoever helps the shop knows. */
export function SettingsKeyList({ title, keys }: SettingsKeyListProps) {
  const { colors } = useAppTheme();
  if (keys.length === 0) return null;
  return (
    <View>
      <Text variant="bodyMedium">{title}</Text>
      <Text variant="bodySmall" style={{ color: colors.onSurfaceVariant }}>
        {keys.join(", ")}
      </Text>
    </View>
  );
}
