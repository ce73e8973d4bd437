/*
 * Lists hot and cold drinks with their prices, drawings, sizes and options, built once when the
 * module loads. Settings that several drinks share are kept as objects and spread into each entry,
 * so a change to one reaches every drink that uses it. Coffee to go is exported by itself and is
 * not among the goods of the hot drinks shelf.
 */
import { bottle, cup, glass, paperCup, teaGlass } from "../drawings/drinks";
import { drink, type Goods, options, type Shelf, sizes } from "./shelf";

const COFFEE = "#3a2113";
const MILK_COFFEE = "#8a5a35";
const FOAM = "#f6e7d2";

/**
 * For bottled drinks: a barcode and a mandatory deposit. The option carries just a name; the price
 * of 0.25 stands with the article of the same name in EXTRA_ARTICLES, so spell both alike.
 */
const DEPOSIT = { options: [{ name: "Pfand 0,25 €", isMandated: true }], hasBarcode: true };
/**
 * These names also appear in EXTRA_ARTICLES, where their prices are kept.
 */
const EXTRAS = options("Hafermilch", "Extra Espresso", "Vanillesirup", "Sahnehaube");

const cappuccino = cup(MILK_COFFEE, "#ffffff", FOAM);
const latte = glass(["#fffaf0", "#e6c29a", "#a9713f"]);
const toGo = paperCup("#fdf8ee", "#8c5a34");

/**
 * The large size costs 0.8 more: 2.9 becomes 3.7.
 */
const twoSizes = (name: string, price: number) => sizes(name, ["klein", price], ["groß", price + 0.8]);

export const COFFEE_TO_GO: Goods = drink("Kaffee zum Mitnehmen", 2.9, toGo, EXTRAS);

/**
 * Where sizes and extras are combined, EXTRAS is spread last and would win if both set the same
 * key. Espresso lists its sizes itself, because its second price is 1.1 higher and the sizes have
 * other names.
 */
export const HOT_DRINKS: Shelf = {
  name: "Kaffee & Tee",
  color: "#d9bfa6",
  things: [cup(COFFEE), latte, toGo],
  goods: [
    drink("Café Crème", 2.9, cup(COFFEE), { ...twoSizes("Café Crème", 2.9), ...EXTRAS }),
    drink("Espresso", 2.4, cup(COFFEE, "#f3ede4"), sizes("Espresso", ["einfach", 2.4], ["doppelt", 3.5])),
    drink("Cappuccino", 3.5, cappuccino, { ...twoSizes("Cappuccino", 3.5), ...EXTRAS }),
    drink("Milchkaffee", 3.8, cup("#b98a5e", "#f2d3b8", FOAM), EXTRAS),
    drink("Latte Macchiato", 3.9, latte, EXTRAS),
    drink("Flat White", 3.9, cup(MILK_COFFEE, "#cfe0e4", "#f3dfc4"), EXTRAS),
    drink("Filterkaffee Kännchen", 4.9, cup(COFFEE, "#e7eef4")),
  ],
  shelves: [
    {
      name: "Tee & Kakao",
      color: "#d5e0c8",
      things: [teaGlass("#c8752a"), glass(["#6b4023", "#7d4c2a"], "cream")],
      goods: [
        drink("Earl Grey", 2.9, teaGlass("#a9571f")),
        drink("Darjeeling", 2.9, teaGlass("#c8752a")),
        drink("Pfefferminztee", 2.9, teaGlass("#b9b24a")),
        drink("Früchtetee", 2.9, teaGlass("#b52f45")),
        drink("Kamillentee", 2.9, teaGlass("#e3bf4f")),
        drink("Heiße Schokolade", 3.6, glass(["#6b4023", "#7d4c2a"], "cream"), options("Sahnehaube", "Hafermilch")),
        drink("Chai Latte", 3.9, glass(["#fff6e6", "#dcae78"])),
      ],
    },
  ],
};

/**
 * Every bottle spreads DEPOSIT and adds its own stock; drinks served in a glass have neither.
 * Stock goes down to -2 here, so it can't be taken as zero or more.
 */
export const COLD_DRINKS: Shelf = {
  name: "Kaltgetränke",
  color: "#cfe2ee",
  things: [
    bottle("#cfe8f4", "#2f7fb8", "#2f7fb8"),
    glass(["#f7b733", "#f28a2e"], "straw"),
    glass(["#fff", "#b98a5e"], "ice"),
  ],
  goods: [
    drink("Mineralwasser 0,5 l", 2.2, bottle("#cfe8f4", "#2f7fb8", "#2f7fb8"), { ...DEPOSIT, stock: 36 }),
    drink("Stilles Wasser 0,5 l", 2.2, bottle("#dff0f6", "#6bb3c9", "#eef6f9"), { ...DEPOSIT, stock: 30 }),
    drink("Cola 0,33 l", 2.6, bottle("#5a2b16", "#d8382f", "#d8382f"), { ...DEPOSIT, stock: 22 }),
    drink("Orangenlimo 0,33 l", 2.6, bottle("#f2992e", "#fff1d0", "#f2992e"), { ...DEPOSIT, stock: 18 }),
    drink("Apfelschorle 0,5 l", 2.7, bottle("#e9c65a", "#6da544", "#6da544"), { ...DEPOSIT, stock: -2 }),
    drink("Rhabarberschorle 0,5 l", 2.9, bottle("#f0a3ae", "#c9455a", "#c9455a"), { ...DEPOSIT, stock: 12 }),
    drink(
      "Orangensaft frisch gepresst",
      4.2,
      glass(["#f7b733", "#f28a2e"], "straw"),
      sizes("Orangensaft", ["0,2 l", 4.2], ["0,4 l", 6.9]),
    ),
    drink("Hausgemachter Eistee", 3.6, glass(["#d98a3a", "#b9612a"], "straw")),
    drink("Eiskaffee", 4.9, glass(["#fff4e2", "#a9713f"], "cream")),
    drink("Cold Brew", 3.9, glass(["#5a3119", "#3a2113"], "ice")),
  ],
};
