/*
 * Turns the shared list of routes into layered screens, of which the last has the focus. Each
 * screen gets its own listeners and navigation object, so focus and blur reach the screen they
 * concern. The same change of focus moves the keyboard: a screen notes its active element when it
 * is covered and gets it back when it is on top again.
 */
import { type ComponentType, useEffect, useLayoutEffect, useMemo, useRef, useState, useSyncExternalStore } from "react";
import { StyleSheet, View } from "react-native";
import { createListenerSet } from "../base/listeners";
import { navigationRef, type Route, type ScreenNavigation } from "../widgets/navigation";

export interface ScreenProps {
  navigation: ScreenNavigation;
  route: Route;
}

/** Draws the open screens on each other. Covered ones stay mounted; the first of the table is always open. */
export function StackNavigator({ screens }: { screens: Readonly<Record<string, ComponentType<ScreenProps>>> }) {
  // A state initializer runs within the first render, so the start route is set before the next
  // line reads the routes; an effect would come too late.
  useState(() => navigationRef.start(Object.keys(screens)[0]!));
  const routes = useSyncExternalStore(navigationRef.subscribe, navigationRef.getRoutes);

  return routes.map((route, index) => {
    // A route with an unknown name draws nothing but still counts as the top one, so the screen
    // below it is not focused.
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
      // Looks at the routes at the time of the call, so a screen's old closure still gets the
      // current answer.
      isFocused: () => navigationRef.getRoutes().at(-1)?.key === route.key,
      addListener: (event, listener) => listeners[event].add(listener),
    }),
    [listeners, route.key],
  );

  // Effects of children run before those of their parent, so a listener that a screen adds in its
  // mount effect already hears the first focus.
  useEffect(() => {
    if (!isFocused) return;
    listeners.focus.notify();
    return () => listeners.blur.notify();
  }, [isFocused, listeners]);

  const container = useKeyboardPlace(isFocused);
  return (
    <View
      ref={container}
      {...{ tabIndex: -1 }}
      style={[StyleSheet.absoluteFill, styles.screen, !isFocused && styles.covered]}
    >
      <Screen navigation={navigation} route={route} />
    </View>
  );
}

/** Without it, Tab would start anywhere on a new screen, and at the very top after coming back to an old one. */
function useKeyboardPlace(isFocused: boolean) {
  const container = useRef<View>(null);
  const lastFocused = useRef<HTMLElement>(null);
  // The layout clean-ups of a commit run before its new layout effects, so the covered screen
  // notes its element before the new one takes the focus. Focus that already lies inside the
  // screen is left alone.
  useLayoutEffect(() => {
    const screen = container.current as unknown as HTMLElement;
    if (!isFocused) return;
    if (!screen.contains(document.activeElement)) (lastFocused.current ?? screen).focus({ preventScroll: true });
    return () => {
      if (screen.contains(document.activeElement)) lastFocused.current = document.activeElement as HTMLElement;
    };
  }, [isFocused]);
  return container;
}

const logError = (error: unknown) => console.error("Navigation listener failed:", error);

const styles = StyleSheet.create({
  screen: { outlineStyle: "none" } as object,
  // Out of sight and out of the keyboard's reach, while scroll positions stay.
  covered: { visibility: "hidden" } as object,
});
