/*
 * Lists savoury food, breakfasts, ice cream and gifts, along with articles that are sold just as
 * part of others. Goods refer to those parts and options by name, so the same words appear here in
 * several places and have to stay in step. The shelves are built when the module loads, which is
 * why the shared colours, options and part lists stand above them.
 */
import { croissant, pretzel } from "../drawings/bread";
import { cup } from "../drawings/drinks";
import { place } from "../drawings/shapes";
import { bag, bowl, egg, giftCard, iceCream, jar, pizza, sandwich, sausageRoll } from "../drawings/snacks";
import { drink, food, type Goods, options, type Shelf, sizes } from "./shelf";

/**
 * These tones belong to this module; LIGHT is not quite the LIGHT of the bread shelves.
 */
const LIGHT = "#d99a4a";
const DARK = "#b4743a";
const SALAD = "#7cb342";
const CHEESE = "#ffcf5c";
/**
 * The prices stand with the articles of the same names in EXTRA_ARTICLES: 0.9, 1.2, and 0 for
 * leaving out the butter.
 */
const EXTRAS = options("Extra Käse", "Extra Ei", "Ohne Butter");

/**
 * Puts three full-size drawings into the space of one by shrinking them to about half. The egg is
 * painted last, so it stands in front where they overlap.
 */
const breakfast = (left: string) =>
  place(-30, 8, left, 0.62) + place(32, 10, cup("#3a2113"), 0.6) + place(0, -24, egg(), 0.5);

/**
 * Sandwich colours run from the top down, so the salad lies directly under the upper half. Bowl
 * colours set the number of pieces: the soups name one and get four, the salads name three and get
 * twelve.
 */
export const SNACKS: Shelf = {
  name: "Belegtes & Warmes",
  color: "#dfe6c6",
  things: [
    sandwich(LIGHT, [SALAD, CHEESE]),
    pizza(LIGHT, ["#c4372c", "#4f8a3a"]),
    bowl("#8fbf5a", "#ffffff", ["#e0533f"]),
  ],
  goods: [
    food("Käsebrötchen belegt", 3.4, sandwich(LIGHT, [SALAD, CHEESE, "#fff3dc"]), EXTRAS),
    food("Schinkenbrötchen", 3.6, sandwich(LIGHT, [SALAD, "#f0a0a8"]), EXTRAS),
    food("Salamibrötchen", 3.6, sandwich(DARK, [SALAD, "#b8433f"]), EXTRAS),
    food("Tomate-Mozzarella", 4.2, sandwich(DARK, [SALAD, "#e0533f", "#fffaf0"]), EXTRAS),
    food("Eibrötchen", 3.5, sandwich(LIGHT, [SALAD, "#ffe38a", "#fff8e8"])),
    food("Lachsbrötchen", 4.9, sandwich(DARK, [SALAD, "#f58e6c", "#fffaf0"]), { stock: 5 }),
    food("Butterbrezel", 1.9, pretzel()),
  ],
  shelves: [
    {
      name: "Warme Küche",
      color: "#f2d3b8",
      things: [pizza(LIGHT, ["#c4372c", "#4f8a3a"]), bowl("#e8873a", "#f4efe6", ["#fff3dc"]), sausageRoll()],
      goods: [
        food("Pizzastück Margherita", 3.6, pizza(LIGHT, ["#e0533f", "#fffaf0", "#4f8a3a"])),
        food("Pizzastück Salami", 3.9, pizza(LIGHT, ["#b8433f"])),
        food("Wurst im Teig", 3.4, sausageRoll()),
        food("Kürbissuppe", 5.9, bowl("#e8873a", "#f4efe6", ["#fff3dc"])),
        food("Tomatensuppe", 5.6, bowl("#d2442f", "#ffffff", ["#7cb342"])),
        food("Gemischter Salat", 6.4, bowl("#8fbf5a", "#ffffff", ["#e0533f", "#f6d35e", "#5f9a3d"])),
        food("Caesar Salad", 8.9, bowl("#a5cc6b", "#dfe8ee", ["#fff3dc", "#d9a35a", "#6fa33f"])),
      ],
    },
  ],
};

/**
 * What a breakfast is made of. Each name has an article priced 0 in EXTRA_ARTICLES. The order
 * matters, because one breakfast drops the first entry by position.
 */
const BASKET = [
  { name: "Brötchenkorb", count: 1 },
  { name: "Butter & Marmelade", count: 1 },
  { name: "Heißgetränk zum Frühstück", count: 1 },
];

/**
 * The breakfast for two copies each part with a count of 2, which leaves BASKET itself unchanged
 * for the others. The French one uses slice(1) and so comes without the bread basket; a new first
 * entry in BASKET would change what it leaves out.
 */
export const BREAKFAST: Shelf = {
  name: "Frühstück",
  color: "#f6e2a9",
  things: [egg(), cup("#3a2113"), croissant()],
  goods: [
    food("Frühstück Klassik", 8.9, breakfast(pretzel()), { parts: BASKET }),
    food("Frühstück für Zwei", 19.8, breakfast(sandwich(LIGHT, [SALAD, CHEESE])), {
      parts: BASKET.map((part) => ({ ...part, count: 2 })),
    }),
    food("Französisches Frühstück", 6.4, breakfast(croissant()), { parts: BASKET.slice(1) }),
    food("Frühstücksei", 1.6, egg()),
    food("Müsli mit Obst", 5.4, bowl("#fff6e6", "#cfe0e4", ["#d33a63", "#3d4a86", "#d9a35a"])),
    food("Rührei mit Brot", 6.9, bowl("#ffe38a", "#ffffff", ["#ffd23f", "#fff0a8", "#7cb342"])),
  ],
};

/**
 * Each size of the cone has a drawing with as many scoops as it names, within the three that
 * iceCream can place. Prices are set one by one and not multiplied: two scoops cost 3.4 instead of
 * 3.6, three cost 4.9 instead of 5.4. The first price repeats that of the entry, 1.8.
 */
export const ICE_CREAM: Shelf = {
  name: "Eis",
  color: "#d8e6f2",
  things: [iceCream(["#f7d5dd", "#fff3d6", "#8a5a3a"]), iceCream(["#cfe8b5"])],
  goods: [
    food("Eis in der Waffel", 1.8, iceCream(["#f7d5dd", "#fff3d6", "#8a5a3a"]), {
      ...sizes(
        "Eis",
        ["1 Kugel", 1.8, iceCream(["#fff3d6"])],
        ["2 Kugeln", 3.4, iceCream(["#f7d5dd", "#fff3d6"])],
        ["3 Kugeln", 4.9, iceCream(["#f7d5dd", "#fff3d6", "#8a5a3a"])],
      ),
      ...options("Sahnehaube"),
    }),
    food("Eisbecher Erdbeere", 7.4, bowl("#f7b8c8", "#eaf4f8", ["#dd2f3f", "#fff3d6", "#f08fb0"])),
    food("Affogato", 4.6, cup("#3a2113", "#ffffff", "#fff3d6")),
  ],
};

/**
 * Spread into the packaged goods below, which each add their own stock.
 */
const LARDER = { hasBarcode: true };

/**
 * The gift basket lists its parts by the exact names of goods on this same shelf, so renaming one
 * of them means renaming it there too. The basket does not spread LARDER and has neither barcode
 * nor stock of its own.
 */
export const LARDER_SHELF: Shelf = {
  name: "Feinkost & Geschenke",
  color: "#e8d8ee",
  things: [jar("#c4304a", "#f2b9c4"), bag("#6b4a36", "#5a3119"), giftCard()],
  goods: [
    food("Erdbeermarmelade 230 g", 4.8, jar("#c4304a", "#f2b9c4"), { ...LARDER, stock: 14 }),
    food("Aprikosenmarmelade 230 g", 4.8, jar("#e8842e", "#ffd9a8"), { ...LARDER, stock: 9 }),
    food("Blütenhonig 500 g", 7.9, jar("#e8a22e", "#ffe3a3"), { ...LARDER, stock: 11 }),
    food("Hausröstung Bohnen 250 g", 8.9, bag("#6b4a36", "#5a3119"), { ...LARDER, stock: 16 }),
    food("Espressobohnen 500 g", 15.9, bag("#8a3a32", "#3a2113"), { ...LARDER, stock: 0 }),
    food("Dinkelmehl 1 kg", 2.9, bag("#e3cfa4", "#c99452"), { ...LARDER, stock: 20 }),
    food("Präsentkorb", 6.5, jar("#7d9a4e", "#d9c08c"), {
      parts: [
        { name: "Erdbeermarmelade 230 g", count: 1 },
        { name: "Blütenhonig 500 g", count: 1 },
        { name: "Hausröstung Bohnen 250 g", count: 1 },
      ],
    }),
    drink("Kaffeebecher Keramik", 12.9, cup("#3a2113", "#4f8f9a"), { ...LARDER, stock: 7 }),
  ],
};

/** Sold only as part of something else, so they stand on no shelf. The search finds them. */
export const EXTRA_ARTICLES: readonly Goods[] = [
  drink("Hafermilch", 0.5),
  drink("Extra Espresso", 0.9),
  drink("Vanillesirup", 0.6),
  drink("Sahnehaube", 0.7),
  drink("Pfand 0,25 €", 0.25),
  food("Extra Käse", 0.9),
  food("Extra Ei", 1.2),
  food("Ohne Butter", 0),
  food("Brötchenkorb", 0),
  food("Butter & Marmelade", 0),
  drink("Heißgetränk zum Frühstück", 0),
];
