/**
 * English texts for browsing and searching products, where an empty catalog and a fruitless search
 * read differently.
 */
export const catalog = {
  searchPlaceholder: "Search name, SKU, barcode…",
  home: "Home",
  back: "Back",
  empty: "Catalog is empty.",
  noProductsMatch: "No products match your search.",
  noVariantsFound: "No variants found.",
  addLine: "Position",
};
