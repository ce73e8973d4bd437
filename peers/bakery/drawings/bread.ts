/*
 * Draws breads and rolls as SVG fragments around the origin, coloured by the crust passed in. Each
 * drawing is a list of shapes joined into one string, and SVG paints in that order: shadow first,
 * then a darker body, the crust, highlights, and cuts or toppings last. Moving an entry therefore
 * changes what covers what. Toppings share one table of grain sizes, and cuts one helper.
 */
import { box, ellipse, line, path, place, type Svg, shade, shadow, sprinkle } from "./shapes";

export type Topping = "flour" | "poppy" | "sesame" | "pumpkin" | "sunflower" | "oats" | "cheese" | "salt";

/**
 * `rx` and `ry` are the half axes of a single grain, `count` the number strewn over a bread
 * whatever its size.
 */
const SEEDS: Record<Topping, { color: string; rx: number; ry: number; count: number }> = {
  flour: { color: "#fff8ea", rx: 5, ry: 2.6, count: 22 },
  poppy: { color: "#2d2a33", rx: 1.3, ry: 1.3, count: 60 },
  sesame: { color: "#fbe9bd", rx: 2.3, ry: 1.3, count: 40 },
  pumpkin: { color: "#7c8f3a", rx: 3.6, ry: 1.9, count: 26 },
  sunflower: { color: "#d9cda8", rx: 3.2, ry: 1.5, count: 30 },
  oats: { color: "#f1dcae", rx: 3.4, ry: 2, count: 34 },
  cheese: { color: "#ffc94d", rx: 8, ry: 4.5, count: 16 },
  salt: { color: "#ffffff", rx: 1.8, ry: 1.5, count: 16 },
};

/**
 * `rx` and `ry` here are the area to cover; the size of a grain comes from the table.
 */
function seeds(topping: Topping, rx: number, ry: number): Svg {
  const { color, count, ...size } = SEEDS[topping];
  // Flour lets the crust show through.
  const opacity = topping === "flour" ? 0.5 : 0.95;
  // Each grain turns about its own centre by an angle taken from its index: 0, 47, 94, 141, then
  // 188 - 180 = 8 degrees. They look scattered without a random number.
  return sprinkle(count, rx, ry, (x, y, index) =>
    ellipse(x, y, size.rx, size.ry, color, { opacity, transform: `rotate(${(index * 47) % 180} ${x} ${y})` }),
  );
}

/**
 * A lens from -length to +length, so `length` is half the cut. The curves reach half their control
 * points, 4.5 up and 3.5 down, which makes it 8 thick in the middle.
 */
const cut = (x: number, y: number, length: number, degrees: number, color: string) =>
  place(x, y, path(`M${-length} 0Q0 -9 ${length} 0Q0 7 ${-length} 0Z`, color), 1, degrees);

export function loaf(crust: string, topping?: Topping): Svg {
  const light = shade(crust, 0.45);
  // The darker body reaches lower than the crust and remains visible as a shaded edge. Outer cuts
  // sit slightly higher, at -6.3 for x = -32 against -4.7 for x = -10, following the curve of the
  // loaf.
  return [
    shadow(32),
    path("M-62 10C-64 -26 -34 -36 0 -36S64 -26 62 10C60 28 38 32 0 32S-60 28 -62 10Z", shade(crust, -0.18)),
    path("M-59 4C-59 -26 -32 -34 0 -34S59 -26 59 4C57 20 36 24 0 24S-57 20 -59 4Z", crust),
    path("M-46 -8C-38 -24 -18 -29 6 -29C-10 -25 -32 -18 -46 -8Z", shade(crust, 0.3), { opacity: 0.6 }),
    ...[-32, -10, 12, 34].map((x) => cut(x, -4 - Math.abs(x) / 14, 17, -62, light)),
    topping ? place(0, -6, seeds(topping, 46, 20)) : "",
  ].join("");
}

export function roundLoaf(crust: string, topping?: Topping): Svg {
  const light = shade(crust, 0.5);
  // The two cuts lie 80 degrees apart and form a cross.
  return [
    shadow(38, 52),
    ellipse(0, 3, 54, 36, shade(crust, -0.2)),
    ellipse(0, -3, 52, 34, crust),
    ellipse(-14, -16, 26, 11, shade(crust, 0.3), { opacity: 0.5 }),
    cut(0, -6, 36, -18, light),
    cut(0, -6, 30, 62, light),
    topping ? place(0, -3, seeds(topping, 42, 25)) : "",
  ].join("");
}

/** Baked in a tin; the slice in front shows its crumb. */
export function tinLoaf(crust: string, crumb: string, topping?: Topping): Svg {
  // Drawn twice, full size as crust and at 0.84 as crumb, which leaves an even rim.
  const slice = "M-24 30V-14C-34 -18 -32 -36 -14 -36H14C32 -36 34 -18 24 -14V30Z";
  // The topping goes on the loaf before the slice is drawn, so the slice hides what it overlaps.
  // It appears again on the cut face, except for flour: there, as without a topping, the crumb
  // shows pores.
  return [
    shadow(33),
    place(16, -3, path("M-24 30V-14C-34 -18 -32 -36 -14 -36H38C56 -36 58 -18 46 -14V30Z", shade(crust, -0.08))),
    topping ? place(34, -32, seeds(topping, 24, 6)) : "",
    place(-18, 2, path(slice, crust) + place(0, -2, path(slice, crumb), 0.84)),
    place(
      -18,
      0,
      topping && topping !== "flour"
        ? seeds(topping, 14, 20)
        : sprinkle(14, 15, 22, (x, y) => ellipse(x, y, 1.6, 1.2, shade(crumb, -0.15))),
    ),
  ].join("");
}

export function baguette(crust: string): Svg {
  // The bread is drawn level and tilted as a whole, so the cuts keep their place on it. The shadow
  // stays outside and remains level.
  return [
    shadow(30, 60),
    place(
      0,
      0,
      [
        box(-70, -13, 140, 28, 14, shade(crust, -0.16)),
        box(-69, -14, 138, 25, 12.5, crust),
        ...[-46, -23, 0, 23, 46].map((x) => cut(x, -3, 14, -24, shade(crust, 0.5))),
      ].join(""),
      0.98,
      -20,
    ),
  ].join("");
}

export function plait(crust: string, topping?: Topping): Svg {
  // Drawn around the origin, so that it tilts about its own middle before it moves to x.
  const strand = (x: number, degrees: number) =>
    place(
      x,
      0,
      ellipse(0, 0, 23, 13, shade(crust, -0.14)) +
        ellipse(-1, -2, 21, 10.5, crust) +
        ellipse(-5, -5, 10, 3, "#fff", { opacity: 0.25 }),
      1,
      degrees,
    );
  // Strands alternate between leaning right and left, the second of a pair shifted by 11, half the
  // spacing of 22. The last one moves by only 4, to 48, or it would stick out at the end.
  return [
    shadow(28),
    ...[-44, -22, 0, 22, 44].flatMap((x, index) => [
      place(0, 8, strand(x, 36), 1),
      place(0, -8, strand(x + (index < 4 ? 11 : 4), -36), 1),
    ]),
    topping ? seeds(topping, 52, 15) : "",
  ].join("");
}

export function roll(crust: string, topping?: Topping): Svg {
  // A topping takes the place of the cut.
  return [
    shadow(28, 46),
    ellipse(0, 2, 48, 29, shade(crust, -0.18)),
    ellipse(0, -3, 46, 27, crust),
    ellipse(-15, -14, 20, 7, shade(crust, 0.4), { opacity: 0.55 }),
    topping ? place(0, -4, seeds(topping, 37, 19)) : cut(0, -5, 40, -4, shade(crust, 0.55)),
  ].join("");
}

export function pretzel(crust = "#9a4f1c", topping: Topping = "salt"): Svg {
  // One open stroke, drawn first 17 wide in a dark tone and then 14 wide in the crust colour,
  // which leaves an edge of 1.5 on both sides.
  const d =
    "M-27 27C-8 15 8 2 23 -14C42 -34 66 -20 58 5C51 30 22 38 0 38S-51 30 -58 5C-66 -20 -42 -34 -23 -14C-8 2 8 15 27 27";
  // The grains have fixed places along the strand, since strewn ones would fall into the holes.
  // Any topping but cheese is drawn as white salt.
  return [
    shadow(46, 50),
    line(d, shade(crust, -0.25), 17),
    line(d, crust, 14),
    line("M-34 32C-14 39 14 39 34 32", shade(crust, 0.1), 17),
    line("M-24 35C-8 38 8 38 24 35", "#f6dfb4", 5),
    line("M40 -22C50 -24 56 -16 54 -4M-40 -22C-50 -24 -56 -16 -54 -4", "#fff", 3, { opacity: 0.3 }),
    ...[
      [-50, 8],
      [50, 10],
      [-32, -18],
      [33, -19],
      [-8, 6],
      [10, 8],
      [-42, 22],
      [42, 24],
      [2, -1],
      [57, -8],
      [-57, -6],
    ].map(([x, y]) => (topping === "cheese" ? ellipse(x!, y!, 7, 5, "#ffc94d") : box(x! - 2, y! - 2, 4, 4, 1, "#fff"))),
  ].join("");
}

export function croissant(crust = "#d98a3a", filling?: string): Svg {
  // The filling comes before the ridges, so they run across it. A ridge is bent outwards and
  // shorter towards the tips: x = 38 runs from (30.4, -23.5) to (36.1, 7.75), x = 17 from (13.6,
  // -28.75) to (16.15, 5.125).
  return [
    shadow(30, 54),
    path(
      "M-64 24C-66 -14 -34 -36 0 -36S66 -14 64 24C62 32 54 32 48 24C36 10 20 8 0 8S-36 10 -48 24C-54 32 -62 32 -64 24Z",
      shade(crust, -0.2),
    ),
    path("M-61 18C-61 -14 -32 -33 0 -33S61 -14 61 18C46 2 24 1 0 1S-46 2 -61 18Z", crust),
    filling ? line("M-34 4C-14 0 14 0 34 4", filling, 7) : "",
    ...[-38, -17, 17, 38].map((x) =>
      line(
        `M${x * 0.8} -${33 - Math.abs(x) / 4}Q${x * 1.25} -14 ${x * 0.95} ${3 + Math.abs(x) / 8}`,
        shade(crust, -0.28),
        2.6,
      ),
    ),
    line("M-10 -27C-4 -29 4 -29 10 -27M-34 -20L-28 -24M28 -24L34 -20", "#fff", 3.4, { opacity: 0.45 }),
  ].join("");
}
