import { onDatabaseReplaced } from "../../storage/database-replaced";
import { createListenerSet } from "../../storage/listeners";

/** Ids of the products that were written or deleted; "all" after anything larger. */
export type CatalogChange = readonly string[] | "all";

const listeners = createListenerSet<CatalogChange>((error) => console.error("[Catalog] copy not renewed:", error));

/** For whoever keeps something that was read from the catalog tables. */
export const onCatalogStored = listeners.add;

export const announceCatalogStored = listeners.notify;

onDatabaseReplaced(() => announceCatalogStored("all"));
