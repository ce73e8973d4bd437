/*
 * Holds the settings sections as constant data and derives the type of their ids from it. `as
 * const` keeps every id a literal, and `satisfies` checks the icon names without widening the ids
 * to strings.
 */
import type { IconName } from "./kit";

/** In the order of the menu; the ids name a section to `navigateToSettings`. */
export const SETTINGS_SECTIONS = [
  { id: "baseinfo", labelKey: "settings.sections.baseInfo", icon: "office-building" },
  { id: "admin", labelKey: "settings.sections.admin", icon: "shield-account" },
  { id: "email", labelKey: "settings.sections.email", icon: "email" },
  { id: "sync", labelKey: "settings.sections.sync", icon: "cloud-sync" },
  { id: "printer", labelKey: "settings.sections.printer", icon: "printer" },
  { id: "sumup", labelKey: "settings.sections.sumup", icon: "credit-card" },
  { id: "tse", labelKey: "settings.sections.tse", icon: "shield-check" },
  { id: "ui", labelKey: "settings.sections.ui", icon: "view-grid" },
  { id: "customerdisplay", labelKey: "settings.sections.customerDisplay", icon: "monitor" },
  { id: "importexport", labelKey: "settings.sections.importExport", icon: "database-export" },
] as const satisfies readonly { id: string; labelKey: string; icon: IconName }[];

/**
 * A new entry above extends this union by itself, and a misspelt id, such as "print" for
 * "printer", does not compile.
 */
export type SettingsSectionId = (typeof SETTINGS_SECTIONS)[number]["id"];
