export { currencySymbol, decimalSeparator, formatDateTime, formatMoney, formatNumber } from "./format";
export {
  CUSTOM_LOCALE,
  DEFAULT_LOCALE,
  getLocale,
  isCustomLocaleActive,
  LOCALES,
  type Locale,
  normalizeLocale,
  refreshCustomLocale,
  setLocale,
  subscribeLocale,
  t,
  tFor,
} from "./locale";
