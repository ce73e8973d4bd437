/*
 * Lists the settings sections as a menu with one pressable row each. The caller owns which section
 * is active: a press only reports the row's id through onSelect, and the highlight moves once
 * activeSection comes back changed. The rows and their order come from SETTINGS_SECTIONS.
 */
import { use } from "react";
import { Pressable, type PressableStateCallbackType, ScrollView, StyleSheet, View } from "react-native";
import { LocaleContext } from "../../i18n/providers";
import { Icon, Text, useAppTheme } from "../../widgets/kit";
import { SETTINGS_SECTIONS, type SettingsSectionId } from "../../widgets/settings-sections";

export interface SettingsDrawerProps {
  /**
   * A plain string, so it may hold an id that no row has; then no row is highlighted.
   */
  activeSection: string;
  onSelect: (section: SettingsSectionId) => void;
  showHeading?: boolean;
  highlightActive?: boolean;
}

/**
 * React Native for Web adds hovered to the state; where it is absent, only pressed counts.
 */
type PressState = PressableStateCallbackType & { hovered?: boolean };

/** On a low window the section that a status dialog leads to may lie below the fold. */
const showInList = (item: View | null) =>
  (item as unknown as HTMLElement | null)?.scrollIntoView({ block: "nearest", behavior: "instant" });

export function SettingsDrawer(props: SettingsDrawerProps) {
  const { activeSection, onSelect, showHeading = true, highlightActive = true } = props;
  const { colors } = useAppTheme();
  const { t } = use(LocaleContext);
  return (
    <View
      role="navigation"
      aria-label={t("settings.title")}
      style={[styles.drawer, { backgroundColor: colors.surfaceContainerLow }]}
    >
      {showHeading && (
        <Text variant="titleSmall" style={[styles.heading, { color: colors.onSurfaceVariant }]}>
          {t("settings.title")}
        </Text>
      )}
      <ScrollView keyboardShouldPersistTaps="handled" contentContainerStyle={styles.list}>
        {SETTINGS_SECTIONS.map(({ id, labelKey, icon }) => {
          // With highlightActive off no row is active: none takes the colours, carries
          // aria-current or gets the ref that scrolls it into view.
          const isActive = highlightActive && id === activeSection;
          const color = isActive ? colors.onSecondaryContainer : colors.onSurfaceVariant;
          // showInList stays the same function between renders, so React calls it when a row
          // becomes active and not at each render, which would undo the user's scrolling. For a
          // row that stops being active it is called with null.
          return (
            <Pressable
              key={id}
              ref={isActive ? showInList : undefined}
              role="button"
              {...{ "aria-current": isActive ? "page" : undefined }}
              testID={`settings-section-${id}`}
              onPress={() => onSelect(id)}
              style={({ pressed, hovered }: PressState) => [
                styles.item,
                isActive && { backgroundColor: colors.secondaryContainer },
                (pressed || hovered) && styles.touched,
              ]}
            >
              <Icon name={icon} size={24} color={color} />
              <Text variant="labelLarge" numberOfLines={1} style={{ color, flexShrink: 1 }}>
                {t(labelKey)}
              </Text>
            </Pressable>
          );
        })}
      </ScrollView>
    </View>
  );
}

const styles = StyleSheet.create({
  drawer: { flex: 1 },
  heading: { paddingTop: 16, paddingHorizontal: 28 },
  list: { padding: 12 },
  item: {
    flexDirection: "row",
    alignItems: "center",
    gap: 12,
    minHeight: 56,
    paddingHorizontal: 16,
    borderRadius: 28,
  },
  touched: { backgroundColor: "rgba(128, 128, 128, 0.18)" },
});
