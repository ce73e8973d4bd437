import { createListenerSet } from "../../base/listeners";
import type { SqlRow } from "../../platform/sqlite";
import { onDatabaseReplaced } from "../../storage/database-replaced";

/** The products that were written, by id, and null for each that was deleted; "all" after anything larger. */
export type CatalogChange = ReadonlyMap<string, SqlRow | null> | "all";
/** Something else than products has changed. */
export const NO_PRODUCTS: CatalogChange = new Map();

const listeners = createListenerSet<CatalogChange>((error) => console.error("[Catalog] copy not renewed:", error));

/** For whoever keeps something that was read from the catalog tables. */
export const onCatalogStored = listeners.add;

export const announceCatalogStored = listeners.notify;

onDatabaseReplaced(() => announceCatalogStored("all"));
