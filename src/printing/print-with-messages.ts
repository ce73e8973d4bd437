import { errorMessage } from "../base/values";
import { t } from "../i18n";
import { isPrinterConfigured } from "./service";

/**
 * Prints for a screen that has a place for short messages, and says there how it went. What went wrong comes with what
 * to do about the paper, which takes a while to read.
 */
export async function printWithMessages(
  print: () => Promise<unknown>,
  onMessage: (text: string) => void,
  onFailure = onMessage,
): Promise<void> {
  if (!isPrinterConfigured()) {
    onMessage(t("printer.notConfigured"));
    return;
  }
  try {
    await print();
    onMessage(t("receipt.printed"));
  } catch (error) {
    onFailure(t("receipt.printFailed", { message: errorMessage(error, "Error") }));
  }
}
