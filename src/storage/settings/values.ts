/** How setting values are written as text. A field of `undefined` was not given and stays as it is stored. */

/** Fields of a save: each may be left out; null empties it. */
export type Given<Fields> = { [Field in keyof Fields]?: Fields[Field] | null };

export function toFlagText(flag: boolean | null | undefined): string | undefined {
  return flag === undefined ? undefined : flag ? "1" : "0";
}

export function toTrimmedText(value: string | null | undefined): string | undefined {
  return value === undefined ? undefined : (value ?? "").trim();
}

export function isBlank(value: string | null | undefined): boolean {
  return !value?.trim();
}

/** A part of an IPv4 address that begins with 0 counts as octal: 192.168.1.010 would lead to the device 8, not 10. */
export function toReachableHost(host: string): string {
  const text = host.trim();
  return /^\d+(\.\d+){3}$/.test(text) ? text.split(".").map(Number).join(".") : text;
}
