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

/** Goes through the steps in idle time, one at a time, so that taps and typing come in between. */
export function runWhenIdle(steps: Iterator<void>): () => void {
  let cancel = scheduleIdle(run);
  function run() {
    if (!steps.next().done) cancel = scheduleIdle(run);
  }
  return () => cancel();
}

/** Reads what the next taps will need: first the categories that can be entered from here, then all others. */
export function* preloadLayers(layers: CatalogLayers, previous: CatalogLayers, shown: CatalogLayer): Generator<void> {
  for (const { type, id } of shown) {
    if (type !== "category") continue;
    // After the back tile, one group fills most of a screen.
    const first = ensureLayer(layers, previous, id)[1];
    yield;
    if (first && "imageUri" in first && first.imageUri) yield;
  }
  for (const id of listAllCategoryIds()) {
    if (layers.has(id)) continue;
    ensureLayer(layers, previous, id);
    yield;
  }
}
