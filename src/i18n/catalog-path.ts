/*
 * Reads and changes nested text catalogs by dotted paths such as "a.b". Setting and deleting leave
 * the given catalog as it is and return a new one, in which untouched groups are shared with the
 * old.
 */
import { isRecord } from "../base/values";
import type { TranslationCatalog } from "./catalogs";

/** Dotted paths of all texts, in the catalog's own order. */
export function collectCatalogKeys(catalog: unknown): string[] {
  if (!isRecord(catalog)) return [];
  // { a: { b: "x" }, c: "y" } gives ["a.b", "c"]. A value that is neither text nor group adds no
  // path.
  return Object.entries(catalog).flatMap(([name, value]) =>
    typeof value === "string" ? [name] : collectCatalogKeys(value).map((path) => `${name}.${path}`),
  );
}

/**
 * Answers with texts alone: a path that ends at a group, is empty or leads nowhere gives
 * undefined.
 */
export function getByPath(object: unknown, path: string): string | undefined {
  let value = object;
  for (const name of String(path ?? "").split(".")) {
    // Own members only: "constructor.name" is no text of ours.
    if (!name || !isRecord(value) || !Object.hasOwn(value, name)) return undefined;
    value = value[name];
  }
  return typeof value === "string" ? value : undefined;
}

/**
 * null and undefined are stored as an empty text; they don't remove the entry.
 */
export function setByPath(object: unknown, path: string, value: unknown): TranslationCatalog {
  return setSteps(object, path.split("."), String(value ?? ""));
}

/**
 * Copies each group along the path. Missing groups are made, and a text that stands in the way
 * gives place to a group.
 */
function setSteps(object: unknown, [name = "", ...rest]: string[], text: string): TranslationCatalog {
  const base = (isRecord(object) ? object : {}) as TranslationCatalog;
  const member = Object.hasOwn(base, name) ? base[name] : undefined;
  return { ...base, [name]: rest.length === 0 ? text : setSteps(member, rest, text) };
}

/** Groups that the removal leaves empty go with it. */
export function deleteByPath(object: unknown, path: string): TranslationCatalog {
  return deleteSteps(object, path.split("."));
}

function deleteSteps(object: unknown, [name = "", ...rest]: string[]): TranslationCatalog {
  const base = { ...(isRecord(object) ? object : {}) } as Record<string, TranslationCatalog | string>;
  if (!Object.hasOwn(base, name)) return base;
  const member = base[name];
  if (rest.length === 0) {
    delete base[name];
  } else if (isRecord(member)) {
    const remaining = deleteSteps(member, rest);
    // Deleting "a.b" from { a: { b: "x" } } gives {}. A group that was empty before stays.
    const hasBecomeEmpty = Object.keys(remaining).length === 0 && Object.keys(member).length > 0;
    if (hasBecomeEmpty) delete base[name];
    else return { ...base, [name]: remaining };
  }
  return base;
}
