import { createContext, type ReactNode, useEffect, useMemo, useState } from "react";
import { nativeModule } from "../platform/platform";
import { getLanguage } from "../storage/settings/base-info";
import { getUiSettings } from "../storage/settings/ui";
import { KitProvider, useAppTheme } from "../theme/kit-theme";
import { registerThemeController } from "../theme/theme-controller";
import { DEFAULT_THEME_MODE, getAppTheme } from "../theme/themes";
import { CUSTOM_LOCALE, DEFAULT_LOCALE, getLocale, type Locale, setLocale, subscribeLocale, t } from "./locale";

export interface LocaleContextValue {
  locale: Locale;
  setLocale: (code: string) => void;
  t: typeof t;
}

export interface ThemeContextValue {
  themeMode: string;
  setThemeMode: (mode: string) => void;
}

export const LocaleContext = createContext<LocaleContextValue>({ locale: DEFAULT_LOCALE, setLocale: () => {}, t });
export const ThemeContext = createContext<ThemeContextValue>({ themeMode: DEFAULT_THEME_MODE, setThemeMode: () => {} });

export function LocaleProvider({ children }: { children: ReactNode }) {
  // A record and not the bare code: choosing the same locale again must redraw the texts of a changed catalog.
  // The stored language applies before the first screen is drawn, which would be German otherwise.
  const [state, setState] = useState(() => ({ locale: setLocale(getLanguage()) }));

  useEffect(() => {
    const takeLocale = (locale: Locale) => setState((last) => (last.locale === locale ? last : { locale }));
    takeLocale(getLocale());
    return subscribeLocale(takeLocale);
  }, []);

  // Screen readers, spelling checks and hyphenation follow it. Only the number format tells a custom language's own.
  useEffect(() => {
    document.documentElement.lang = state.locale === CUSTOM_LOCALE ? t("format.numberLocale") : state.locale;
  }, [state]);

  const value = useMemo(
    () => ({ locale: state.locale, setLocale: (code: string) => setState({ locale: setLocale(code) }), t }),
    [state],
  );
  return <LocaleContext value={value}>{children}</LocaleContext>;
}

export function ThemeProvider({ children }: { children: ReactNode }) {
  // A record, because setting the same mode again must show a custom palette that was stored in between.
  const [state, setState] = useState<{ themeMode: string }>(readStoredMode);
  const appTheme = useMemo(() => getAppTheme(state.themeMode), [state]);
  const value = useMemo(
    () => ({ themeMode: state.themeMode, setThemeMode: (themeMode: string) => setState({ themeMode }) }),
    [state],
  );

  useEffect(() => registerThemeController({ refreshTheme: () => setState(readStoredMode()) }), []);

  return (
    <ThemeContext value={value}>
      <KitProvider theme={appTheme}>
        <ThemedStatusBar />
        {children}
      </KitProvider>
    </ThemeContext>
  );
}

/** Keeps what the system draws around the app in step with the theme: its bars, scrollbars and form controls. */
function ThemedStatusBar() {
  const { dark, colors } = useAppTheme();
  useEffect(() => setNavigationBarColor(colors.background), [colors.background]);
  useEffect(() => {
    document.documentElement.style.colorScheme = dark ? "dark" : "light";
  }, [dark]);
  return null;
}

export function setNavigationBarColor(color: string): void {
  nativeModule("SystemBarColor")?.setNavigationBarColor?.(color);
}

function readStoredMode(): { themeMode: string } {
  return { themeMode: getUiSettings().themeMode };
}
