/*
 * Shows a search button, the devices found so far with a button to pick each, and an optional
 * notice. The search runs in the caller: a press calls onSearch, isSearching holds the button back
 * meanwhile, and the results return as devices.
 */
import { use } from "react";
import { StyleSheet, View } from "react-native";
import { LocaleContext } from "../../i18n/providers";
import { Button, type IconName, Text, useAppTheme } from "../../widgets/kit";

export interface DeviceSearchProps {
  icon: IconName;
  label: string;
  /**
   * While true, the search button shows that it is loading and takes no press, so a second search
   * can't start from here. The rows below can still be pressed.
   */
  isSearching: boolean;
  onSearch: () => void;
  testID?: string;
  /**
   * The selection belongs to the caller as well: a press on a row only calls its onSelect, and the
   * mark stays where it is until isSelected changes in new props.
   */
  devices: { key: string; name: string; details: (string | undefined)[]; isSelected: boolean; onSelect: () => void }[];
  /** Shown below the devices. */
  notice?: string | false;
}

/** A button that searches, and what was found, to pick from. */
export function DeviceSearch(props: DeviceSearchProps) {
  const { icon, label, isSearching, onSearch, testID, devices, notice } = props;
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  return (
    <>
      <Button
        mode="outlined"
        icon={icon}
        loading={isSearching}
        disabled={isSearching}
        onPress={onSearch}
        testID={testID}
      >
        {label}
      </Button>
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
