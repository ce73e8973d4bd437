import { errorMessage, toRecord } from "../platform/values";
import { DATABASE_COPY_FAILED } from "../storage/database-reset";
import { findDatabaseTrouble } from "../storage/database-trouble";
import { t } from "./locale";

/** For whoever sells: a full disk is theirs to clear, so it is told in their language. */
export function describeFailure(error: unknown, fallback = ""): string {
  if (findDatabaseTrouble(error) === "full") {
    return t("errors.diskFull", "This device's storage is full. Nothing was saved: free up space, then try again.");
  }
  return errorMessage(error, fallback);
}

export function describeResetFailure(error: unknown): string {
  const cause = errorMessage(error, t("importExport.resetDatabaseFailed"));
  return toRecord(error).code === DATABASE_COPY_FAILED ? t("databaseReset.copyFailed", { cause }) : cause;
}
