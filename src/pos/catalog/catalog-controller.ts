import { createListenerSet } from "../../base/listeners";
import { getProductVariantItems, listAllCategoryIds } from "../../sales/catalog/catalog-browse";
import {
  catalogSearchIsActive,
  findCatalogProductsByBarcode,
  prepareCatalogSearch,
  searchCatalogProducts,
  searchLog,
} from "../../sales/catalog/catalog-search";
import type { CatalogProductItem } from "../../sales/types";
import { getSyncedShopKey } from "../../storage/settings/sync";
import { getUiSettings } from "../../storage/settings/ui";
import { setVisibleCatalogImages } from "../../sync/service";
import { openDemoModeDialog } from "../../widgets/about-channel";
import { SHORTEST_SCAN } from "../../widgets/scanner-pace";
import {
  type CatalogLayer,
  type CatalogLayers,
  type CatalogTileItem,
  ensureLayer,
  preloadAllLayers,
  preloadNextLayers,
  ROOT_KEY,
  runWhenIdle,
} from "./catalog-layers";

export interface CatalogPathEntry {
  id: string;
  name: string;
}

/** What the catalog needs of the screen around it. It never changes a receipt itself. */
export interface CatalogHost {
  searchOpen: boolean;
  onSearchClose: () => void;
  onAddLineTilePress: () => void;
  /** No single product fits the code or the confirmed search text. */
  onCreateFromSearch: (text: string) => void;
  onItemPress: (item: CatalogProductItem) => void;
}

/** How the keyboard and the scanner drive the catalog. */
export interface CatalogSearchApi {
  submitBarcode: (code: unknown) => void;
  confirmSearchEnter: () => void;
  focusSearch: () => void;
  clearSearch: () => void;
  closeSearch: () => void;
}

export interface CatalogState {
  /** From the top down to the category that is shown. */
  path: readonly CatalogPathEntry[];
  layer: CatalogLayer;
  /** Of the tile-size setting, for a wide window. */
  columns: number;
  variantParent: CatalogProductItem | null;
  variantItems: readonly CatalogProductItem[];
  searchQuery: string;
  searchResults: readonly CatalogProductItem[];
}

const NO_VARIANTS = { variantParent: null, variantItems: [] };
/** Longer than between two refreshes of a catalog whose pictures are just arriving. */
const CALM_MS = 2_000;

const keyOf = (path: readonly CatalogPathEntry[]) => path.at(-1)?.id ?? ROOT_KEY;

/** Walks through the catalog and searches it. */
export class CatalogController {
  private layers: CatalogLayers = new Map();
  private previousLayers: CatalogLayers = new Map();
  private cancelPreload: (() => void) | undefined;
  private shopKey = getSyncedShopKey();
  private lastRebuildAt = Number.NEGATIVE_INFINITY;
  private readonly listeners = createListenerSet<void>();
  private state: CatalogState = {
    path: [],
    layer: ensureLayer(this.layers, this.previousLayers, ROOT_KEY),
    columns: getUiSettings().tileColumns,
    ...NO_VARIANTS,
    searchQuery: "",
    searchResults: [],
  };

  constructor(public host: CatalogHost) {}

  readonly getState = (): CatalogState => this.state;
  readonly subscribe = (listener: () => void): (() => void) => this.listeners.add(listener);

  private setState(changes: Partial<CatalogState>): void {
    this.state = { ...this.state, ...changes };
    this.listeners.notify();
  }

  isSearchActive(): boolean {
    return this.host.searchOpen && catalogSearchIsActive(this.state.searchQuery);
  }

  /** Reads the catalog again: at once what is shown, the other layers and the search in idle moments. */
  rebuild(): void {
    if (this.isOtherShop()) this.state = { ...this.state, path: [], ...NO_VARIANTS };
    const { path, searchQuery, searchResults } = this.state;
    const layers: CatalogLayers = new Map();
    const previous: CatalogLayers = new Map([...this.previousLayers, ...this.layers]);
    // While the shop sends its catalog anew, the cashier goes on selling from the category on screen.
    const existing = new Set(path.length > 0 ? listAllCategoryIds() : []);
    for (const { id } of path) if (!existing.has(id)) layers.set(id, previous.get(id)!);
    const layer = ensureLayer(layers, previous, keyOf(path));
    const results = catalogSearchIsActive(searchQuery) ? searchCatalogProducts(searchQuery) : searchResults;
    this.layers = layers;
    this.previousLayers = previous;
    this.setState({ layer, columns: getUiSettings().tileColumns, searchResults: results });
    this.reportVisibleImages();
    this.preloadWhenCalm();
  }

  /** While a shop's goods are fetched anew, nobody knows yet whose they are: the last one known counts. */
  private isOtherShop(): boolean {
    const before = this.shopKey;
    this.shopKey = getSyncedShopKey() || before;
    return before !== "" && this.shopKey !== before;
  }

  /** While the shop's goods pour in, whatever is read ahead is soon outdated, and reading it holds the cashier up. */
  private preloadWhenCalm(): void {
    const wasCalm = performance.now() - this.lastRebuildAt > CALM_MS;
    this.lastRebuildAt = performance.now();
    if (wasCalm) {
      this.preload();
      return;
    }
    this.stop();
    const timer = setTimeout(() => this.preload(), CALM_MS);
    this.cancelPreload = () => clearTimeout(timer);
  }

  private preload(): void {
    this.stop();
    this.cancelPreload = runWhenIdle(this.prepareNextTaps());
  }

  private *prepareNextTaps(): Generator<void> {
    yield* preloadNextLayers(this.layers, this.previousLayers, this.state.layer);
    // Ahead of the other layers: unprepared, a search takes far longer than a tap.
    while (prepareCatalogSearch()) yield;
    yield* preloadAllLayers(this.layers, this.previousLayers);
  }

  stop(): void {
    this.cancelPreload?.();
  }

  readonly pressTile = (item: CatalogTileItem): void => {
    switch (item.type) {
      case "add":
        this.host.onAddLineTilePress();
        break;
      case "logo":
        openDemoModeDialog();
        break;
      case "back":
        this.navigateTo(this.state.path.slice(0, -1));
        break;
      case "category":
        this.navigateTo([...this.state.path, { id: item.id, name: item.name }]);
        break;
      default:
        this.chooseProduct(item);
    }
  };

  readonly navigateTo = (path: readonly CatalogPathEntry[]): void => {
    const closesSearch = this.host.searchOpen && !catalogSearchIsActive(this.state.searchQuery);
    this.setState({ path, layer: ensureLayer(this.layers, this.previousLayers, keyOf(path)) });
    this.reportVisibleImages();
    this.preload();
    if (closesSearch) this.host.onSearchClose();
  };

  /** A parent is never sold itself. */
  private chooseProduct(product: CatalogProductItem): void {
    if (product.variantCount > 0) {
      this.setState({ variantParent: product, variantItems: getProductVariantItems(product.id) });
    } else this.host.onItemPress(product);
  }

  readonly closeVariantPicker = (): void => this.setState(NO_VARIANTS);

  readonly chooseVariant = (variant: CatalogTileItem): void => {
    this.closeVariantPicker();
    this.host.onItemPress(variant as CatalogProductItem);
  };

  readonly changeSearch = (searchQuery: string): void => {
    const hasTerms = catalogSearchIsActive(searchQuery);
    const searchResults = hasTerms ? searchCatalogProducts(searchQuery) : [];
    const resultCount = searchResults.length;
    searchLog("input change", { searchOpen: this.host.searchOpen, query: searchQuery, hasTerms, resultCount });
    this.setState({ searchQuery, searchResults });
  };

  readonly clearSearch = (): void => this.setState({ searchQuery: "", searchResults: [] });

  readonly closeSearch = (): void => {
    this.clearSearch();
    this.host.onSearchClose();
  };

  readonly confirmSearchEnter = (): void => {
    const { searchQuery: query, searchResults } = this.state;
    if (!catalogSearchIsActive(query)) return;
    searchLog("confirm enter", { searchOpen: this.host.searchOpen, query, resultCount: searchResults.length });
    this.closeSearch();
    this.commitOnlyMatch("confirm enter", { query }, searchResults.length ? searchResults : findScanned(query), query);
  };

  /** Leaves search and layers as they are: a scan comes at any moment. */
  readonly submitBarcode = (given: unknown): void => {
    const code = String(given ?? "").trim();
    if (!code) return;
    const matches = findCatalogProductsByBarcode(code);
    searchLog("barcode submit", { code, matchCount: matches.length });
    this.commitOnlyMatch("barcode", { code }, matches, code);
  };

  /** One match is sold; none, or a choice of several, becomes a free line with the text. */
  private commitOnlyMatch(step: string, values: object, matches: readonly CatalogProductItem[], text: string): void {
    const [match] = matches;
    if (match && matches.length === 1) {
      searchLog(`${step} commit`, { ...values, id: match.id, name: match.name });
      this.chooseProduct(match);
    } else {
      searchLog(`${step} fallback custom line`, { ...values, matchCount: matches.length });
      this.host.onCreateFromSearch(text);
    }
  }

  private reportVisibleImages(): void {
    setVisibleCatalogImages(this.isSearchActive() ? this.state.searchResults : this.state.layer);
  }
}

/** Who gives up a search and takes the scanner finds the code behind what was typed. */
function findScanned(query: string): CatalogProductItem[] {
  const [, code] = /\D(\d+)$/.exec(query.trim()) ?? [];
  return code && code.length >= SHORTEST_SCAN ? findCatalogProductsByBarcode(code) : [];
}
