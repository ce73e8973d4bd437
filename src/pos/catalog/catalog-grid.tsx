/*
 * Puts the catalog on the sales screen: a bar with breadcrumb or search field, the grid of tiles
 * below it, and the dialog for choosing a variant. A CatalogController, made once per mount, holds
 * the state; the component draws from its snapshots and passes taps, typing and navigation back to
 * its functions. The host's functions are renewed in the controller after each commit, so the
 * controller outlives the props of a single render. The measured width and the column setting
 * together give the tile size for grid and dialog.
 */
import { use, useEffect, useLayoutEffect, useRef, useState, useSyncExternalStore } from "react";
import { StyleSheet, useWindowDimensions, View } from "react-native";
import { LocaleContext } from "../../i18n/providers";
import { catalogSearchIsActive, catalogSearchTerms, searchLog } from "../../sales/catalog/catalog-search";
import { store } from "../../storage/app-store";
import { IconButton, useAppTheme } from "../../widgets/kit";
import type { ScreenNavigation } from "../../widgets/navigation";
import { posIconActionStyle } from "../../widgets/pos-app-bar-action";
import { useElementWidth } from "../../widgets/use-element-width";
import { isNarrowPortraitBottomLayout } from "../../widgets/window-layout";
import { CatalogBreadcrumb, CatalogSearchBar, type CatalogSearchBarHandle } from "./catalog-chrome";
import { CatalogController, type CatalogHost, type CatalogSearchApi } from "./catalog-controller";
import { CATALOG_TOP_CHROME_HEIGHT, catalogTileSize, effectiveCatalogColumns } from "./catalog-geometry";
import type { CatalogTileItem } from "./catalog-layers";
import { CatalogLevelGrid } from "./catalog-level-grid";
import { VariantPickerDialog } from "./variant-picker";

export interface CatalogGridProps extends CatalogHost {
  navigation: Pick<ScreenNavigation, "addListener">;
  onToggleSearch: () => void;
  onSearchApi: (api: CatalogSearchApi) => void;
}

/** The catalog side of the sales screen. Whatever the cashier chooses leaves through the host's functions. */
export function CatalogGrid({ navigation, onToggleSearch, onSearchApi, ...host }: CatalogGridProps) {
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  const window = useWindowDimensions();
  // The host of the first render goes in here, and later ones arrive through the layout effect
  // below. The controller's functions are handed on without their object, to React and to the
  // child components, so they must not depend on being called as methods.
  const [catalog] = useState(() => new CatalogController(host));
  const state = useSyncExternalStore(catalog.subscribe, catalog.getState);
  const searchBar = useRef<CatalogSearchBarHandle>(null);
  // Kept in state for its fixed identity: a new function on each render would defeat the memo of
  // the grid and of every tile in it.
  const [pressTile] = useState(() => (item: CatalogTileItem) => {
    // The next code that is scanned must not land in the search field.
    searchBar.current?.blur();
    catalog.pressTile(item);
  });
  const tileArea = useRef<HTMLDivElement>(null);
  const width = useElementWidth(tileArea);
  // A setting of 8 stays 8 in a wide window and becomes 4 in an upright one. At a width of 1000, 8
  // columns give floor((1000 - 36 - 48) / 8) = 114.
  const layoutColumns = effectiveCatalogColumns(state.columns, window);
  const tileSize = catalogTileSize(width, layoutColumns);

  // Has no dependency list on purpose, since host is a new object on each render. As a layout
  // effect it runs before the passive effects below, so whatever they set off in the controller
  // already finds the current functions.
  useLayoutEffect(() => {
    catalog.host = host;
  });

  useEffect(() => {
    const unsubscribe = [
      onCatalogGeneration(() => catalog.rebuild()),
      // The first comes as soon as the screen is there.
      navigation.addListener("focus", () => catalog.rebuild()),
    ];
    // The sources go first, so that none of them can ask for a rebuild after the controller has
    // stopped.
    return () => {
      for (const stop of unsubscribe) stop();
      catalog.stop();
    };
  }, [catalog, navigation]);

  useEffect(() => {
    const { submitBarcode, confirmSearchEnter, clearSearch, closeSearch } = catalog;
    // Looks the search bar up at the moment of the call. While the breadcrumb is shown there is no
    // bar, and the call does nothing.
    const focusSearch = () => searchBar.current?.focus();
    onSearchApi({ submitBarcode, confirmSearchEnter, focusSearch, clearSearch, closeSearch });
  }, [catalog, onSearchApi]);

  const { searchOpen } = host;
  // Clears the query however the search was closed, be it by the icon, by the bar or by the host.
  useEffect(() => {
    if (!searchOpen) catalog.clearSearch();
  }, [catalog, searchOpen]);

  const { searchQuery, searchResults, columns } = state;
  // The check of searchOpen counts in the render that closes the search: the query is cleared in
  // an effect after it, and the results would stay for that one frame.
  const isSearching = searchOpen && catalogSearchIsActive(searchQuery);
  useEffect(() => {
    searchLog("UI state", {
      searchOpen,
      searchQuery,
      terms: catalogSearchTerms(searchQuery),
      searchActive: isSearching,
      resultCount: searchResults.length,
      gridWidth: width,
      columns,
      layoutColumns,
      tileSize,
    });
  }, [searchOpen, searchQuery, isSearching, searchResults, width, columns, layoutColumns, tileSize]);

  // The place passed to the grid separates scroll positions: one for each query, one for each
  // category by its id, and the empty text for the top level. The dialog gets 100 as long as no
  // width is measured, because a tile size of 0 would make its grid show the loading sign.
  return (
    <View
      style={[
        isNarrowPortraitBottomLayout(window) ? styles.naturalHeight : styles.filling,
        { backgroundColor: colors.background },
      ]}
    >
      <View style={styles.chrome}>
        {searchOpen ? (
          <CatalogSearchBar
            ref={searchBar}
            value={state.searchQuery}
            onChangeText={catalog.changeSearch}
            onSubmit={catalog.confirmSearchEnter}
            onClose={catalog.closeSearch}
          />
        ) : (
          <CatalogBreadcrumb path={state.path} onNavigate={catalog.navigateTo} />
        )}
        <IconButton
          testID="pos-search"
          icon={searchOpen ? "close" : "magnify"}
          selected={searchOpen}
          accessibilityLabel={searchOpen ? t("pos.closeSearch", "Close search") : t("pos.search", "Search")}
          onPress={onToggleSearch}
          style={posIconActionStyle}
        />
      </View>
      <div ref={tileArea} style={tileAreaStyle}>
        <CatalogLevelGrid
          items={isSearching ? state.searchResults : state.layer}
          place={isSearching ? `search ${state.searchQuery}` : (state.path.at(-1)?.id ?? "")}
          tileSize={tileSize}
          onTilePress={pressTile}
          showAddTile={!isSearching && state.path.length === 0}
          emptyLabel={isSearching ? t("catalog.noProductsMatch", "No products match your search.") : undefined}
        />
      </div>
      <VariantPickerDialog
        visible={state.variantParent !== null}
        parent={state.variantParent}
        items={state.variantItems}
        tileSize={tileSize || 100}
        onDismiss={catalog.closeVariantPicker}
        onSelect={catalog.chooseVariant}
      />
    </View>
  );
}

/**
 * The store reports every change, whatever part it concerns, so the generation is compared with
 * the last one seen. The count starts at the present value, and subscribing alone calls nothing.
 */
function onCatalogGeneration(listener: () => void): () => void {
  let last = store.getState().sync.catalogGeneration;
  return store.subscribe(() => {
    const generation = store.getState().sync.catalogGeneration;
    if (generation === last) return;
    // Noted before the call, so that a store change made by the listener itself does not call it
    // again for the same generation.
    last = generation;
    listener();
  });
}

/**
 * For a plain div, which is no flex container by itself as a View is. The minimum height of 0 lets
 * it become lower than its tiles, so that the grid inside scrolls instead of stretching the
 * screen.
 */
const tileAreaStyle = {
  display: "flex",
  flexDirection: "column",
  flexGrow: 1,
  flexShrink: 1,
  flexBasis: "auto",
  minHeight: 0,
} as const;

const styles = StyleSheet.create({
  filling: { flex: 1, minHeight: 0 },
  naturalHeight: { width: "100%" },
  chrome: {
    height: CATALOG_TOP_CHROME_HEIGHT,
    flexDirection: "row",
    alignItems: "center",
    flexShrink: 0,
    paddingRight: 8,
  },
});
