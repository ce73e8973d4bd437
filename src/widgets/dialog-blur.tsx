import { StyleSheet, View, type ViewStyle } from "react-native";

const FOG = {
  dark: { tint: "rgba(6, 14, 18, 0.6)", opaque: "rgba(12, 24, 28, 0.78)" },
  light: { tint: "rgba(8, 18, 22, 0.48)", opaque: "rgba(18, 34, 38, 0.64)" },
};

/** Fills its parent with a blurred, tinted picture of whatever the page shows behind it. */
export function DialogBlurBackdrop({ dark, testID }: { dark: boolean; testID?: string }) {
  const fog = dark ? FOG.dark : FOG.light;
  const isOpaque = window.matchMedia("(prefers-reduced-transparency: reduce)").matches;
  const style = isOpaque
    ? { backgroundColor: fog.opaque }
    : { backgroundColor: fog.tint, backdropFilter: "blur(14px)" };
  return <View style={[StyleSheet.absoluteFill, style as ViewStyle]} pointerEvents="none" testID={testID} />;
}
