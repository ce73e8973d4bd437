/*
 * Lists cakes, tortes and sweet pastries with prices and drawings, built once when the module
 * loads. Drawings that appear in several places are made first and kept in constants, which the
 * shelves below then use for their own pictures and for their goods. Details such as stock or
 * sizes are passed as a last argument where a good needs them.
 */
import { croissant, plait } from "../drawings/bread";
import { berliner, cakeSlice, cookie, donut, muffin, pastry, snail, traySlice, wholeCake } from "../drawings/cakes";
import { food, type Shelf, sizes } from "./shelf";

/**
 * Also the icing of the chocolate donut further down, so a new tone changes more than the layers
 * of the tortes.
 */
const CHOCOLATE = "#5a3119";
const CREAM = "#fff3ea";
/**
 * The common base of all the tray cakes; they differ in filling, top and fruit.
 */
const DOUGH = "#e9bf7c";

/**
 * Layers are given as a list of colours, and a colour may come up again, as chocolate and cream do
 * here. The constant has to stand above the shelves, which read it as soon as they are built.
 */
const blackForest = cakeSlice([CHOCOLATE, CREAM, CHOCOLATE, CREAM], "#fff8f2", "cherry");
const cheesecake = cakeSlice(["#fff0c2", "#fbe6ac", "#dcae62"], "#f0c56a");
/**
 * Shared by both sweet shelves and the strawberry donut, so the three always show the same
 * picture.
 */
const donutWithSprinkles = donut("#dc9a4a", "#f08fb0", ["#fff", "#7fd0e8", "#ffd85a"]);

/** By the slice, or the whole cake for a party. */
const slices = (name: string, price: number, slice: string, whole: string) =>
  sizes(name, ["Stück", price, slice], ["ganz (12 Stück)", price * 12 - 4, whole]);

/**
 * All goods lie on the inner shelves. The Black Forest cake is the one sold in two sizes through
 * slices: a piece at 4.4, or a whole cake at twelve pieces less 4, so 52.8 less 4, which is 48.8.
 * Each size brings its own drawing. The price is written in food and again in slices, so keep the
 * two equal. A stock of 0 is used on purpose-made data here too, beside goods that state no stock
 * at all.
 */
export const CAKES: Shelf = {
  name: "Kuchen & Torten",
  color: "#f3cfc4",
  things: [blackForest, wholeCake("#f9e6ec", "#f4a9bd", "strawberry"), cheesecake],
  shelves: [
    {
      name: "Torten",
      color: "#f6d5d9",
      things: [blackForest, wholeCake("#f0d4b4", "#8c4a2a", "cherry")],
      goods: [
        food(
          "Schwarzwälder Kirsch",
          4.4,
          blackForest,
          slices("Schwarzwälder Kirsch", 4.4, blackForest, wholeCake("#6b3d22", "#fff3ea", "cherry")),
        ),
        food("Erdbeertorte", 4.2, cakeSlice(["#f4a9bd", CREAM, "#f0c98a"], "#f7b8c8", "strawberry"), { stock: 7 }),
        food("Himbeer-Joghurt", 4.2, cakeSlice([CREAM, "#f29ab5", "#f0d3a0"], "#e96b93", "raspberry"), { stock: 0 }),
        food("Nusstorte", 4.1, cakeSlice(["#b98350", CREAM, "#b98350", CREAM], "#d9b083", "nut")),
        food("Sachertorte", 4.3, cakeSlice([CHOCOLATE, "#e08a3a", CHOCOLATE], "#3f2113")),
        food("Geburtstagstorte", 48, wholeCake("#f9e6ec", "#f4a9bd", "strawberry"), { stock: 2 }),
      ],
    },
    {
      name: "Blechkuchen",
      color: "#f2dcb6",
      things: [traySlice(DOUGH, "#f3d59a", "#e9c27a", "plum"), traySlice(DOUGH, "#f6e3b4", "#e3ad5e")],
      goods: [
        food("Streuselkuchen", 2.6, traySlice(DOUGH, "#f6e3b4", "#e3ad5e")),
        food("Zwetschgenkuchen", 2.9, traySlice(DOUGH, "#f3d59a", "#e9c27a", "plum")),
        food("Apfelkuchen", 2.9, traySlice(DOUGH, "#f7dfa0", "#f0c878", "apple")),
        food("Butterkuchen", 2.5, traySlice(DOUGH, "#f9e5b0", "#f3cf83", "nut")),
        food("Bienenstich", 3.1, traySlice(DOUGH, "#fff6da", "#cf8b3e")),
        food("Käsekuchen", 3.4, cheesecake, { stock: 11 }),
        food("Kirsch-Streusel", 2.9, traySlice(DOUGH, "#c9455a", "#e3ad5e")),
      ],
    },
  ],
};

/**
 * Holds everyday pastries directly and the muffins and cookies on an inner shelf. The two Berliner
 * are separate goods, not sizes of one, so each has its own price, and just the plain one states a
 * stock. The third argument of cookie is left out for one cookie and given for the other two.
 */
export const SWEETS: Shelf = {
  name: "Süßes Gebäck",
  color: "#f7dcc9",
  things: [croissant(), donutWithSprinkles, muffin("#c98a45", "#d8e4ee", "blueberry")],
  goods: [
    food("Buttercroissant", 1.6, croissant()),
    food("Schokocroissant", 2.1, croissant("#cf8433", "#4a2a18")),
    food("Nusszopf", 2.6, plait("#b9783a", "sunflower")),
    food("Zimtschnecke", 2.5, snail("#d9974a", "#8a4a1e")),
    food("Nussschnecke", 2.5, snail("#cf9450", "#6e4526")),
    food("Aprikosenplunder", 2.6, pastry("#dd9c48", "#f6d35e", "apricot")),
    food("Kirschplunder", 2.6, pastry("#dd9c48", "#f6e3b4", "cherry")),
    food("Puddingplunder", 2.5, pastry("#dd9c48", "#f9dc73")),
    food("Berliner", 1.7, berliner("#fffdf8"), { stock: 24 }),
    food("Berliner mit Eierlikör", 2.2, berliner("#f7dc7a", "#f0c94a")),
  ],
  shelves: [
    {
      name: "Muffins & Cookies",
      color: "#e6dcee",
      things: [muffin("#6b3d22", "#f0c9a0", "chips"), cookie("#d9a35a", "#4a2a18"), donutWithSprinkles],
      goods: [
        food("Blaubeermuffin", 2.4, muffin("#c98a45", "#d8e4ee", "blueberry")),
        food("Schokomuffin", 2.4, muffin("#6b3d22", "#f0c9a0", "chips")),
        food("Cupcake Kirsch", 3.2, muffin("#e4b068", "#f3b7c5", "cream"), { stock: 6 }),
        food("Donut Erdbeere", 1.9, donutWithSprinkles),
        food("Donut Schoko", 1.9, donut("#dc9a4a", CHOCOLATE)),
        food("Chocolate Chip Cookie", 1.8, cookie("#d9a35a", "#4a2a18")),
        food("Haferkeks", 1.5, cookie("#c99452", "#f1dcae", 20)),
        food("Doppelschoko-Cookie", 1.9, cookie("#5f3a22", "#f7ead6", 10)),
      ],
    },
  ],
};
