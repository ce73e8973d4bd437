import type { Svg } from "../drawings/shapes";

export interface Variant {
  name: string;
  price: number;
  picture?: Svg;
}

export interface Option {
  /** An article of its own. */
  name: string;
  /** Always added, like a bottle's deposit. */
  isMandated?: boolean;
}

export interface Goods {
  name: string;
  price: number;
  picture?: Svg;
  /** 7 for food, 19 for drinks and the like. */
  taxPct: 7 | 19;
  stock?: number;
  variants?: readonly Variant[];
  options?: readonly Option[];
  /** What a set consists of. */
  parts?: readonly { name: string; count: number }[];
  hasBarcode?: boolean;
}

export interface Shelf {
  name: string;
  color: string;
  /** Drawn on the category's tile. */
  things: readonly Svg[];
  goods?: readonly Goods[];
  shelves?: readonly Shelf[];
}

type More = Partial<Omit<Goods, "name" | "price" | "picture">>;

export const food = (name: string, price: number, picture?: Svg, more: More = {}): Goods => ({
  name,
  price,
  picture,
  taxPct: 7,
  ...more,
});

export const drink = (name: string, price: number, picture?: Svg, more: More = {}): Goods =>
  food(name, price, picture, { taxPct: 19, ...more });

/** The parent's tile leads to these; its own price is never charged. */
export const sizes = (name: string, ...variants: [label: string, price: number, picture?: Svg][]): More => ({
  variants: variants.map(([label, price, picture]) => ({ name: `${name} ${label}`, price, picture })),
});

export const options = (...names: string[]): More => ({ options: names.map((name) => ({ name })) });
