/*
 * Draws food and packaged goods around 0,0 as strings of SVG markup, painted from back to front in
 * the order of each list. Colour lists decide how many fillings, pieces or scoops appear, or are
 * repeated in turn over fixed spots. Where parts have to be turned, they are drawn around 0,0
 * first and then handed to place, which turns them about that point. Nothing here is random, so
 * equal arguments give equal markup.
 */
import { box, ellipse, line, path, place, type Svg, shade, shadow, sprinkle } from "./shapes";

/** Half a roll on top, half below, and what is between them from the top down. */
export function sandwich(crust: string, fillings: readonly string[]): Svg {
  // Each filling lifts the upper half by 5 and moves the lowest filling down by 4, so the stack
  // grows both ways. Two fillings give a top of -2 and start at -2 and 7; three give -7 and start
  // at -7, 2 and 11, still above the lower half at 13.
  const top = 8 - fillings.length * 5;
  return [
    shadow(36, 54),
    path("M-50 16H50C52 30 40 34 0 34S-52 30 -50 16Z", shade(crust, -0.08)),
    box(-50, 13, 100, 5, 2, "#f8e6c0"),
    ...fillings.map((color, index) => {
      // Steps of 9 let the wavy lower edge of one filling hang over the next place, where the
      // later filling is painted on top of it.
      const y = top + index * 9;
      // Each T mirrors the control point before it, so one Q sets the whole wave. The end of the
      // path closes the strip four units above y, where the upper half, painted later, covers the
      // first one.
      return path(
        `M-55 ${y}Q-44 ${y + 13} -33 ${y + 5}T-11 ${y + 5}T11 ${y + 5}T33 ${y + 5}T55 ${y}V${y - 4}H-55Z`,
        color,
      );
    }),
    path(`M-52 ${top}C-54 ${top - 26} -28 ${top - 38} 0 ${top - 38}S54 ${top - 26} 52 ${top}Z`, crust),
    ellipse(-16, top - 26, 20, 6, "#fff", { opacity: 0.28 }),
    place(
      4,
      top - 20,
      sprinkle(12, 34, 10, (x, y) => ellipse(x, y, 2.2, 1.2, "#fbe9bd")),
    ),
  ].join("");
}

/**
 * Six fixed spots take the topping colours in turn: one colour fills all six, three colours appear
 * twice each. At least one is needed, since the remainder of a division by zero finds no colour.
 */
export function pizza(base: string, toppings: readonly string[]): Svg {
  // The base is outlined in its own colour, which rounds its corners and leaves a rim around the
  // cheese. The crust is painted after both and hides their upper edges.
  return [
    shadow(38, 54),
    path("M-54 -22L54 -22L0 40Z", base, { stroke: base, strokeWidth: 8, strokeLinejoin: "round" }),
    path("M-46 -18H46L0 33Z", "#ffcf5c"),
    box(-62, -34, 124, 18, 9, "#c98037") + box(-56, -33, 112, 7, 3.5, "#e2a55c"),
    ...[
      [-26, -8],
      [4, -10],
      [28, -7],
      [-8, 6],
      [12, 8],
      [0, 21],
    ].map(([x, y], index) => ellipse(x!, y!, 7, 5.6, toppings[index % toppings.length]!)),
  ].join("");
}

/**
 * Every colour in pieces gets four pieces, so three colours make twelve. An empty list leaves just
 * the content. The spread of 40 by 10 is smaller than the content's 50 by 14, which keeps the
 * pieces off the rim.
 */
export function bowl(content: string, china: string, pieces: readonly string[]): Svg {
  return [
    ellipse(0, 36, 44, 8, "#3b1f0a", { opacity: 0.16 }),
    path("M-56 -10C-52 24 -28 36 0 36S52 24 56 -10Z", china),
    path("M20 34C44 26 54 10 56 -10H42C40 12 34 26 20 34Z", "#000", { opacity: 0.08 }),
    ellipse(0, -10, 56, 17, shade(china, -0.12)),
    ellipse(0, -10, 50, 14, content),
    place(
      0,
      -12,
      sprinkle(pieces.length * 4, 40, 10, (x, y, index) => ellipse(x, y, 6.5, 4.4, pieces[index % pieces.length]!)),
    ),
  ].join("");
}

export const egg = (): Svg =>
  [
    ellipse(0, 40, 30, 6, "#3b1f0a", { opacity: 0.16 }),
    path("M-20 6C-20 28 -10 32 -6 34L-14 40H14L6 34C10 32 20 28 20 6Z", "#7fb4cf"),
    path("M-21 8C-24 -22 -10 -40 0 -40S24 -22 21 8Q0 16 -21 8Z", "#f3cfa4"),
    ellipse(-7, -16, 5, 10, "#fff", { opacity: 0.45 }),
  ].join("");

/**
 * The content colour serves three times: lightened as the glass wall, plain as the filling, and
 * plain again for the heart on the label. It has to be "#rrggbb" for shade.
 */
export function jar(content: string, lid: string): Svg {
  return [
    ellipse(0, 42, 38, 7, "#3b1f0a", { opacity: 0.16 }),
    box(-32, -22, 64, 64, 12, shade(content, 0.25)),
    box(-28, -16, 56, 54, 9, content),
    box(-22, 0, 44, 26, 4, "#fffaf0") + path("M-9 13C-14 4 -3 1 0 8C3 1 14 4 9 13L0 21Z", content),
    path("M-36 -20Q-32 -40 -28 -40H28Q32 -40 36 -20L27 -24L18 -19L9 -24L0 -19L-9 -24L-18 -19L-27 -24Z", lid),
    ...[-18, 0, 18].map((x) => ellipse(x, -32, 3, 3, "#fff", { opacity: 0.6 })),
    line("M-24 -10V32", "#fff", 3.5, { opacity: 0.4 }),
  ].join("");
}

export function bag(color: string, content: string): Svg {
  // Each bean is drawn at 0,0 and then placed, so it turns about its own centre, 40 degrees
  // further than the one before. The scale of 1 is passed just to reach the angle.
  return [
    ellipse(0, 44, 36, 6, "#3b1f0a", { opacity: 0.16 }),
    path("M-30 -34L-34 38Q-34 44 -28 44H28Q34 44 34 38L30 -34Z", color),
    path("M16 -34H30L34 38Q34 44 28 44H18Z", "#000", { opacity: 0.1 }),
    box(-31, -46, 62, 14, 3, shade(color, -0.22)),
    box(-22, -14, 44, 40, 5, "#fff8ea"),
    place(
      0,
      6,
      sprinkle(7, 14, 12, (x, y, index) =>
        place(
          x,
          y,
          ellipse(0, 0, 4.8, 3.2, content) + line("M-3 0Q0 1.5 3 0", "#fff", 0.8, { opacity: 0.6 }),
          1,
          index * 40,
        ),
      ),
    ),
  ].join("");
}

/**
 * Takes one to three scoops. A fourth finds no spot and an empty list no first colour, and both
 * throw.
 */
export function iceCream(scoops: readonly string[]): Svg {
  return [
    path("M-25 2H25L2 54Q0 57 -2 54Z", "#d9954a"),
    line("M-16 4L8 40M-2 4L13 28M16 4L-8 40M2 4L-13 28", "#b06f2c", 2),
    ...scoops.map((color, index) => {
      // A single scoop takes the third, middle spot and is lowered from -30 to -12 to sit on the
      // cone. Two stand side by side, and a third is painted last, on top of them.
      const [x, y] = [
        [-15, -8],
        [15, -8],
        [0, -30],
      ][scoops.length === 1 ? 2 : index]!;
      const lowered = scoops.length === 1 ? 18 : 0;
      return (
        ellipse(x!, y! + lowered, 20, 19, color) + ellipse(x! - 6, y! + lowered - 8, 6, 4, "#fff", { opacity: 0.45 })
      );
    }),
    path("M-30 2Q-20 10 -10 4T10 4T30 2V-2H-30Z", shade(scoops[0]!, -0.06)),
  ].join("");
}

/**
 * The sausage is 120 long and the dough 88, so 16 units show at each end. Both are turned by -8
 * about the same point; change the angles together.
 */
export const sausageRoll = (): Svg =>
  [
    shadow(30, 56),
    place(0, 0, box(-60, -9, 120, 22, 11, "#a33d27") + ellipse(-30, -3, 20, 3, "#fff", { opacity: 0.25 }), 1, -8),
    place(
      0,
      0,
      box(-44, -20, 88, 42, 20, "#b56a26") +
        box(-43, -21, 86, 38, 19, "#d98f41") +
        [-26, -9, 8, 25].map((x) => line(`M${x} -20L${x + 9} 16`, "#a95f20", 3)).join(""),
      1,
      -8,
    ),
  ].join("");

/**
 * The two ribbons cross at 20,0, which is also where the bow starts. Moving the upright ribbon
 * means moving the bow with it.
 */
export const giftCard = (): Svg =>
  [
    shadow(34, 56),
    place(
      0,
      -2,
      box(-56, -34, 112, 68, 9, "#c84a55") +
        box(-56, -6, 112, 12, 0, "#ffe3a3") +
        box(14, -34, 12, 68, 0, "#ffe3a3") +
        path("M20 0C2 -22 -4 -6 20 0C44 -22 48 -4 20 0C8 16 4 16 20 0C34 18 40 14 20 0Z", "#ffd06b"),
      1,
      -6,
    ),
  ].join("");
