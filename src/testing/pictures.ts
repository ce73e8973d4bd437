import { encode } from "fast-png";

const ROW_BYTES = 72;

/** White, but for sixteen columns at the right edge of the paper. */
export function makeRightEdge(rowCount: number): string {
  const width = ROW_BYTES * 8;
  const data = new Uint8Array(width * rowCount).map((_, dot) => (dot % width >= width - 16 ? 0 : 255));
  return Buffer.from(encode({ width, height: rowCount, data, channels: 1 })).toString("base64");
}

/**
 * A picture as wide as the paper, and its dots. They hold, as pictures may, the commands to open the drawer, to ask for
 * the status and to throw data away.
 */
export function makePicture(rowCount: number) {
  const dots = Buffer.alloc(ROW_BYTES * rowCount);
  const orders = Buffer.from("1014010001100401100502371b40", "hex");
  for (let at = 0; at < dots.length; at++) dots[at] = at % 97 < orders.length ? orders[at % 97]! : (at * 31) & 0xff;
  const data = new Uint8Array(ROW_BYTES * 8 * rowCount);
  for (let dot = 0; dot < data.length; dot++) data[dot] = dots[dot >> 3]! & (0x80 >> (dot & 7)) ? 0 : 255;
  const png = Buffer.from(encode({ width: ROW_BYTES * 8, height: rowCount, data, channels: 1 }));
  return { dots, dataUrl: `data:image/png;base64,${png.toString("base64")}` };
}
