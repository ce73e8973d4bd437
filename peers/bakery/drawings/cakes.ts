/*
 * Draws cakes and sweet pastries as SVG fragments around the origin, from colours and an optional
 * fruit. As each fragment is a joined list painted from first to last, shadows and bodies come
 * before glaze, and decoration mostly comes at the end. Small fruits come from one helper that the
 * larger drawings place and scale, so a change to a fruit shows on all the cakes that carry it.
 */
import { box, ellipse, line, path, place, type Svg, shade, shadow, sprinkle } from "./shapes";

export type Fruit = "cherry" | "strawberry" | "blueberry" | "plum" | "apple" | "raspberry" | "apricot" | "nut";

/**
 * Each fruit is drawn around its own origin, so scaling leaves its centre at x, y.
 */
function fruit(kind: Fruit, x: number, y: number, scale = 1): Svg {
  // The record type demands a drawing for each `Fruit`, so a new kind does not compile until it
  // has one here.
  const shapes: Record<Fruit, Svg> = {
    cherry: ellipse(0, 0, 6, 6, "#b3122f") + ellipse(-2, -2, 1.8, 1.4, "#fff", { opacity: 0.7 }),
    strawberry:
      path("M-6 -4Q0 -8 6 -4Q6 5 0 9Q-6 5 -6 -4Z", "#dd2f3f") +
      path("M-5 -5L0 -9L5 -5L0 -3Z", "#4f9a3d") +
      ellipse(-2, 1, 0.8, 1, "#ffe39a") +
      ellipse(2, 3, 0.8, 1, "#ffe39a"),
    blueberry: ellipse(0, 0, 4.6, 4.6, "#3d4a86") + ellipse(-1, -1.5, 1.6, 1.2, "#b8c3ee", { opacity: 0.8 }),
    plum: ellipse(0, 0, 8, 5, "#4d2550") + ellipse(0, 0.5, 5.4, 3, "#e0a243"),
    apple: path("M-9 3Q0 -9 9 3Q0 6 -9 3Z", "#f4dd92") + line("M-9 3Q0 -9 9 3", "#c8473a", 1.6),
    raspberry:
      ellipse(0, 0, 5, 5.4, "#d33a63") + ellipse(-1.5, -1.5, 1.5, 1.5, "#f08aa6") + ellipse(2, 1, 1.4, 1.4, "#f08aa6"),
    apricot: ellipse(0, 0, 7, 5.4, "#f39a2f") + ellipse(-1, -1.4, 3.6, 1.8, "#ffc873"),
    nut: ellipse(0, 0, 5, 3.6, "#a56a35") + line("M-4 0Q0 -2 4 0", "#7b4a20", 1),
  };
  return place(x, y, shapes[kind], scale);
}

/** Seen from the side: layers from the top down. */
export function cakeSlice(layers: readonly string[], icing: string, topping?: Fruit): Svg {
  // Three layers are 15.33 high each and start at -14, 1.33 and 16.67, ending at 32.
  const height = 46 / layers.length;
  // The bands are plain boxes wider than the slice, and the clip path gives them the slanting top
  // and rounded bottom. Each band is 1 higher than its share, so no gap shows between two layers.
  // The icing is painted over the clipped bands and hides their upper edge.
  return [
    shadow(36, 56),
    `<clipPath id="s"><path d="M-56 -10L56 -18V30Q56 34 50 34L-50 34Q-56 34 -56 30Z"/></clipPath>`,
    `<g clip-path="url(#s)">${layers.map((color, index) => box(-60, -14 + index * height, 120, height + 1, 0, color)).join("")}</g>`,
    path("M-56 -8L34 -38Q56 -40 56 -16L-56 -8Z", icing),
    path("M-56 -9L56 -18V-9Q50 -2 44 -8T30 -7T14 -6T-2 -4T-18 -3T-34 -1T-56 -2Z", icing),
    path("M-56 -8L34 -38Q46 -39 52 -31L-40 -10Z", "#fff", { opacity: 0.2 }),
    topping ? ellipse(24, -32, 11, 6, shade(icing, 0.5)) + fruit(topping, 24, -38, 1.35) : "",
  ].join("");
}

export function wholeCake(side: string, icing: string, topping: Fruit): Svg {
  // The plate comes first and the icing after the side, so that its drips hang over it. The three
  // smaller fruits at the end stand further back, the middle one furthest at -26.
  return [
    shadow(38, 66),
    ellipse(0, 32, 66, 12, "#f5f7fa") + ellipse(0, 30, 60, 9, "#dfe5ea"),
    path("M-54 -14V22Q-54 36 0 36T54 22V-14Z", side),
    path("M-54 2Q-54 16 0 16T54 2V8Q54 22 0 22T-54 8Z", shade(side, 0.45), { opacity: 0.8 }),
    path("M-54 -14Q-54 -30 0 -30T54 -14V-6Q48 4 41 -2T27 2T12 5T-4 5T-19 3T-33 0T-46 -3T-54 -8Z", icing),
    ellipse(0, -15, 53, 14.5, shade(icing, 0.25)),
    ...[-42, -25, 0, 25, 42].map((x) => {
      // Follows the front rim: -7 in the middle, about -11.5 at x = 25 and -14.6 at x = 42. A
      // divisor of 44, just above the outermost 42, keeps the lift positive.
      const y = -15 + (1 - Math.abs(x) / 44) * 8;
      return ellipse(x, y, 8, 5, "#fffaf0") + fruit(topping, x, y - 6);
    }),
    ...[-26, 0, 26].map((x) => fruit(topping, x, -26 + Math.abs(x) / 12, 0.8)),
  ].join("");
}

/** A piece from the tray. */
export function traySlice(dough: string, filling: string, top: string, topping?: Fruit): Svg {
  // Three visible faces: the slanted top, the darker right side and the front. The filling covers
  // only the upper 18 of the front's 38, and the dripping edge of the top goes over it. With a
  // fruit, seven pieces lie in two staggered rows; without one, crumbs in alternating light and
  // dark tones cover the top.
  return [
    shadow(34, 58),
    path("M-54 -8L-34 -30H54L44 -8Z", top),
    path("M44 -8L54 -30V8L44 30Z", shade(dough, -0.2)),
    box(-54, -8, 98, 38, 4, dough),
    box(-54, -8, 98, 18, 3, filling),
    path("M-54 -8H44V0Q36 6 28 1T12 2T-4 1T-20 3T-36 1T-54 2Z", top),
    topping
      ? [
          [-34, -16],
          [-10, -17],
          [14, -16],
          [36, -17],
          [-20, -25],
          [6, -26],
          [30, -25],
        ]
          .map(([x, y]) => fruit(topping, x!, y!, 1.05))
          .join("")
      : place(
          0,
          -18,
          sprinkle(34, 44, 10, (x, y, index) =>
            ellipse(x, y, 4.4, 3, index % 2 ? shade(top, 0.35) : shade(top, -0.16)),
          ),
        ),
  ].join("");
}

export function muffin(dome: string, cup: string, topping?: Fruit | "chips" | "cream"): Svg {
  // Called last in the list below, so that it lies on the dome. The two special toppings are dealt
  // with first, which leaves only a fruit or nothing for the final case.
  const decoration = () => {
    if (topping === "chips")
      return place(
        0,
        -14,
        sprinkle(15, 32, 15, (x, y) => ellipse(x, y, 3, 2.4, "#4a2a18")),
      );
    if (topping === "cream") {
      // Three rings of cream narrow from 30 to 21 to 12 as they rise, with a cherry on the tip.
      return (
        ellipse(0, -20, 30, 11, "#fff3f6") +
        ellipse(1, -30, 21, 9, "#ffe3ea") +
        ellipse(0, -38, 12, 7, "#fff3f6") +
        fruit("cherry", 0, -46)
      );
    }
    return topping
      ? place(
          0,
          -14,
          sprinkle(8, 30, 13, (x, y) => fruit(topping, x, y, 0.85)),
        )
      : "";
  };
  // The folds of the cup lean inwards like its sides: the one at x = 20 runs from 23 at the top to
  // 17 at the bottom.
  return [
    shadow(38, 34),
    path("M-34 -4H34L25 38H-25Z", cup),
    ...[-20, -7, 7, 20].map((x) => line(`M${x * 1.15} 0L${x * 0.85} 36`, shade(cup, -0.16), 2.4)),
    path("M-42 0C-50 -12 -36 -36 0 -36S50 -12 42 0C34 10 -34 10 -42 0Z", shade(dome, -0.12)),
    path("M-40 -4C-46 -14 -32 -34 0 -34S46 -14 40 -4C30 4 -30 4 -40 -4Z", dome),
    ellipse(-14, -24, 14, 5, "#fff", { opacity: 0.25 }),
    decoration(),
  ].join("");
}

export function donut(dough: string, glaze: string, sprinkles: readonly string[] = []): Svg {
  // The hole is painted after the sprinkles and covers those that land in it. Its light ellipse is
  // smaller and 2 lower than the dark one, which leaves a shadow at the upper edge. Sprinkle
  // colours repeat in turn; an empty list is skipped, since an index modulo 0 is NaN and picks no
  // colour.
  return [
    shadow(38, 48),
    ellipse(0, 4, 52, 36, shade(dough, -0.12)),
    ellipse(0, 0, 52, 34, dough),
    path(
      "M-47 -4C-46 -26 -24 -33 0 -33S46 -26 47 -4C46 8 38 4 34 12S20 14 14 18S-4 16 -12 19S-26 12 -34 11S-46 8 -47 -4Z",
      glaze,
    ),
    ellipse(-20, -21, 16, 5, "#fff", { opacity: 0.35 }),
    ...(sprinkles.length > 0
      ? [
          sprinkle(34, 40, 22, (x, y, index) =>
            place(x, y - 6, box(-3.5, -1.2, 7, 2.4, 1.2, sprinkles[index % sprinkles.length]!), 1, (index * 53) % 180),
          ),
        ]
      : []),
    ellipse(0, -3, 15, 8.5, shade(dough, -0.35)),
    ellipse(0, -1, 13, 6, "#fff6e4"),
  ].join("");
}

/** Filled, with sugar or icing on top. */
export function berliner(top: string, jam = "#b3122f"): Svg {
  // The pale band lies between the lower and upper half, and the topping covers only the upper
  // one. The jam comes last, as a spot on the band at the right.
  return [
    shadow(32, 48),
    ellipse(0, 2, 50, 30, "#a75a1e"),
    path("M-49 -2C-46 -26 -24 -30 0 -30S46 -26 49 -2C30 8 -30 8 -49 -2Z", "#c9772b"),
    path("M-49 1C-30 10 30 10 49 1L48 8C30 16 -30 16 -48 8Z", "#f6d798"),
    path("M-42 -8C-38 -26 -20 -30 0 -30S38 -26 42 -8C34 0 26 -6 16 -2S-4 -4 -14 -1S-34 0 -42 -8Z", top),
    place(
      0,
      -16,
      sprinkle(26, 30, 9, (x, y) => ellipse(x, y, 1.3, 1.3, "#fff", { opacity: 0.85 })),
    ),
    ellipse(22, 3, 5, 4, jam),
  ].join("");
}

export function snail(dough: string, filling: string): Svg {
  // The filling is a single spiral stroke, so its width stays even. The icing runs over it,
  // slightly transparent.
  return [
    shadow(34, 50),
    ellipse(0, 3, 51, 34, shade(dough, -0.2)),
    ellipse(0, 0, 51, 32, dough),
    line("M2 0C6 -8 -12 -10 -14 0S8 14 20 4S16 -22 -6 -21S-34 -6 -30 6S2 26 26 18S44 -6 36 -14", filling, 5.5),
    line("M-34 -14C-10 -4 8 -22 34 -10M-38 2C-16 12 8 -4 40 8M-28 18C-8 10 14 24 30 18", "#fffdf7", 4, {
      opacity: 0.85,
    }),
  ].join("");
}

/**
 * `count` sets the number of chips only; the ten light patches of dough below them are fixed.
 */
export function cookie(dough: string, chips: string, count = 14): Svg {
  // The shine of a chip is drawn together with it, at an offset from its centre, so it stays on
  // the chip wherever that lands.
  return [
    shadow(36, 44),
    ellipse(0, 3, 46, 34, shade(dough, -0.22)),
    ellipse(0, 0, 46, 33, dough),
    sprinkle(10, 38, 26, (x, y) => ellipse(x + 4, y + 3, 5, 2, shade(dough, 0.25), { opacity: 0.6 })),
    sprinkle(
      count,
      36,
      24,
      (x, y) => ellipse(x, y, 4.6, 3.6, chips) + ellipse(x - 1, y - 1, 1.5, 1, "#fff", { opacity: 0.35 }),
    ),
  ].join("");
}

export function pastry(dough: string, filling: string, topping?: Fruit): Svg {
  // Stroking the diamonds in their own fill colour with round joins softens the corners and widens
  // them by half the stroke, 5 for the lower and 4 for the upper. Sizes have to allow for that.
  // Without a fruit, the filling gets a patch of gloss instead.
  return [
    shadow(34, 52),
    path("M-52 -2L0 -34L52 -2L0 32Z", shade(dough, -0.2), {
      strokeLinejoin: "round",
      stroke: shade(dough, -0.2),
      strokeWidth: 10,
    }),
    path("M-52 -6L0 -36L52 -6L0 26Z", dough, { strokeLinejoin: "round", stroke: dough, strokeWidth: 8 }),
    ellipse(0, -5, 27, 16, filling),
    topping
      ? place(
          0,
          -6,
          sprinkle(6, 19, 9, (x, y) => fruit(topping, x, y, 0.95)),
        )
      : ellipse(-7, -9, 9, 4, "#fff", { opacity: 0.4 }),
    line("M-40 -12L-22 -22M22 12L38 2", "#fff", 3, { opacity: 0.4 }),
  ].join("");
}
