/*
 * Shows a checkbox chip for each settings group on offer and reports the whole new choice when one
 * is pressed. It keeps no state: what is ticked comes from `groups`, and a press hands a fresh
 * array to `onChange`, so a tick changes only once the parent passes that array back. The export
 * dialog leaves out `availableGroups` and so offers all; the import dialog passes the list its
 * draft holds.
 */
import { use } from "react";
import { Pressable, StyleSheet, View } from "react-native";
import { LocaleContext } from "../../i18n/providers";
import { Icon, Text, useAppTheme } from "../../widgets/kit";
import { labelOfSettingsQrGroup } from "../transfer/qr-export-draft";
import { SETTINGS_QR_GROUP_IDS, type SettingsQrGroup } from "../transfer/qr-groups";

export interface SettingsQrGroupChecksProps {
  groups: readonly SettingsQrGroup[];
  /** Those that can be chosen; left out: all. */
  availableGroups?: readonly SettingsQrGroup[];
  onChange: (groups: SettingsQrGroup[]) => void;
  title?: string;
}

export function SettingsQrGroupChecks(props: SettingsQrGroupChecksProps) {
  const { groups, availableGroups = SETTINGS_QR_GROUP_IDS, onChange, title } = props;
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  // Keeps a group if exactly one of "was chosen" and "is the pressed one" holds. With a, b, c on
  // offer and a, c chosen, pressing b gives a, b, c, and pressing a gives c. Filtering the offered
  // list instead of the chosen one keeps its order and drops chosen groups that aren't on offer.
  const toggle = (toggled: SettingsQrGroup) =>
    onChange(availableGroups.filter((group) => groups.includes(group) !== (group === toggled)));
  const name = title ?? t("importExport.qrGroupsTitle");
  return (
    <View role="group" aria-label={name} style={styles.column}>
      <Text variant="labelLarge">{name}</Text>
      <View style={styles.chips}>
        {availableGroups.map((group) => {
          const isChosen = groups.includes(group);
          const color = isChosen ? colors.onSecondaryContainer : colors.onSurfaceVariant;
          return (
            <Pressable
              key={group}
              role="checkbox"
              aria-checked={isChosen}
              onPress={() => toggle(group)}
              style={[
                styles.chip,
                {
                  borderColor: isChosen ? colors.secondaryContainer : colors.outline,
                  backgroundColor: isChosen ? colors.secondaryContainer : "transparent",
                },
              ]}
              testID={`settings-qr-group-${group}`}
            >
              <Icon name={isChosen ? "checkbox-marked" : "checkbox-blank-outline"} size={20} color={color} />
              <Text variant="labelLarge" style={{ color }}>
                {labelOfSettingsQrGroup(group)}
              </Text>
            </Pressable>
          );
        })}
      </View>
    </View>
  );
}

const styles = StyleSheet.create({
  column: { gap: 8 },
  chips: { flexDirection: "row", flexWrap: "wrap", gap: 8 },
  chip: {
    minHeight: 40,
    flexDirection: "row",
    alignItems: "center",
    gap: 8,
    paddingHorizontal: 12,
    borderWidth: 1,
    borderRadius: 8,
  },
});
