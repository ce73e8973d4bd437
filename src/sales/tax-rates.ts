interface TaxSlot {
  ratePct: number;
  /** The rate in whole percent, as lines are compared by it. */
  wholePcts: readonly number[];
  /** Whether lines can be given it; screens show its taxes. */
  isOffered: boolean;
}

/** In the order in which the DSFinV-K wants their sums in a receipt's signature. */
const TAX_SLOTS: readonly TaxSlot[] = [
  { ratePct: 19, wholePcts: [19], isOffered: true },
  { ratePct: 7, wholePcts: [7], isOffered: true },
  { ratePct: 10.7, wholePcts: [10, 11], isOffered: false },
  { ratePct: 5.5, wholePcts: [5, 6], isOffered: false },
  // Every rate that no other slot has counts here.
  { ratePct: 0, wholePcts: [0], isOffered: true },
];

export const TAX_SLOT_RATES = TAX_SLOTS.map(({ ratePct }) => ratePct);
/** Ascending. */
export const STANDARD_TAX_RATES_PCT = TAX_SLOTS.filter(({ isOffered }) => isOffered)
  .map(({ ratePct }) => ratePct)
  .sort((a, b) => a - b);
/** Of a line that no product stands behind. */
export const DEFAULT_TAX_RATE_PCT = 19;

/** The place of a rate in whole percent among the slots. */
export function findTaxSlot(wholePct: number): number {
  const slot = TAX_SLOTS.findIndex(({ wholePcts }) => wholePcts.includes(wholePct));
  return slot < 0 ? TAX_SLOTS.length - 1 : slot;
}
