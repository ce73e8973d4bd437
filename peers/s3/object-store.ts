/*
 * Keeps uploaded objects in a map and, if a folder is given, as files from which the map is filled
 * at the next start. Reads are served from the map, so files changed in the folder later go
 * unnoticed. The content is shown as a list that reloads itself, with a link to each object.
 */
import { mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { dirname, join, relative, sep } from "node:path";
import type { PeerAnswer, ReceivedRequest } from "../peer";

export interface BucketObject {
  type: string;
  bytes: Buffer;
}

/** Below the path that a peer keeps from websites. */
export const VIEW_PATH = "/-/objects/";

/**
 * Files don't record the type of the upload, so after a restart it is derived from the ending of
 * the key.
 */
const typeOf = (key: string) => (key.endsWith(".tar") ? "application/x-tar" : "text/plain; charset=utf-8");

function readFolder(folder: string): [string, BucketObject][] {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const paths = readdirSync(folder, { recursive: true, encoding: "utf8" }).map((name) => join(folder, name));
  return paths
    .filter((path) => statSync(path).isFile())
    .map((path) => {
      // Keys use slashes on every platform, so the system's own separator is replaced.
      const key = relative(folder, path).replaceAll(sep, "/");
      return [key, { type: typeOf(key), bytes: readFileSync(path) }];
    });
}

/** Keeps objects, in a folder as well where one is given, and shows them as a web page. */
export function openObjectStore(folder?: string) {
  const objects = new Map(folder ? readFolder(folder) : []);

  return {
    objects: objects as ReadonlyMap<string, BucketObject>,

    put(key: string, object: BucketObject): void {
      objects.set(key, object);
      // A key with a ".." segment stays in memory alone, since joining it could lead out of the
      // folder.
      if (!folder || key.split("/").includes("..")) return;
      mkdirSync(dirname(join(folder, key)), { recursive: true });
      writeFileSync(join(folder, key), object.bytes);
    },

    show({ path }: ReceivedRequest): PeerAnswer {
      const object = objects.get(decodeURIComponent(path.slice(VIEW_PATH.length)));
      if (object) return { headers: { "Content-Type": object.type }, body: object.bytes };
      if (path !== VIEW_PATH) return { status: 404 };
      // Newest first; a key that is stored again keeps its old place in the map.
      const rows = [...objects]
        .reverse()
        .map(
          ([key, { bytes }]) =>
            `<li><a href="${VIEW_PATH}${encodeURI(key)}">${encodeURI(key)}</a> ${bytes.length} Bytes</li>`,
        );
      return {
        headers: { "Content-Type": "text/html; charset=utf-8", Refresh: "3" },
        body: `<!doctype html><html lang="de"><title>S3-Bucket</title><h1>${objects.size} Objekte</h1><ul>${rows.join("")}</ul></html>`,
      };
    },
  };
}
