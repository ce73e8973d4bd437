/** What a browser draws, told by its first bytes. Servers name types wrongly, and answer with pages where a picture was. */
const SIGNATURES: readonly [start: RegExp, mime: string][] = [
  [/^\xff\xd8\xff/, "image/jpeg"],
  [/^\x89PNG\r\n/, "image/png"],
  [/^RIFF.{4}WEBP/s, "image/webp"],
  [/^GIF8[79]a/, "image/gif"],
  [/^.{4}ftypavi[fs]/s, "image/avif"],
  [/^BM.{4}\0{4}/s, "image/bmp"],
  [/^(\xef\xbb\xbf)?\s*((<\?xml|<!DOCTYPE svg|<!--)[^>]*>\s*)*<svg[\s>]/i, "image/svg+xml"],
];
/** Before its first element, an SVG picture may have a declaration and a comment. */
const START_CHARS = 1_000;

/** Undefined for what is no picture. */
export function findPictureType(base64: string): string | undefined {
  const start = atob(base64.slice(0, START_CHARS));
  return SIGNATURES.find(([signature]) => signature.test(start))?.[1];
}
