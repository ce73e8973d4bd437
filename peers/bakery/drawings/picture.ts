import { box, ellipse, place, type Svg, shade } from "./shapes";

const frame = (color: string, content: Svg): Svg =>
  [
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 200 200">`,
    `<radialGradient id="b" cx=".5" cy=".3" r=".85"><stop stop-color="${shade(color, 0.45)}"/><stop offset="1" stop-color="${color}"/></radialGradient>`,
    box(0, 0, 200, 200, 0, "url(#b)"),
    content,
    "</svg>",
  ].join("");

/** The thing stands in the upper part: a tile writes name and price over the lower one. */
export function productPicture(color: string, thing: Svg): Svg {
  return frame(color, ellipse(100, 84, 84, 66, "#fff", { opacity: 0.22 }) + place(100, 72, thing, 1.08));
}

/** Things above and below the band that holds the category's name. */
export function categoryPicture(color: string, things: readonly Svg[]): Svg {
  const spots = [
    [40, 32],
    [103, 28],
    [164, 33],
    [36, 168],
    [98, 172],
    [162, 168],
  ] as const;
  return frame(color, spots.map(([x, y], index) => place(x, y, things[index % things.length]!, 0.56)).join(""));
}
