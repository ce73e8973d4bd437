/*
 * Renders the title line of a dialog: an optional icon, the heading and an optional settings
 * button. The heading takes its id from a context that the surrounding dialog fills, which links
 * the two without passing the id through props. Icon and button share one colour and one box size.
 */
import { createContext, type ReactNode, use } from "react";
import { Pressable, type StyleProp, StyleSheet, useWindowDimensions, View, type ViewStyle } from "react-native";
import { LocaleContext } from "../i18n/providers";
import { Icon, type IconName, Text, useAppTheme } from "./kit";

/**
 * Size of the box round an icon, not of the icon itself, which is drawn at 0.6 of it: 48 gives
 * 28.8.
 */
export const APP_DIALOG_TITLE_ICON_SIZE = 48;
/** Below it, German titles would take three lines of the larger letters. */
const LARGE_LETTERS_MIN_WIDTH = 480;

/** The id that a dialog expects its title to have, so that screen readers announce the dialog by it. */
export const DialogTitleIdContext = createContext<string | undefined>(undefined);

export interface AppDialogTitleProps {
  icon?: IconName;
  iconColor?: string;
  children?: ReactNode;
  /** Replaces the margins of the line. */
  style?: StyleProp<ViewStyle>;
  /**
   * The settings button appears only when this is given.
   */
  onSettingsPress?: () => void;
  settingsTestID?: string;
}

export function AppDialogTitle({
  icon,
  iconColor,
  children,
  style,
  onSettingsPress,
  settingsTestID,
}: AppDialogTitleProps) {
  const { colors } = useAppTheme();
  const { t } = use(LocaleContext);
  // Undefined outside a provider; the heading then simply has no id.
  const titleId = use(DialogTitleIdContext);
  // The hook follows the window, so the heading changes its letters while the window is resized:
  // 479 gives the smaller ones, 480 the larger.
  const { width } = useWindowDimensions();
  const color = iconColor ?? colors.primary;
  return (
    <View style={[styles.line, style ?? styles.margins]}>
      {icon && (
        <View style={styles.icon}>
          <Icon name={icon} size={APP_DIALOG_TITLE_ICON_SIZE * 0.6} color={color} />
        </View>
      )}
      <Text
        variant={width < LARGE_LETTERS_MIN_WIDTH ? "titleLarge" : "headlineSmall"}
        role="heading"
        nativeID={titleId}
        style={[styles.title, { color: colors.onSurface }]}
      >
        {children}
      </Text>
      {onSettingsPress && (
        <Pressable
          role="button"
          aria-label={t("settings.title", "Settings")}
          testID={settingsTestID}
          onPress={onSettingsPress}
          style={styles.icon}
        >
          <Icon name="cog" size={APP_DIALOG_TITLE_ICON_SIZE * 0.6} color={color} />
        </Pressable>
      )}
    </View>
  );
}

/**
 * With a basis of 0 the title takes the width that icon and button leave, and long text wraps
 * there instead of pushing the button out.
 */
const styles = StyleSheet.create({
  line: { flexDirection: "row", alignItems: "center", gap: 12 },
  margins: { marginVertical: 16, marginHorizontal: 24 },
  icon: {
    width: APP_DIALOG_TITLE_ICON_SIZE,
    height: APP_DIALOG_TITLE_ICON_SIZE,
    alignItems: "center",
    justifyContent: "center",
  },
  title: { flexGrow: 1, flexShrink: 1, flexBasis: 0 },
});
