import { type ComponentType, useEffect, useMemo, useState, useSyncExternalStore } from "react";
import { StyleSheet, View } from "react-native";
import { navigationRef, type Route } from "../i18n/navigation";
import { createListenerSet } from "../storage/listeners";

type FocusEvent = "focus" | "blur";

/** A screen's own handle: it also tells when another screen covers it and when it is back on top. */
export interface ScreenNavigation {
  navigate: typeof navigationRef.navigate;
  goBack: typeof navigationRef.goBack;
  isFocused: () => boolean;
  addListener: (event: FocusEvent, listener: () => void) => () => void;
}

export interface ScreenProps {
  navigation: ScreenNavigation;
  route: Route;
}

/** Draws the open screens on each other. Covered ones stay mounted; the first of the table is always open. */
export function StackNavigator({ screens }: { screens: Readonly<Record<string, ComponentType<ScreenProps>>> }) {
  useState(() => navigationRef.start(Object.keys(screens)[0]!));
  const routes = useSyncExternalStore(navigationRef.subscribe, navigationRef.getRoutes);

  return routes.map((route, index) => {
    const Screen = screens[route.name];
    return (
      Screen && <StackScreen key={route.key} Screen={Screen} route={route} isFocused={index === routes.length - 1} />
    );
  });
}

function StackScreen(props: { Screen: ComponentType<ScreenProps>; route: Route; isFocused: boolean }) {
  const { Screen, route, isFocused } = props;
  const listeners = useMemo(
    () => ({ focus: createListenerSet<void>(logError), blur: createListenerSet<void>(logError) }),
    [],
  );
  const navigation = useMemo<ScreenNavigation>(
    () => ({
      navigate: navigationRef.navigate,
      goBack: navigationRef.goBack,
      isFocused: () => navigationRef.getRoutes().at(-1)?.key === route.key,
      addListener: (event, listener) => listeners[event].add(listener),
    }),
    [listeners, route.key],
  );

  useEffect(() => {
    if (!isFocused) return;
    listeners.focus.notify();
    return () => listeners.blur.notify();
  }, [isFocused, listeners]);

  return (
    <View style={[StyleSheet.absoluteFill, !isFocused && styles.covered]}>
      <Screen navigation={navigation} route={route} />
    </View>
  );
}

const logError = (error: unknown) => console.error("Navigation listener failed:", error);

const styles = StyleSheet.create({
  // Out of sight and out of the keyboard's reach, while scroll positions stay.
  covered: { visibility: "hidden" } as object,
});
