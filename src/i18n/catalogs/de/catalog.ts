/**
 * German texts for browsing and searching articles, with separate messages for an empty catalog
 * and a search without a match.
 */
export const catalog = {
  searchPlaceholder: "Name, Artikelnr., Barcode suchen…",
  home: "Start",
  back: "Zurück",
  empty: "Der Katalog ist leer.",
  noProductsMatch: "Keine passenden Artikel gefunden.",
  noVariantsFound: "Keine Varianten gefunden.",
  addLine: "Position",
};
