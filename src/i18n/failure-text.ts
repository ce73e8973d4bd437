import { errorMessage } from "../platform/values";
import { findDatabaseTrouble } from "../storage/database-trouble";
import { t } from "./locale";

/** For whoever sells: a full disk is theirs to clear, so it is told in their language. */
export function describeFailure(error: unknown, fallback = ""): string {
  if (findDatabaseTrouble(error) === "full") {
    return t("errors.diskFull", "This device's storage is full. Nothing was saved: free up space, then try again.");
  }
  return errorMessage(error, fallback);
}
