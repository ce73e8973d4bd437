/*
 * Reads a built page into memory and prepares the response headers of its files. readPageFiles
 * walks the folder and returns a map from URL path to PageFile, so serving needs a lookup and no
 * file access. The shared PAGE_HEADERS go onto each file, with content type and cache rule added.
 */
import { readdirSync, readFileSync } from "node:fs";
import { extname, join, relative, sep } from "node:path";

/**
 * Other extensions are served as application/octet-stream, which under nosniff a browser won't run
 * as a script.
 */
const MIME_TYPES: Record<string, string> = {
  ".html": "text/html; charset=utf-8",
  ".js": "text/javascript; charset=utf-8",
  ".css": "text/css; charset=utf-8",
  ".json": "application/json",
  ".svg": "image/svg+xml",
  ".png": "image/png",
  ".ico": "image/x-icon",
  ".woff2": "font/woff2",
  ".ttf": "font/ttf",
  ".wasm": "application/wasm",
  ".mp3": "audio/mpeg",
  ".wav": "audio/wav",
};

export interface PageFile {
  content: Buffer;
  headers: Record<string, string>;
}

/**
 * The built page, whole in memory: no request ever becomes a path, and a build that runs meanwhile can't mix two
 * versions.
 */
export function readPageFiles(folder: string): Map<string, PageFile> {
  const files = new Map<string, PageFile>();
  for (const entry of readdirSync(folder, { recursive: true, withFileTypes: true })) {
    if (!entry.isFile()) continue;
    const path = join(entry.parentPath, entry.name);
    // The file assets/app.js below the folder becomes /assets/app.js, also where the separator is
    // a backslash.
    const url = `/${relative(folder, path).split(sep).join("/")}`;
    // These may stay in the browser's cache for a year without a question, so a changed file needs
    // a new name. The rest is not stored, and a new build shows at the next load.
    const isHashed = url.startsWith("/assets/");
    files.set(url === "/index.html" ? "/" : url, {
      content: readFileSync(path),
      headers: {
        ...PAGE_HEADERS,
        "Content-Type": MIME_TYPES[extname(url)] ?? "application/octet-stream",
        "Cache-Control": isHashed ? "private, max-age=31536000, immutable" : "no-store",
      },
    });
  }
  return files;
}

/** The first three make the page cross-origin isolated, which the database channel needs. */
export const PAGE_HEADERS: Record<string, string> = {
  "Cross-Origin-Opener-Policy": "same-origin",
  "Cross-Origin-Embedder-Policy": "require-corp",
  "Cross-Origin-Resource-Policy": "same-origin",
  "Content-Security-Policy": [
    "default-src 'self'",
    "script-src 'self' 'wasm-unsafe-eval'",
    "style-src 'self' 'unsafe-inline'",
    "img-src 'self' data: blob:",
    "media-src 'self' data: blob:",
    "font-src 'self' data:",
    "worker-src 'self' blob:",
    "object-src 'none'",
    "base-uri 'none'",
    "form-action 'none'",
    "frame-ancestors 'none'",
  ].join("; "),
  "X-Content-Type-Options": "nosniff",
  "Referrer-Policy": "no-referrer",
};
