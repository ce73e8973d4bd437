/*
 * Lists the displays that can show the receipt as a group of radio buttons, led by a choice for
 * all of them. The list, its loading state and its error come from the app store; a press on a
 * target or on refresh only calls the service. Each button reads the chosen target from the store
 * by itself, so the selection is kept in one place.
 */
import { use } from "react";
import { Pressable, StyleSheet, View } from "react-native";
import { LocaleContext } from "../../i18n/providers";
import { ErrorText } from "../../widgets/error-text";
import { IconButton, Text, useAppTheme } from "../../widgets/kit";
import { useAppStore } from "../../widgets/use-app-store";
import { refreshCustomerDisplayTargets, setMainDisplayTarget } from "../service";

/** Which display shows this till's receipt. */
export function DisplayTargets() {
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  // An error and the hint about an empty list exclude each other: the hint appears only if no
  // target is known and fetching has not failed. Targets that are already stored stay listed
  // beside an error.
  const { targets, targetsLoading, targetsError } = useAppStore(({ customerDisplay }) => customerDisplay);
  // Without a sync server the refresh button is disabled, as it is while a fetch is running.
  const isConfigured = useAppStore(({ sync }) => sync.configured);
  const title = t("customerDisplay.targetsTitle");
  return (
    <View style={styles.group}>
      <View style={styles.heading}>
        <Text variant="titleSmall">{title}</Text>
        <IconButton
          icon="refresh"
          size={20}
          accessibilityLabel={t("common.refresh")}
          disabled={!isConfigured || targetsLoading}
          onPress={refreshCustomerDisplayTargets}
          style={styles.refresh}
        />
      </View>
      <View role="radiogroup" aria-label={title} style={styles.group}>
        <Target id="" title={t("customerDisplay.allDisplays")} subtitle={t("customerDisplay.allDisplaysHint")} />
        {targets.map(({ posterminalId, name, role, online }) => (
          <Target
            key={posterminalId}
            id={String(posterminalId)}
            title={name || `#${posterminalId}`}
            subtitle={`#${posterminalId} · ${t(online ? "customerDisplay.online" : "customerDisplay.offline")}`}
            badge={t(role === "customer_display" ? "customerDisplay.roleDisplay" : "customerDisplay.rolePos")}
            dotColor={online ? colors.primary : colors.outline}
          />
        ))}
      </View>
      {targets.length === 0 && !targetsError && (
        <Text variant="bodySmall" style={{ color: colors.onSurfaceVariant }}>
          {t("customerDisplay.noTargetsHint")}
        </Text>
      )}
      <ErrorText
        variant="bodySmall"
        text={targetsError ?? ""}
        explanation={targetsError ? t("customerDisplay.targetsFetchFailed") : ""}
      />
    </View>
  );
}

/**
 * One choice in the group. The entry for all displays has neither badge nor dot, since it stands
 * for no single device with a role or a connection.
 */
interface TargetProps {
  /** Empty for every display. */
  id: string;
  /**
   * For a device this is its name or, if that is empty, its number, such as #7.
   */
  title: string;
  /**
   * Repeats the number of a device even if it has a name, so that two with the same name can be
   * told apart.
   */
  subtitle: string;
  badge?: string;
  /**
   * The primary colour for a device that is online and the outline colour for one that is not.
   */
  dotColor?: string;
}

/**
 * Works as a radio button: a press stores this id as the target, and the selection moves when the
 * store changes. Pressing the chosen one again sets the same id once more.
 */
function Target({ id, title, subtitle, badge, dotColor }: TargetProps) {
  const { colors } = useAppTheme();
  // Compared strictly and as text, which is why the list turns the numeric terminal ids into
  // strings before it passes them on.
  const isSelected = useAppStore(({ customerDisplay }) => customerDisplay.targetTerminalId === id);
  // Text colours go in pairs with the backgrounds below: the chosen entry sits on the primary
  // container, the others on a plain surface.
  const color = isSelected ? colors.onPrimaryContainer : colors.onSurface;
  return (
    <Pressable
      role="radio"
      aria-checked={isSelected}
      onPress={() => setMainDisplayTarget(id)}
      testID={`display-target-${id || "all"}`}
      style={[
        styles.target,
        isSelected
          ? { backgroundColor: colors.primaryContainer, borderColor: colors.primary }
          : { backgroundColor: colors.surfaceContainer, borderColor: colors.outlineVariant },
      ]}
    >
      {dotColor && <View style={[styles.dot, { backgroundColor: dotColor }]} />}
      <View style={styles.texts}>
        <Text numberOfLines={1} variant="titleSmall" style={{ color }}>
          {title}
        </Text>
        <Text numberOfLines={1} variant="bodySmall" style={{ color }}>
          {subtitle}
        </Text>
      </View>
      {badge && (
        <Text variant="labelMedium" style={{ color }}>
          {badge}
        </Text>
      )}
    </Pressable>
  );
}

/**
 * A text column may shrink to nothing (minWidth 0), so long names are cut off instead of pushing
 * the badge out of the row.
 */
const styles = StyleSheet.create({
  group: { gap: 8 },
  heading: { flexDirection: "row", alignItems: "center", justifyContent: "space-between" },
  refresh: { margin: -6 },
  target: {
    flexDirection: "row",
    alignItems: "center",
    gap: 10,
    paddingHorizontal: 12,
    paddingVertical: 8,
    borderRadius: 12,
    borderWidth: 1,
  },
  dot: { width: 10, height: 10, borderRadius: 5 },
  texts: { flex: 1, minWidth: 0 },
});
