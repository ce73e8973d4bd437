const ISO_MINUTE = /^(\d{4})-(\d{2})-(\d{2})T(\d{2}:\d{2})/;
const HAS_ZONE = /(Z|[+-]\d{2}:?\d{2})$/i;
const MS_PER_MINUTE = 60_000;

export interface ClockTime {
  date: string;
  time: string;
}

/** How an output shows a stored time. */
export type ReadClock = (timestamp: string | null | undefined) => ClockTime;

const readDigits: ReadClock = (timestamp) => {
  const text = timestamp?.trim() ?? "";
  const [, year, month, day, time] = ISO_MINUTE.exec(text) ?? [];
  return time ? { date: `${day}.${month}.${year}`, time } : { date: text, time: "" };
};

/** Minutes east of UTC. Times without a zone are local already. */
export function createLocalClock(utcOffsetMinutes: number): ReadClock {
  return (timestamp) => {
    const text = timestamp?.trim() ?? "";
    const local = HAS_ZONE.test(text) ? Date.parse(text) + utcOffsetMinutes * MS_PER_MINUTE : Number.NaN;
    return readDigits(Number.isNaN(local) ? text : new Date(local).toISOString());
  };
}

/** Each time with the offset of its own day: between two closings the clocks may have been changed. */
export const readLocalTime: ReadClock = (timestamp) => createLocalClock(utcOffsetMinutesAt(timestamp))(timestamp);

/** Of the device at that moment: a summer receipt printed in winter keeps its summer time. */
export function utcOffsetMinutesAt(timestamp: string | null | undefined): number {
  const time = new Date(timestamp ?? "");
  return -(Number.isNaN(time.getTime()) ? new Date() : time).getTimezoneOffset() + 0;
}
