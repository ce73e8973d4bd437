export interface ThemeController {
  refreshTheme: () => void;
}

let controller: ThemeController | undefined;

export function registerThemeController(next: ThemeController): () => void {
  controller = next;
  return () => {
    if (controller === next) controller = undefined;
  };
}

/** Makes the theme provider read the stored mode and palette again. */
export function refreshTheme(): void {
  controller?.refreshTheme();
}
