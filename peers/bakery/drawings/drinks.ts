/*
 * Draws drinking vessels around the point 0,0 and returns each as one string of SVG markup. Each
 * exported function joins a list of pieces in painting order, from the ground shadow to the
 * highlights and steam, so moving an entry changes what covers what. Callers pass in the main
 * colours, and side tones are worked out from some of them by shade, which reads six-digit
 * "#rrggbb" only.
 */
import { box, ellipse, line, path, place, type Svg, shade, sprinkle } from "./shapes";

/**
 * Two wisps that start at height y and rise 25 units. Each "t" mirrors the curve before it, which
 * gives the S shape; steam(-24) ends at -49.
 */
const steam = (y: number) =>
  line(`M-12 ${y}q-6 -7 0 -13t0 -12M10 ${y}q-6 -7 0 -13t0 -12`, "#fff", 3.4, { opacity: 0.65 });

/** A cup on its saucer. */
export function cup(drink: string, china = "#ffffff", foam?: string): Svg {
  // The handle comes before the body, which hides its ends. An undefined or empty foam gives a
  // plain highlight on the drink instead of the foam and its pattern.
  return [
    ellipse(0, 36, 60, 10, "#3b1f0a", { opacity: 0.14 }),
    ellipse(0, 32, 56, 10, shade(china, -0.1)) +
      ellipse(0, 30, 56, 9, china) +
      ellipse(0, 30, 34, 5, shade(china, -0.08)),
    line("M38 -6C62 -10 60 20 32 16", shade(china, -0.06), 7),
    path("M-42 -14C-40 18 -26 32 0 32S40 18 42 -14Z", china),
    path("M14 31C34 24 40 8 42 -14H30C28 8 24 22 14 31Z", shade(china, -0.1)),
    ellipse(0, -14, 42, 11, shade(china, -0.12)),
    ellipse(0, -13, 37, 8.6, drink),
    foam
      ? ellipse(0, -13, 33, 7.2, foam) +
        path("M0 -8C-14 -12 -10 -19 -2 -16.5C4 -20 14 -15 0 -8Z", drink, { opacity: 0.75 })
      : ellipse(-12, -15, 12, 2.4, "#fff", { opacity: 0.25 }),
    steam(-24),
  ].join("");
}

/** A tall glass: layers from the top down. */
export function glass(layers: readonly string[], extra: "straw" | "cream" | "ice" | "none" = "none"): Svg {
  // The body is 74 high, from -32 to 42, and is shared out evenly. Two layers get 37 each and
  // start at -32 and 5; the extra unit in the box height lets neighbours overlap so that no seam
  // shows.
  const height = 74 / layers.length;
  // The straw is painted before the layers, so the drink hides its lower part; "straw" brings the
  // ice cubes too. The clip outline depends on no argument, so glasses repeated in one picture can
  // share the id "g".
  return [
    ellipse(0, 42, 34, 6, "#3b1f0a", { opacity: 0.16 }),
    extra === "straw" ? line("M6 0L20 -54L32 -58", "#e05a4e", 5) : "",
    `<clipPath id="g"><path d="M-27 -32H27L21 36Q20 42 14 42H-14Q-20 42 -21 36Z"/></clipPath>`,
    `<g clip-path="url(#g)">${layers.map((color, index) => box(-30, -32 + index * height, 60, height + 1, 0, color)).join("")}</g>`,
    extra === "ice" || extra === "straw"
      ? [
          [-10, -14, 12],
          [8, -6, -18],
          [-4, 6, 30],
        ]
          .map(([x, y, turn]) => place(x!, y!, box(-7, -7, 14, 14, 3, "#fff", { opacity: 0.45 }), 1, turn))
          .join("")
      : "",
    extra === "cream"
      ? ellipse(0, -33, 27, 9, "#fffaf2") +
        ellipse(2, -42, 18, 8, "#fff") +
        ellipse(0, -49, 9, 5, "#fffaf2") +
        sprinkle(9, 16, 7, (x, y) => ellipse(x, y - 40, 1.5, 1.2, "#5a3119"))
      : "",
    path("M-29 -36H29L23 36Q22 44 14 44H-14Q-22 44 -23 36Z", "#fff", { opacity: 0.22 }),
    line("M-19 -24L-15 30", "#fff", 5, { opacity: 0.5 }),
  ].join("");
}

/**
 * The sleeve follows the slant of the cup's sides. The lid is painted last and reaches down to
 * -29, just over the cup's upper edge at -30.
 */
export function paperCup(color: string, sleeve: string): Svg {
  return [
    ellipse(0, 42, 32, 6, "#3b1f0a", { opacity: 0.16 }),
    path("M-28 -30H28L21 42H-21Z", color),
    path("M-26 -10H26L23 20H-23Z", sleeve),
    path("M14 -30H28L21 42H12Z", "#000", { opacity: 0.08 }),
    ellipse(0, 5, 9, 9, shade(sleeve, 0.6)) + path("M-4 5Q0 -3 4 5Q0 10 -4 5Z", sleeve),
    box(-32, -38, 64, 9, 4, "#4b3527") + box(-26, -45, 52, 9, 4, "#5d4535"),
  ].join("");
}

/**
 * With isGlass the drink's colour is darkened by a fifth; outline, label and highlight stay the
 * same.
 */
export function bottle(drink: string, label: string, cap: string, isGlass = false): Svg {
  return [
    ellipse(0, 46, 28, 6, "#3b1f0a", { opacity: 0.16 }),
    path(
      "M-8 -46H8V-30C10 -20 22 -18 22 -4V36Q22 46 12 46H-12Q-22 46 -22 36V-4C-22 -18 -10 -20 -8 -30Z",
      isGlass ? shade(drink, -0.2) : drink,
      { opacity: 0.95 },
    ),
    box(-22, 0, 44, 26, 0, label),
    path("M-12 13Q0 2 12 13Q0 24 -12 13Z", "#fff", { opacity: 0.85 }),
    box(-9, -54, 18, 11, 3, cap),
    line("M-15 -6V38", "#fff", 4.5, { opacity: 0.4 }),
  ].join("");
}

/**
 * The tea's surface lies ten units below the rim. The string runs from the rim to the bag inside
 * and to the tag outside, and both boxes are placed to meet its ends.
 */
export function teaGlass(tea: string): Svg {
  return [
    ellipse(0, 38, 42, 8, "#3b1f0a", { opacity: 0.14 }),
    line("M28 -8C52 -12 50 18 24 16", "#e9f1f4", 6),
    path("M-32 -22H32L26 28Q24 36 14 36H-14Q-24 36 -26 28Z", "#eef6f8", { opacity: 0.85 }),
    path("M-29 -12H29L24 27Q22 33 14 33H-14Q-22 33 -24 27Z", tea, { opacity: 0.92 }),
    line("M-10 -22V2M-10 -22C-24 -30 -30 -18 -38 -8", "#fff", 1.8),
    box(-17, 2, 14, 16, 2, "#fff7e0", { opacity: 0.9 }) + box(-45, -8, 13, 13, 2, "#7fae58"),
    line("M22 -6L19 26", "#fff", 4, { opacity: 0.45 }),
    steam(-30),
  ].join("");
}
