/*
 * Shows a page that proves the database can be read, by printing the layout version stored in its
 * settings.
 */
import { createRoot } from "react-dom/client";
import { View } from "react-native";
import { BASE_LIGHT_THEME, Icon, KitProvider, Text } from "./shell/widgets/kit";
import { initDatabase } from "./storage/database";
import { DB_VERSION_SETTING_KEY } from "./storage/settings-keys";

/**
 * Without a row for the key this answers the text "undefined" instead of throwing, because String
 * turns the missing value into a word.
 */
function readLayoutVersion(): string {
  const { rows } = initDatabase().execute("SELECT value FROM settings WHERE key = ?", [DB_VERSION_SETTING_KEY]);
  return String(rows.item(0)?.value);
}

/** Called once the platform is installed. Throws when the database can't be read. */
export function mountApp(container: HTMLElement): void {
  // Read before the root is created: if the database throws, the container is still untouched and
  // the caller can show the error there.
  const version = readLayoutVersion();
  createRoot(container).render(
    <KitProvider theme={BASE_LIGHT_THEME as Parameters<typeof KitProvider>[0]["theme"]}>
      <View style={{ flex: 1, alignItems: "center", justifyContent: "center", gap: 12 }}>
        <Icon name="check-circle" size={48} color={BASE_LIGHT_THEME.colors.primary} />
        <Text variant="headlineMedium">Kolvani</Text>
        <Text testID="layout-version">Datenbank bereit, Layout-Version {version}</Text>
      </View>
    </KitProvider>,
  );
}
