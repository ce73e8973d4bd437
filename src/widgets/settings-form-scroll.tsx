/*
 * Centres a settings section in a scrolling column and, when a form is refused, brings a wrong
 * entry into view. It listens while mounted and looks for invalid fields inside its own column
 * only.
 */
import { type ReactNode, useEffect, useRef } from "react";
import { ScrollView, type StyleProp, StyleSheet, View, type ViewStyle } from "react-native";
import { onFormRefused } from "./form-state";

export interface SettingsFormScrollProps {
  children?: ReactNode;
  contentStyle?: StyleProp<ViewStyle>;
  maxWidth?: number;
}

/** The scrolling, centred column that every settings section is. */
export function SettingsFormScroll({ children, contentStyle, maxWidth = 560 }: SettingsFormScrollProps) {
  const column = useRef<View>(null);
  useEffect(() => onFormRefused(() => showWrongEntry(column.current as unknown as HTMLElement)), []);
  return (
    <ScrollView
      style={styles.fill}
      contentContainerStyle={[styles.content, contentStyle]}
      keyboardShouldPersistTaps="handled"
    >
      <View ref={column} style={[styles.column, { maxWidth }]}>
        {children}
      </View>
    </ScrollView>
  );
}

/** The button that found it may stand a window away. */
function showWrongEntry(form: HTMLElement): void {
  // Waits for the next frame, so that fields marked by this refusal can be found.
  requestAnimationFrame(() => {
    const entries = [...form.querySelectorAll('[aria-invalid="true"]')];
    // Probes the entry's centre: a box at 100, 40 that measures 200 by 50 is tested at 200, 65.
    // Outside the window or covered there, it counts as unseen.
    const isInSight = (entry: Element) => {
      const { left, top, width, height } = entry.getBoundingClientRect();
      return document.elementFromPoint(left + width / 2, top + height / 2) === entry;
    };
    // One visible entry is enough to stay put; with none marked, nothing happens.
    if (!entries.some(isInSight)) entries[0]?.scrollIntoView({ block: "center" });
  });
}

const styles = StyleSheet.create({
  fill: { flex: 1 },
  content: { flexGrow: 1, paddingVertical: 16, paddingHorizontal: 32, alignItems: "center" },
  column: { width: "100%", gap: 12 },
});
