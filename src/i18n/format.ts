import { roundDecimals } from "../base/values";
import { t } from "./locale";

export interface NumberFormatOptions {
  minimumFractionDigits?: number;
  maximumFractionDigits?: number;
}

export interface MoneyFormatOptions {
  currency?: string;
}

/** Building one costs far more than using it, and a list of receipts formats hundreds of amounts. */
const formatters = new Map<string, Intl.NumberFormat>();

export function formatNumber(value: number | string, options: NumberFormatOptions = {}): string {
  const number = toFiniteNumber(value);
  const { minimumFractionDigits = 2, maximumFractionDigits = 2 } = options;
  try {
    const rounded = roundDecimals(number, maximumFractionDigits);
    return getFormatter(minimumFractionDigits, maximumFractionDigits).format(rounded);
  } catch {
    return number.toFixed(Math.max(0, maximumFractionDigits));
  }
}

export function formatMoney(amount: number | string, options: MoneyFormatOptions = {}): string {
  const number = toFiniteNumber(amount);
  const money = fillMoneyTemplate(formatNumber(Math.abs(number)), options);
  return number < 0 ? `\u2212${money}` : money;
}

/** What the money template of the currency puts around the amount. */
export function currencySymbol(options: MoneyFormatOptions = {}): string {
  const zero = formatNumber(0);
  const money = fillMoneyTemplate(zero, options);
  return money.includes(zero) ? money.replace(zero, "").trim() : "€";
}

export function decimalSeparator(): string {
  return t("format.decimal", ".").trim() || ".";
}

/**
 * Day and minute in the device's time zone. Put together by hand: a formatter takes half a millisecond to build, with
 * every scan, and one that is kept stays in the time zone it was built in.
 */
export function formatDateTime(time: Date, locale: string): string {
  if (Number.isNaN(time.getTime())) return String(time);
  const [day, month, hour, minute] = [time.getDate(), time.getMonth() + 1, time.getHours(), time.getMinutes()].map(
    (part) => String(part).padStart(2, "0"),
  );
  return `${[day, month, time.getFullYear()].join(locale === "de" ? "." : "/")}, ${hour}:${minute}`;
}

/** For an amount that is text already, as while it is being typed. */
export function fillMoneyTemplate(amount: string, options: MoneyFormatOptions): string {
  const currency = String(options.currency ?? "").trim() || "EUR";
  return currency === "EUR"
    ? t("format.money", "€{{amount}}", { amount })
    : t("format.moneyOther", "{{currency}} {{amount}}", { currency, amount });
}

function getFormatter(minimumFractionDigits: number, maximumFractionDigits: number): Intl.NumberFormat {
  const locale = t("format.numberLocale", "en-US").trim() || "en-US";
  const key = `${locale}|${minimumFractionDigits}|${maximumFractionDigits}`;
  let formatter = formatters.get(key);
  if (!formatter) {
    formatter = new Intl.NumberFormat(locale, { minimumFractionDigits, maximumFractionDigits });
    formatters.set(key, formatter);
  }
  return formatter;
}

function toFiniteNumber(value: unknown): number {
  const number = Number(value);
  return Number.isFinite(number) ? number : 0;
}
