import type { ComponentProps, ComponentType, ReactNode } from "react";
import { MD3DarkTheme, MD3LightTheme, type MD3Theme, overlay, PaperProvider, useTheme } from "react-native-paper";
import { Icon, type IconName } from "./icons";

/** Colour roles that the kit lacks; `tileBackground` is the till's own. */
interface AddedColors {
  surfaceContainerLowest: string;
  surfaceContainerLow: string;
  surfaceContainer: string;
  surfaceContainerHigh: string;
  surfaceContainerHighest: string;
  tileBackground: string;
}

export type ThemeColors = MD3Theme["colors"] & AddedColors;
export type AppTheme = Omit<MD3Theme, "colors"> & { colors: ThemeColors };

export const BASE_LIGHT_THEME = MD3LightTheme;
export const BASE_DARK_THEME = MD3DarkTheme;

/** Asks the kit's own parser, which knows fewer notations than the browser ("RED" is none of them). */
export function isKitColor(color: unknown): color is string {
  if (typeof color !== "string" || color === "") return false;
  try {
    overlay(1, color);
    return true;
  } catch {
    return false;
  }
}

const KIT_SETTINGS: ComponentProps<typeof PaperProvider>["settings"] = {
  rippleEffectEnabled: false,
  icon: ({ name, color, size, testID }) => <Icon name={name as IconName} color={color} size={size} testID={testID} />,
};

export function KitProvider({ theme, children }: { theme: AppTheme; children: ReactNode }) {
  return (
    <PaperProvider theme={theme} settings={KIT_SETTINGS}>
      {children}
    </PaperProvider>
  );
}

export function useAppTheme(): AppTheme {
  return useTheme<AppTheme>();
}

/** For class components, which can't use hooks. */
export function withTheme<Props extends { theme: AppTheme }>(Component: ComponentType<Props>) {
  return function Themed(props: Omit<Props, "theme">) {
    return <Component {...(props as Props)} theme={useAppTheme()} />;
  };
}
