/*
 * Renders one scene of the till's interface, chosen with theme and language by the page's query,
 * on a platform that keeps its data in memory.
 */
import { createRoot } from "react-dom/client";
import { LocaleProvider, ThemeProvider } from "../../src/i18n/providers";
import { saveBaseInfoSettings } from "../../src/storage/settings/base-info";
import { setCustomTheme } from "../../src/storage/settings/custom";
import { saveUiSettings } from "../../src/storage/settings/ui";
import "../../src/page.css";
import { installGalleryPlatform } from "./platform";
import { ReceiptScene } from "./receipt";
import { SalesScene } from "./sales";
import { Scenes } from "./scenes";
import { TilesScene } from "./tiles";

/** `?scene=pos&theme=dark&language=en` */
const query = new URLSearchParams(location.search);

// Has to come first, because the settings below are saved through the installed platform. They in
// turn come before the rendering, so that the first picture already has its theme and language.
await installGalleryPlatform();
setCustomTheme({ primary: "#7A2E8E", primaryContainer: "#F3D9FA", onPrimaryContainer: "#2F0A38", surface: "RED" });
saveUiSettings({ themeMode: query.get("theme") ?? "light" });
saveBaseInfoSettings({ language: query.get("language") ?? "de" });

function renderScene(scene: string) {
  if (scene === "tiles") return <TilesScene />;
  if (scene === "sales") return <SalesScene />;
  // Any other name, also the empty one of a missing parameter, goes to Scenes.
  return scene === "receipt" ? <ReceiptScene params={query} /> : <Scenes scene={scene} />;
}

createRoot(document.getElementById("root")!).render(
  <LocaleProvider>
    <ThemeProvider>{renderScene(query.get("scene") ?? "")}</ThemeProvider>
  </LocaleProvider>,
);
