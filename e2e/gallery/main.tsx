import { createRoot } from "react-dom/client";
import { View } from "react-native";
import {
  type AppTheme,
  BASE_LIGHT_THEME,
  Button,
  Checkbox,
  IconButton,
  KitProvider,
  SegmentedButtons,
  Surface,
  Text,
} from "../../src/shell/widgets/kit";

createRoot(document.getElementById("root")!).render(
  <KitProvider theme={BASE_LIGHT_THEME as AppTheme}>
    <View style={{ padding: 20, gap: 10, alignItems: "flex-start" }}>
      <Text variant="headlineSmall">Überschrift</Text>
      <Button icon="content-save" mode="contained">
        Speichern
      </Button>
      <Button size="extra-small" mode="outlined">
        Schließen
      </Button>
      <IconButton icon="cog" accessibilityLabel="Einstellungen" />
      <Checkbox checked onPress={() => {}} accessibilityLabel="x" />
      <SegmentedButtons
        value="a"
        onValueChange={() => {}}
        accessibilityLabel="x"
        buttons={[
          { value: "a", label: "Hell" },
          { value: "b", label: "Dunkel" },
        ]}
      />
      <Surface style={{ padding: 10 }}>
        <Text>Fläche</Text>
      </Surface>
    </View>
  </KitProvider>,
);
