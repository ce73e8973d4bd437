import type { Receipt } from "../sales/types";

/** Width in pixels of every rendered receipt and report. */
export const RECEIPT_BITMAP_WIDTH = 576;

/** What the renderer needs of a receipt; it may travel to another till before it is rendered. */
export type ReceiptRenderRequest = Readonly<Record<string, unknown>>;

export interface ReceiptRenderResult {
  /** PNG. */
  dataUrl: string;
  width: number;
  height: number;
  /** "ok", or what is wrong with the fiscal QR code. */
  tseQrStatus?: string;
}

export interface ReceiptRenderInput {
  receipt: Receipt;
  /** Missing: the receipt's own card payment is looked up. */
  payment?: object | null;
  /** Missing: the shop's stored data. */
  baseInfo?: object;
}

const notSetUp = () => new Error("Die Belegansicht ist noch nicht eingerichtet.");

export function buildReceiptRenderRequest(_input: ReceiptRenderInput): ReceiptRenderRequest {
  throw notSetUp();
}

export async function renderPaidReceipt(_request: ReceiptRenderRequest): Promise<ReceiptRenderResult> {
  throw notSetUp();
}

export async function renderReceiptBitmap(input: ReceiptRenderInput): Promise<ReceiptRenderResult> {
  return renderPaidReceipt(buildReceiptRenderRequest(input));
}

export function toReceiptRenderError(value: unknown): Error {
  if (value instanceof Error && value.message) return value;
  return new Error(typeof value === "string" && value ? value : "Receipt render failed");
}
