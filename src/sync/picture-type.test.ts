/*
 * Checks that a picture's type is told from its first bytes, and that web pages, JSON and empty
 * input have none.
 */
import { readFileSync } from "node:fs";
import { expect, test } from "vitest";
import { findPictureType } from "./picture-type";

const bakery = readFileSync("peers/bakery/pictures/04117facf72288ce.webp");

test.each<[start: string | Buffer, mime: string | undefined]>([
  [bakery, "image/webp"],
  [Buffer.from([0xff, 0xd8, 0xff, 0xe0, 0]), "image/jpeg"],
  [Buffer.from("89504e470d0a1a0a0000", "hex"), "image/png"],
  ["\0\0\0 ftypavif", "image/avif"],
  ['\ufeff<?xml version="1.0"?>\n<!-- Brot -->\n<svg xmlns="…">', "image/svg+xml"],
  ["<!DOCTYPE html><body><svg>", undefined],
  ['{"Message":"Bild nicht gefunden"}', undefined],
  ["", undefined],
])("%s", (start, mime) => {
  expect(findPictureType(Buffer.from(start as string).toString("base64"))).toBe(mime);
});
