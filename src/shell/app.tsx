/*
 * Mounts the React root and decides what a start may show. `mountApp` opens the database, checks
 * its layout and hands the result to `App`, which takes it as its initial state. A usable database
 * brings up the screens and runs `startUp`; an unusable one leaves only the reset dialog until
 * that is dismissed. Problems in a usable database show the same dialog over the working screens.
 */
import { useEffect, useState } from "react";
import { createRoot } from "react-dom/client";
import { CustomerDisplayOverlay } from "../customer-display/screens/customer-display-overlay";
import { LocaleProvider, ThemeProvider } from "../i18n/providers";
import { initDatabase } from "../storage/database";
import { type DatabaseLayoutCheckResult, verifyDatabaseOnStartup } from "../storage/layout-check";
import { closeDemoModeDialog, onDemoModeDialogChange } from "../widgets/about-channel";
import { dropStrayClicks } from "../widgets/stray-clicks";
import { AboutDialog } from "./about-dialog";
import { DatabaseResetDialog } from "./database-reset-dialog";
import { keepScreenAwake } from "./keep-awake";
import { RootNavigator } from "./navigator";
import { startUp } from "./start-up";

/**
 * Kept outside the component because the root's error handler reads it after the screens are gone.
 * It is set before `startUp` runs, so an error thrown there counts as started, while one in the
 * first render does not.
 */
let hasStarted = false;

/** A damaged database shows its problem alone: the screens would fail on it at every start. */
export function App({ layout }: { layout: DatabaseLayoutCheckResult }) {
  const [isAboutOpen, setIsAboutOpen] = useState(false);
  const [isUsable, setIsUsable] = useState(layout.isUsable);
  const [isProblemShown, setIsProblemShown] = useState(layout.reset);

  useEffect(() => {
    const undo = [onDemoModeDialogChange(setIsAboutOpen), keepScreenAwake(), dropStrayClicks()];
    return () => {
      for (const step of undo) step();
    };
  }, []);
  // `isUsable` only ever goes from false to true, so `startUp` runs once per mount: right away, or
  // after the reset dialog is left.
  useEffect(() => {
    if (!isUsable) return;
    hasStarted = true;
    startUp();
  }, [isUsable]);

  const leaveProblem = () => {
    setIsProblemShown(false);
    setIsUsable(true);
  };
  return (
    <LocaleProvider>
      <ThemeProvider>
        {isUsable && <RootNavigator />}
        <AboutDialog visible={isAboutOpen} onDismiss={closeDemoModeDialog} />
        <DatabaseResetDialog
          visible={isProblemShown}
          errors={layout.errors}
          isResetRequired={!isUsable}
          onDismiss={leaveProblem}
        />
        {!isProblemShown && <CustomerDisplayOverlay />}
      </ThemeProvider>
    </LocaleProvider>
  );
}

/** Called once the platform is installed. `onCrash` gets the error that has brought the screens down. */
export function mountApp(container: HTMLElement, onCrash: (error: unknown, hasStarted: boolean) => void): void {
  // Throws where the file can't be used at all; the notice for that needs no database.
  initDatabase();
  const layout = verifyDatabaseOnStartup();
  if (layout.reset) console.warn("[Database] layout verification found problems:", layout.errors);
  const root = createRoot(container, {
    onUncaughtError: (error, { componentStack }) => {
      // Only an `Error` gets the component stack attached, where the crash report looks for it; a
      // thrown string is passed on as it is.
      if (error instanceof Error) Object.assign(error, { componentStack });
      onCrash(error, hasStarted);
    },
  });
  root.render(<App layout={layout} />);
}
