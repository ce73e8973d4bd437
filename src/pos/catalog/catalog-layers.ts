import { t } from "../../i18n";
import { getCatalogItemsAt, listAllCategoryIds } from "../../sales/catalog/catalog-browse";
import type { CatalogItem } from "../../sales/types";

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
function scheduleIdle(task: () => void): () => void {
  // Not every browser tells when it is idle.
  if (!globalThis.requestIdleCallback) {
    const timer = setTimeout(task);
    return () => clearTimeout(timer);
  }
  let timer: ReturnType<typeof setTimeout> | undefined;
  const request = requestIdleCallback(
    (deadline) => {
      if (deadline.timeRemaining() > 1) task();
      else timer = setTimeout(task, 16);
    },
    { timeout: IDLE_TIMEOUT_MS },
  );
  return () => {
    cancelIdleCallback(request);
    clearTimeout(timer);
  };
}

/**
 * Waits for an idle moment and then goes through the steps, each in a task of its own: taps and typing come in between.
 * Waiting anew before each step would take ten seconds for a large catalog.
 */
export function runWhenIdle(steps: Iterator<void>): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const cancelStart = scheduleIdle(run);
  function run() {
    if (!steps.next().done) timer = setTimeout(run);
  }
  return () => {
    cancelStart();
    clearTimeout(timer);
  };
}

/** Reads the layers that the next tap may enter. */
export function* preloadNextLayers(
  layers: CatalogLayers,
  previous: CatalogLayers,
  shown: CatalogLayer,
): Generator<void> {
  for (const { type, id } of shown) {
    if (type !== "category") continue;
    // After the back tile, one group fills most of a screen.
    const first = ensureLayer(layers, previous, id)[1];
    yield;
    if (first && "imageUri" in first && first.imageUri) yield;
  }
}

export function* preloadAllLayers(layers: CatalogLayers, previous: CatalogLayers): Generator<void> {
  for (const id of listAllCategoryIds()) {
    if (layers.has(id)) continue;
    ensureLayer(layers, previous, id);
    yield;
  }
}
