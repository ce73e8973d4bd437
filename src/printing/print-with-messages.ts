import { t } from "../i18n";
import { errorMessage } from "../platform/values";
import { isPrinterConfigured } from "./service";

/** Prints for a screen that has a place for short messages, and says there how it went. */
export async function printWithMessages(
  print: () => Promise<unknown>,
  onMessage: (text: string) => void,
): Promise<void> {
  if (!isPrinterConfigured()) {
    onMessage(t("printer.notConfigured"));
    return;
  }
  try {
    await print();
    onMessage(t("receipt.printed"));
  } catch (error) {
    onMessage(t("receipt.printFailed", { message: errorMessage(error, "Error") }));
  }
}
