import { useEffect, useState } from "react";
import { createRoot } from "react-dom/client";
import { CustomerDisplayOverlay } from "../customer-display/screens/customer-display-overlay";
import { LocaleProvider, ThemeProvider } from "../i18n/providers";
import {
  closeDatabaseResetDialog,
  type DatabaseResetDialogState,
  onDatabaseResetDialogChange,
} from "../storage/database-reset-dialog";
import { AboutDialog } from "./about-dialog";
import { DatabaseResetDialog } from "./database-reset-dialog";
import { keepScreenAwake } from "./keep-awake";
import { closeDemoModeDialog, onDemoModeDialogChange } from "./links/about-channel";
import { RootNavigator } from "./navigator";
import { startUp } from "./start-up";

let hasStarted = false;

export function App() {
  const [isAboutOpen, setIsAboutOpen] = useState(false);
  const [problem, setProblem] = useState<DatabaseResetDialogState>({ visible: false, details: null });

  useEffect(() => {
    const undo = [onDemoModeDialogChange(setIsAboutOpen), onDatabaseResetDialogChange(setProblem), keepScreenAwake()];
    hasStarted = true;
    startUp();
    return () => {
      for (const step of undo) step();
    };
  }, []);

  return (
    <LocaleProvider>
      <ThemeProvider>
        <RootNavigator />
        <AboutDialog visible={isAboutOpen} onDismiss={closeDemoModeDialog} />
        <DatabaseResetDialog
          visible={problem.visible}
          errors={problem.details?.errors ?? null}
          onDismiss={closeDatabaseResetDialog}
        />
        {!problem.visible && <CustomerDisplayOverlay />}
      </ThemeProvider>
    </LocaleProvider>
  );
}

/** Called once the platform is installed. `onCrash` gets the error that has brought the screens down. */
export function mountApp(container: HTMLElement, onCrash: (error: unknown, hasStarted: boolean) => void): void {
  const root = createRoot(container, {
    onUncaughtError: (error, { componentStack }) => {
      if (error instanceof Error) Object.assign(error, { componentStack });
      onCrash(error, hasStarted);
    },
  });
  root.render(<App />);
}
