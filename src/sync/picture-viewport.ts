/*
 * Remembers which product and category tiles are on the screen and moves their pictures to the
 * front of a download list. `setVisibleItems` replaces the remembered keys and notifies listeners,
 * and `prioritize` reads them whenever it is called.
 */
import { createListenerSet } from "../base/listeners";
import { runtimeSingleton } from "../base/runtime-singleton";
import type { CatalogPictureNeed } from "../sales/types";
import { syncLog } from "./log";

export type VisibleItem = { readonly type: string; readonly id: string | number };

const BACK_TILE_ID = "back";

/** The tiles on the screen: their pictures are fetched before all others. */
class PictureViewport {
  private visible: ReadonlySet<string> = new Set();
  private readonly listeners = createListenerSet<void>();

  readonly onChange = (listener: () => void): (() => void) => this.listeners.add(listener);

  /** Answers whether other tiles are to be seen than before. */
  setVisibleItems(items: readonly VisibleItem[] = []): boolean {
    const shown = items.filter(
      ({ type, id }) => ["product", "category"].includes(type) && !["", BACK_TILE_ID].includes(String(id ?? "")),
    );
    const visible = new Set(shown.map(({ type, id }) => `${type}:${id}`));
    // Equal size and no unknown key mean the same set, so a mere change of order notifies nobody.
    if (visible.size === this.visible.size && [...visible].every((key) => this.visible.has(key))) return false;
    // Replaced before the listeners run, so one that calls `prioritize` at once gets the new
    // order.
    this.visible = visible;
    syncLog("viewport", "visible targets", [...visible]);
    this.listeners.notify();
    return true;
  }

  prioritize(needs: readonly CatalogPictureNeed[]): readonly CatalogPictureNeed[] {
    if (needs.length === 0 || this.visible.size === 0) return needs;
    const isVisible = ({ kind, id }: CatalogPictureNeed) => this.visible.has(`${kind}:${id}`);
    const first = needs.filter(isVisible);
    if (first.length === 0) return needs;
    syncLog("viewport", `priority ${first.length}/${needs.length}`, [...this.visible]);
    // Both parts keep their order: of needs A, B, C with only C visible, the result is C, A, B.
    return [...first, ...needs.filter((need) => !isVisible(need))];
  }
}

export const imageViewport = runtimeSingleton("imageViewport", () => new PictureViewport());
