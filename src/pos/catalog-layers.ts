import { t } from "../i18n";
import { getCatalogItemsAt, listAllCategoryIds } from "../sales/catalog-browse";
import type { CatalogItem } from "../sales/types";

export interface SpecialTileItem {
  id: string;
  type: "back" | "add" | "logo";
  name: string;
}

export type CatalogTileItem = CatalogItem | SpecialTileItem;
export type CatalogLayer = readonly CatalogTileItem[];
/** By category id, and the top level by `ROOT_KEY`. */
export type CatalogLayers = Map<string, CatalogLayer>;

export const ROOT_KEY = "root";
export const BACK_TILE: SpecialTileItem = { id: "back", type: "back", name: "Back" };
export const ADD_LINE_TILE: SpecialTileItem = { id: "__add_line__", type: "add", name: "+" };
export const LOGO_TILE: SpecialTileItem = { id: "__kolvani_logo__", type: "logo", name: "Kolvani" };

export function loadItemsAt(key: string): CatalogLayer {
  return key === ROOT_KEY
    ? [LOGO_TILE, ...getCatalogItemsAt()]
    : [{ ...BACK_TILE, name: t("catalog.back", "Back") }, ...getCatalogItemsAt(key)];
}

/** What a tile shows or hands to the sale. */
const COMPARED_FIELDS = [
  "type",
  "id",
  "name",
  "price",
  "imghash",
  // Not the picture itself, which would be read for it.
  "pictureHash",
  "taxRate",
  "variantCount",
  "variantMinPrice",
  "variantMaxPrice",
  "useStock",
  "stock",
  "optionslistId",
  "optionsCount",
  "optionslist",
  "articlelistId",
  "articlelistCount",
  "articlelist",
] as const;

export function sameLayer(a: CatalogLayer | undefined, b: CatalogLayer | undefined): boolean {
  if (a === b) return true;
  return a?.length === b?.length && a !== undefined && a.every((item, index) => isSameItem(item, b![index]!));
}

function isSameItem(a: CatalogTileItem, b: CatalogTileItem): boolean {
  const fields = (item: CatalogTileItem) => item as unknown as Readonly<Record<string, unknown>>;
  return COMPARED_FIELDS.every((field) => {
    const [left, right] = [fields(a)[field], fields(b)[field]];
    return left === right || (Array.isArray(left) && JSON.stringify(left) === JSON.stringify(right));
  });
}

/** The layer, read when it is missing. Unchanged since `previous`, it stays the same list, and no tile is drawn again. */
export function ensureLayer(layers: CatalogLayers, previous: CatalogLayers, key: string): CatalogLayer {
  const known = layers.get(key);
  if (known) return known;
  const loaded = loadItemsAt(key);
  const before = previous.get(key);
  const layer = before && sameLayer(before, loaded) ? before : loaded;
  layers.set(key, layer);
  return layer;
}

const IDLE_TIMEOUT_MS = 40;

/** Runs the task once in idle time. Answers how to call it off. */
export function scheduleIdle(task: () => void, timeoutMs = IDLE_TIMEOUT_MS): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const request = requestIdleCallback(
    (deadline) => {
      if (deadline.timeRemaining() > 1) task();
      else timer = setTimeout(task, Math.min(16, timeoutMs));
    },
    { timeout: timeoutMs },
  );
  return () => {
    cancelIdleCallback(request);
    clearTimeout(timer);
  };
}

/** Runs a step in idle time, again and again for as long as it answers that more is left. */
export function repeatWhenIdle(step: () => boolean): () => void {
  let cancel = scheduleIdle(run);
  function run() {
    if (step()) cancel = scheduleIdle(run);
  }
  return () => cancel();
}

/** Reads the layers that are still missing, one a step, so that taps and typing come in between. */
export function createLayerPreload(layers: CatalogLayers, previous: CatalogLayers): () => boolean {
  let missing: string[] | undefined;
  return () => {
    missing ??= listAllCategoryIds().reverse();
    const key = missing.pop();
    if (key !== undefined) ensureLayer(layers, previous, key);
    return missing.length > 0;
  };
}
