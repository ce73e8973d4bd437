import type { Locator, Page } from "playwright-core";
import { createBakeryCatalog } from "../../peers/bakery/catalog";
import { typeAsScanner } from "./input";

type CatalogRow = ReturnType<typeof createBakeryCatalog>["products"][number];

export interface Goods {
  id: number;
  name: string;
  priceCents: number;
  taxRate: number;
  barcode: string;
  /** Categories from the top down to its tile. */
  path: readonly number[];
  parentId?: number;
  options: readonly { name: string; priceCents: number; taxRate: number; isMandated: boolean }[];
}

const toCents = (price: unknown) => Math.round(Number(price) * 100);

/** What the bakery sells piece by piece: everything but sets. */
export function listGoods(): Goods[] {
  const { categories, products } = createBakeryCatalog();
  const pathTo = (id: unknown): number[] => {
    const category = categories.find(({ _id }) => _id === id);
    return category ? [...pathTo(category.pid), category._id] : [];
  };
  const isSold = (product: CatalogRow) => product.categories_id !== "" && !product.is_parent && !product.articlelist;
  return products.filter(isSold).map((product) => ({
    id: product._id,
    name: product.name,
    priceCents: toCents(product.price),
    taxRate: Number(product.tax),
    barcode: String(product.barcode),
    path: pathTo(product.categories_id),
    parentId: product.parent ? Number(product.parent) : undefined,
    options: ((product.optionslist ?? []) as Record<string, unknown>[]).map((option) => ({
      name: String(option.name),
      priceCents: toCents(option.price),
      taxRate: Number(option.tax_rate),
      isMandated: option.mandated === 1,
    })),
  }));
}

const DOUBLE_TAP_MS = 350;

/** Works the till as people do, by mouse or finger and with a scanner that types. */
export class Cashier {
  /** Whether the next press is one of a finger. */
  usesFinger: () => boolean = () => false;
  private lastSpot = { x: 0, y: 0 };

  /** The page is another one after a restart of the till. */
  constructor(public page: Page) {}

  get(testId: string | RegExp): Locator {
    return this.page.getByTestId(testId);
  }

  async press(control: Locator | string): Promise<void> {
    const target = typeof control === "string" ? this.get(control) : control;
    if (!this.usesFinger()) return target.click();
    await target.scrollIntoViewIfNeeded();
    // Two taps at once on one spot are a double tap, whose second is dropped where another control has come to lie.
    const { x, y, width, height } = (await target.boundingBox())!;
    const spot = { x: x + width / 2, y: y + height / 2 };
    const isSameSpot = Math.hypot(spot.x - this.lastSpot.x, spot.y - this.lastSpot.y) < 30;
    if (isSameSpot) await this.page.waitForTimeout(DOUBLE_TAP_MS);
    this.lastSpot = spot;
    await target.tap();
  }

  /** For what asks to be held first and confirmed then. */
  async holdAndConfirm(testId: string): Promise<void> {
    const tile = this.get(testId);
    await tile.hover();
    await this.page.mouse.down();
    await tile.and(this.page.getByRole("button", { name: /^Tippen / })).waitFor();
    await this.page.mouse.up();
    // It stays armed for five seconds: no time for the usual looks at a tile before a press.
    await (this.usesFinger() ? tile.tap({ force: true }) : tile.click({ force: true }));
  }

  async scan(code: string): Promise<void> {
    await typeAsScanner(this.page, `${code}\n`);
  }

  /** Walks to the product's tile, unless it is in sight, and presses it. */
  async tapGoods({ id, path, parentId }: Pick<Goods, "id" | "path" | "parentId">): Promise<void> {
    // On a phone, long receipts push the goods out of the window, and only tiles near it exist.
    await this.get("catalog-crumb-0").scrollIntoViewIfNeeded();
    const isInSight = await this.get(`catalog-tile-product-${parentId ?? id}`).count();
    if (!isInSight) {
      const top = this.get("catalog-crumb-0");
      if (await top.isEnabled()) await this.press(top);
      for (const category of path) await this.press(`catalog-tile-category-${category}`);
    }
    if (parentId) await this.press(`catalog-tile-product-${parentId}`);
    await this.press(`catalog-tile-product-${id}`);
  }

  /** On the keypad of the open dialog. */
  async typeAmount(cents: number): Promise<void> {
    const dialog = this.page.getByRole("dialog");
    const text = cents % 100 ? (cents / 100).toFixed(2).replace(".", ",") : String(cents / 100);
    for (const key of text) {
      await this.press(dialog.getByRole("button", { name: key === "," ? "Dezimalkomma" : key, exact: true }));
    }
  }

  async openParked(receiptId: string): Promise<void> {
    await this.press("receipt-nav-parked");
    const row = this.get(`receipt-row-${receiptId}`);
    const rows = this.page.locator('[data-testid^="receipt-row-"]');
    await rows.first().waitFor();
    // Only rows near sight exist.
    while (!(await row.count())) await rows.last().scrollIntoViewIfNeeded();
    await this.press(row);
    await this.get("receipt-panel").waitFor();
  }

  /** Up to the press after which the till is at work. */
  async beginCashPayment(givenCents?: number): Promise<void> {
    await this.press("receipt-action-cash");
    if (givenCents !== undefined) await this.typeAmount(givenCents);
    await this.press("dialog-cash-checkout-complete");
  }

  async payCash(givenCents?: number): Promise<void> {
    await this.beginCashPayment(givenCents);
    await this.get("panel-receipt-detail").waitFor();
  }
}
