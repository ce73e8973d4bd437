/*
 * Lists the breads and rolls with prices, drawings and extra details, built once when the module
 * loads. Each good is made by food, and goods that belong together sit on shelves nested in a
 * larger one. A drawing is called anew for each entry, with colours that tell similar goods apart.
 */
import { baguette, croissant, loaf, plait, pretzel, roll, roundLoaf, tinLoaf } from "../drawings/bread";
import { food, type Shelf, sizes } from "./shelf";

/**
 * These crust tones are shared by several goods and shelf drawings, so a change here recolours all
 * of them. Goods with a tone of their own write it in place.
 */
const RYE = "#8a4f26";
const MIXED = "#a8642e";
const LIGHT = "#d69a4c";
const WHOLEMEAL = "#7a4a28";
/**
 * Used for the bread shelf and for its first inner shelf, which therefore look alike.
 */
const COLOR = "#ecd2a6";

/** Whole or cut in half. */
const halves = (name: string, price: number) =>
  sizes(name, ["ganz", price], ["halb", Math.round((price / 2 + 0.15) * 10) / 10]);

/**
 * This shelf has no goods of its own; they all lie on the inner shelves. Where a loaf is also sold
 * by the half, its price stands twice, in food and in halves, and both must change together. A
 * half costs half the price plus 0.15, rounded to tenths: 5.4 gives 2.7, then 2.85, then 2.9, so
 * two halves cost more than a whole loaf.
 */
export const BREAD: Shelf = {
  name: "Brot",
  color: COLOR,
  things: [loaf(MIXED, "flour"), tinLoaf(LIGHT, "#f6e3b8"), roundLoaf(RYE)],
  shelves: [
    {
      name: "Roggen & Sauerteig",
      color: COLOR,
      things: [roundLoaf(RYE), loaf(RYE, "flour")],
      goods: [
        food("Bauernbrot 1 kg", 5.4, roundLoaf(RYE, "flour"), halves("Bauernbrot", 5.4)),
        food("Roggenmischbrot 750 g", 4.6, loaf(MIXED), halves("Roggenmischbrot", 4.6)),
        food("Sauerteigkruste 1 kg", 6.2, roundLoaf("#7d4420"), halves("Sauerteigkruste", 6.2)),
        food("Holzofenbrot 1,5 kg", 8.9, loaf(RYE, "flour")),
        food("Roggenbrot pur 750 g", 4.9, tinLoaf("#6b4024", "#a67c4e")),
      ],
    },
    {
      name: "Weizen & Dinkel",
      color: "#f1dfbd",
      things: [baguette(LIGHT), tinLoaf(LIGHT, "#f9ebc8")],
      goods: [
        food("Baguette", 2.4, baguette(LIGHT)),
        food("Dinkelbrot 500 g", 4.8, loaf(LIGHT, "oats")),
        food("Toastbrot geschnitten", 3.9, tinLoaf(LIGHT, "#f9ebc8"), { stock: 9, hasBarcode: true }),
        food("Weißbrot 500 g", 3.6, loaf("#dba456")),
        food("Olivenciabatta", 3.8, baguette("#c08a48")),
        food("Hefezopf", 5.9, plait("#d48a36", "sesame"), { stock: 4 }),
      ],
    },
    {
      name: "Vollkorn & Saaten",
      color: "#dcc7a2",
      things: [tinLoaf(WHOLEMEAL, "#b98a58", "sunflower"), loaf(WHOLEMEAL, "pumpkin")],
      goods: [
        food("Sonnenblumenbrot 750 g", 5.2, tinLoaf(WHOLEMEAL, "#b98a58", "sunflower")),
        food("Kürbiskernbrot 750 g", 5.4, loaf(WHOLEMEAL, "pumpkin")),
        food("Dinkelvollkorn 500 g", 4.9, tinLoaf("#94602f", "#c99c64", "oats")),
        food("Mehrkornbrot 750 g", 5.1, loaf("#8f5b2e", "sesame")),
        food("Walnussbrot 500 g", 5.8, roundLoaf("#8f5b2e")),
      ],
    },
  ],
};

/**
 * Unlike the bread shelf, this one holds goods directly and an inner shelf besides. The pretzel
 * goods there borrow the shapes of roll, baguette and croissant in a darker brown instead of
 * having drawings of their own.
 */
export const ROLLS: Shelf = {
  name: "Brötchen",
  color: "#f3dcb0",
  things: [roll(LIGHT), roll("#b4743a", "pumpkin"), roll("#d9a050", "poppy")],
  goods: [
    food("Tafelbrötchen", 0.45, roll(LIGHT)),
    food("Mohnbrötchen", 0.75, roll("#d9a050", "poppy")),
    food("Sesambrötchen", 0.75, roll("#d39546", "sesame")),
    food("Kürbiskernbrötchen", 0.95, roll("#b4743a", "pumpkin")),
    food("Roggenbrötchen", 0.8, roll("#9a6232", "flour")),
    food("Dinkelbrötchen", 0.9, roll("#c58b48", "oats")),
    food("Käsebrötchen", 1.3, roll("#cf8a3c", "cheese")),
    food("Milchbrötchen", 0.95, roll("#e0a458")),
    food("Vollkornbrötchen", 0.95, roll("#8f5b2e", "sunflower")),
  ],
  shelves: [
    {
      name: "Laugengebäck",
      color: "#e9cdb0",
      things: [pretzel(), roll("#8a4518", "salt")],
      goods: [
        food("Laugenbrezel", 0.95, pretzel()),
        food("Käsebrezel", 1.9, pretzel("#9a4f1c", "cheese")),
        food("Laugenbrötchen", 0.95, roll("#8a4518", "salt")),
        food("Laugenstange", 1.1, baguette("#8a4518")),
        food("Laugencroissant", 1.7, croissant("#9a5220")),
      ],
    },
  ],
};
