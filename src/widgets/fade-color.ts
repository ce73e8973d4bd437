/**
 * Multiplies the alpha of a colour given as text, reading it with two patterns, hex first.
 */
const HEX = /^#([0-9a-f]{3,4}|[0-9a-f]{6}|[0-9a-f]{8})$/i;
const RGB = /^rgba?\(\s*(\d{1,3})\s*,\s*(\d{1,3})\s*,\s*(\d{1,3})\s*(?:,\s*([\d.]+)\s*)?\)$/i;

/** The colour with its alpha multiplied; a notation other than #hex and rgb() stays as it is. */
export function fadeColor(color: string, factor: number): string {
  const text = color.trim();
  const [, hex] = HEX.exec(text) ?? [];
  if (hex) {
    // Short forms double each digit, so "0008" becomes "00000088".
    const digits = hex.length <= 4 ? hex.replace(/./g, "$&$&") : hex;
    const [red, green, blue, alpha = 255] = digits.match(/../g)!.map((pair) => Number.parseInt(pair, 16));
    return toRgba([red!, green!, blue!], (alpha / 255) * factor);
  }
  const [, red, green, blue, alpha = "1"] = RGB.exec(text) ?? [];
  // A channel of "0" passes, being a non-empty string; an alpha such as "1.2.3" is no number and
  // returns the colour unchanged.
  if (!red || !green || !blue || Number.isNaN(Number(alpha))) return color;
  return toRgba([red, green, blue], Number(alpha) * factor);
}

function toRgba(channels: (number | string)[], alpha: number): string {
  return `rgba(${channels.join(", ")}, ${Math.round(Math.min(1, Math.max(0, alpha)) * 1000) / 1000})`;
}
