/*
 * Turns a caught value of unknown type into a sentence for the user. The reset variant deals with
 * one error code itself and hands the rest to the general function.
 */
import { errorMessage, toRecord } from "../base/values";
import { DATABASE_HELD } from "../storage/database-replaced";
import { DATABASE_COPY_FAILED } from "../storage/database-reset";
import { findDatabaseTrouble } from "../storage/database-trouble";
import { t } from "./locale";

/** For whoever sells: a full disk is theirs to clear, so it is told in their language. */
export function describeFailure(error: unknown, fallback = ""): string {
  if (findDatabaseTrouble(error) === "full") {
    return t("errors.diskFull", "This device's storage is full. Nothing was saved: free up space, then try again.");
  }
  if (toRecord(error).code === DATABASE_HELD) {
    return t("errors.paymentRunning", "A payment is under way. Nothing was changed: finish it, then try again.");
  }
  return errorMessage(error, fallback);
}

export function describeResetFailure(error: unknown): string {
  const { code, cause } = toRecord(error);
  const fallback = t("importExport.resetDatabaseFailed");
  if (code !== DATABASE_COPY_FAILED) return describeFailure(error, fallback);
  // The failed copy carries its own cause, which goes through the same checks, so a full disk
  // beneath it is still told as one.
  return t("databaseReset.copyFailed", { cause: describeFailure(cause, fallback) });
}
