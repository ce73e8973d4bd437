import { type ComponentProps, type RefObject, useLayoutEffect, useRef } from "react";
import { Pressable, StyleSheet, type TextStyle, View, type ViewStyle } from "react-native";
import {
  ActivityIndicator as KitActivityIndicator,
  Button as KitButton,
  IconButton as KitIconButton,
  Text,
} from "react-native-paper";
import { Icon, type IconName } from "../theme/icons";
import { useAppTheme } from "../theme/kit-theme";

export interface ButtonProps extends Omit<ComponentProps<typeof KitButton>, "icon" | "theme"> {
  icon?: IconName;
  /** "extra-small" is 32 high, for the footers of dialogs. */
  size?: "small" | "extra-small";
  /** For one of several buttons that are a choice. */
  isChosen?: boolean;
}

export function Button(props: ButtonProps) {
  const { size = "small", icon, loading, mode = "text", textColor, labelStyle, isChosen, style, ...rest } = props;
  const { colors } = useAppTheme();
  const touchable = useRef<View>(null);
  // The kit's own hands no such attribute on to its inner button.
  useLayoutEffect(() => {
    const element = touchable.current as unknown as HTMLElement | null;
    if (isChosen !== undefined) element?.setAttribute("aria-pressed", String(isChosen));
  }, [isChosen]);
  // The light theme's primary colour is too pale for letters on a bare surface.
  const readableColor = mode === "text" || mode === "outlined" ? colors.onPrimaryContainer : undefined;
  return (
    <KitButton
      {...rest}
      touchableRef={touchable as RefObject<View>}
      mode={mode}
      textColor={textColor ?? readableColor}
      icon={loading ? BusyIcon : icon}
      labelStyle={[
        styles.label,
        size === "extra-small" && [styles.extraSmallLabel, (icon || loading) && styles.besideIcon],
        labelStyle,
      ]}
      style={[styles.button, style]}
    />
  );
}

/** The kit's own spinner in a button is a nameless progress bar to screen readers. */
const BusyIcon = ({ size, color }: { size: number; color: string }) => (
  <View aria-hidden>
    <KitActivityIndicator size={size} color={color} />
  </View>
);

export interface ActivityIndicatorProps extends ComponentProps<typeof KitActivityIndicator> {
  accessibilityLabel: string;
}

export function ActivityIndicator(props: ActivityIndicatorProps) {
  return <KitActivityIndicator {...props} />;
}

export interface IconButtonProps
  extends Omit<ComponentProps<typeof KitIconButton>, "icon" | "theme" | "accessibilityLabel" | "ref"> {
  icon: IconName;
  accessibilityLabel: string;
}

/** The kit's own cuts off the ring around the button that has the focus. */
export function IconButton({ style, contentStyle, ...props }: IconButtonProps) {
  return <KitIconButton {...props} style={[styles.uncut, style]} contentStyle={[styles.round, contentStyle]} />;
}

export interface SegmentedButtonsProps<Value extends string> {
  value: Value;
  onValueChange: (value: Value) => void;
  buttons: readonly { value: Value; label: string; icon?: IconName; disabled?: boolean; testID?: string }[];
  accessibilityLabel: string;
  disabled?: boolean;
  style?: ViewStyle;
}

/** The kit's own marks its buttons with states that screen readers ignore, and squeezes them on narrow windows. */
export function SegmentedButtons<Value extends string>(props: SegmentedButtonsProps<Value>) {
  const { colors } = useAppTheme();
  return (
    <View
      role="group"
      aria-label={props.accessibilityLabel}
      style={[styles.segments, { borderColor: colors.outline }, props.style]}
    >
      {props.buttons.map((button, index) => {
        const isSelected = button.value === props.value;
        const isDisabled = props.disabled || button.disabled;
        const color = isSelected ? colors.onSecondaryContainer : colors.onSurface;
        return (
          <Pressable
            key={button.value}
            role="button"
            {...{ "aria-pressed": isSelected }}
            disabled={isDisabled}
            testID={button.testID}
            onPress={() => props.onValueChange(button.value)}
            style={[
              styles.segment,
              index > 0 && { borderLeftWidth: 1, borderLeftColor: colors.outline },
              isSelected && { backgroundColor: colors.secondaryContainer },
              isDisabled && styles.disabled,
            ]}
          >
            {button.icon && <Icon name={button.icon} size={18} color={color} />}
            <Text variant="labelLarge" numberOfLines={1} style={[styles.segmentLabel, { color }]}>
              {button.label}
            </Text>
          </Pressable>
        );
      })}
    </View>
  );
}

export interface CheckboxProps {
  checked: boolean;
  onPress: () => void;
  accessibilityLabel: string;
  disabled?: boolean;
  testID?: string;
}

export function Checkbox({ checked, onPress, accessibilityLabel, disabled, testID }: CheckboxProps) {
  const { colors } = useAppTheme();
  return (
    <Pressable
      role="checkbox"
      aria-checked={checked}
      aria-label={accessibilityLabel}
      disabled={disabled}
      onPress={onPress}
      testID={testID}
      style={[styles.checkbox, disabled && styles.disabled]}
    >
      <Icon
        name={checked ? "checkbox-marked" : "checkbox-blank-outline"}
        size={24}
        color={checked ? colors.primary : colors.onSurfaceVariant}
      />
    </Pressable>
  );
}

const styles = StyleSheet.create({
  button: { maxWidth: "100%" },
  // On narrow windows a long label takes a second line; the kit's own would run over the border.
  label: { flexShrink: 1, whiteSpace: "normal" } as TextStyle,
  extraSmallLabel: { marginVertical: 6, marginHorizontal: 12 },
  // The kit pulls the label over the icon, counting on its own wide margin.
  besideIcon: { marginLeft: 22, marginRight: 16 },
  uncut: { overflow: "visible" },
  round: { borderRadius: 100 },
  segments: { flexDirection: "row", borderWidth: 1, borderRadius: 20, overflow: "hidden" },
  segment: {
    flexGrow: 1,
    flexShrink: 1,
    flexBasis: "auto",
    minHeight: 40,
    flexDirection: "row",
    alignItems: "center",
    justifyContent: "center",
    gap: 8,
    paddingHorizontal: 8,
  },
  segmentLabel: { flexShrink: 1 },
  disabled: { opacity: 0.38 },
  checkbox: { width: 40, height: 40, alignItems: "center", justifyContent: "center" },
});
