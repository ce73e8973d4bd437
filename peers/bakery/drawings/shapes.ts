/** Small pieces of SVG. Things are drawn around 0,0, some 120 wide and 80 high. */
export type Svg = string;

/**
 * Turns camel case into the hyphenated names of SVG, so strokeWidth becomes stroke-width. Names
 * that SVG itself spells in camel case, such as viewBox, can't go through here. Values are written
 * unescaped.
 */
const attributes = (values: Record<string, string | number>) =>
  Object.entries(values)
    .map(([name, value]) => ` ${name.replace(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`)}="${value}"`)
    .join("");

/**
 * Spread last by the shapes, so an entry here replaces a default of the same name.
 */
type Extra = Record<string, string | number>;

export const ellipse = (cx: number, cy: number, rx: number, ry: number, fill: string, extra: Extra = {}): Svg =>
  `<ellipse${attributes({ cx, cy, rx, ry, fill, ...extra })}/>`;

export const path = (d: string, fill: string, extra: Extra = {}): Svg => `<path${attributes({ d, fill, ...extra })}/>`;

export const line = (d: string, stroke: string, strokeWidth: number, extra: Extra = {}): Svg =>
  `<path${attributes({ d, fill: "none", stroke, strokeWidth, strokeLinecap: "round", strokeLinejoin: "round", ...extra })}/>`;

export const box = (x: number, y: number, width: number, height: number, rx: number, fill: string, extra: Extra = {}) =>
  `<rect${attributes({ x, y, width, height, rx, fill, ...extra })}/>`;

/**
 * SVG applies the rightmost transform first: content is scaled, then turned about its own 0,0,
 * then moved to x,y.
 */
export function place(x: number, y: number, content: Svg, scale = 1, degrees = 0): Svg {
  const turned = degrees ? ` rotate(${degrees})` : "";
  const scaled = scale === 1 ? "" : ` scale(${scale})`;
  return `<g transform="translate(${x} ${y})${turned}${scaled}">${content}</g>`;
}

export const shadow = (y: number, rx = 58): Svg => ellipse(0, y, rx, 7, "#3b1f0a", { opacity: 0.16 });

/** Evenly spread over an ellipse, always in the same places. */
export function sprinkle(
  count: number,
  rx: number,
  ry: number,
  draw: (x: number, y: number, index: number) => Svg,
): Svg {
  return Array.from({ length: count }, (_, index) => {
    // The square root keeps the density even from centre to rim. The radius stays below 1, so
    // points lie inside the ellipse; with 9 points and rx 16 the first lands at 3.8,0.
    const radius = Math.sqrt((index + 0.5) / count);
    const angle = index * 2.39996;
    return draw(round(Math.cos(angle) * radius * rx), round(Math.sin(angle) * radius * ry), index);
  }).join("");
}

const round = (value: number) => Math.round(value * 10) / 10;

/** A lighter or darker tone of "#rrggbb". */
export function shade(color: string, by: number): string {
  const channels = [1, 3, 5].map((at) => Number.parseInt(color.slice(at, at + 2), 16));
  // Positive values move towards white, negative ones towards black, and zero changes nothing.
  // Keep by within -1 and 1; "#ffffff" with -0.2 gives 204 per channel, so "#cccccc".
  const target = by > 0 ? 255 : 0;
  return `#${channels
    .map((channel) =>
      Math.round(channel + (target - channel) * Math.abs(by))
        .toString(16)
        .padStart(2, "0"),
    )
    .join("")}`;
}
