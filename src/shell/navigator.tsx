/*
 * Names the app's screens for the stack navigator, where Pos comes first and is therefore the one
 * that is always open.
 */
import { FogStackTestScreen } from "./fog-stack-test-screen";
import { StackNavigator } from "./navigation";
import { PosScreen } from "./pos-screen";
import { SettingsScreen } from "./settings/settings-screen";

const SCREENS = { Pos: PosScreen, Settings: SettingsScreen, FogStackTest: FogStackTestScreen };

export function RootNavigator() {
  return <StackNavigator screens={SCREENS} />;
}
