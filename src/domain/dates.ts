/** Calendar dates (YYYY-MM-DD), both days included. */
export interface Period {
  from: string;
  to: string;
}

/** The same; a missing end is open. */
export interface DayRange {
  from?: string | null;
  to?: string | null;
}

export function isWithin(day: string, {from, to}: DayRange): boolean {
  return (!from || from <= day) && (!to || day <= to);
}

const MONTHS = [
  'январь',
  'февраль',
  'март',
  'апрель',
  'май',
  'июнь',
  'июль',
  'август',
  'сентябрь',
  'октябрь',
  'ноябрь',
  'декабрь',
];

const MONTHS_GENITIVE = [
  'января',
  'февраля',
  'марта',
  'апреля',
  'мая',
  'июня',
  'июля',
  'августа',
  'сентября',
  'октября',
  'ноября',
  'декабря',
];

function daysInMonth(year: number, month: number): number {
  if (month === 2) {
    const leap = (year % 4 === 0 && year % 100 !== 0) || year % 400 === 0;
    return leap ? 29 : 28;
  }
  return [4, 6, 9, 11].includes(month) ? 30 : 31;
}

function isoDate(year: number, month: number, day: number): string {
  const digits = (value: number, length: number) => String(value).padStart(length, '0');
  return `${digits(year, 4)}-${digits(month, 2)}-${digits(day, 2)}`;
}

/** The day on the phone's calendar. */
export function toIsoDate(moment: Date): string {
  return isoDate(moment.getFullYear(), moment.getMonth() + 1, moment.getDate());
}

/** The day on the phone's calendar at which a stored moment fell. */
export function localDay(timestamp: string): string {
  return toIsoDate(new Date(timestamp));
}

const NIGHT_MS = 5 * 3_600_000;

/** The day that the books are at: whoever tells or types his day after midnight means the one that has ended. */
export function bookDay(moment: string | Date): string {
  return toIsoDate(new Date(new Date(moment).getTime() - NIGHT_MS));
}

/** Noon is the same day wherever clocks are put forward or back at night. */
export function localNoon(date: string): Date {
  const [year = 0, month = 1, day = 1] = date.split('-').map(Number);
  return new Date(year, month - 1, day, 12);
}

export const DAY_MS = 86_400_000;

/** Not when the clock was set back since, or nothing tells the moment. */
export function isRecent(moment: string | null, nowMs: number, within: number): boolean {
  const age = nowMs - Date.parse(moment ?? '');
  return age >= 0 && age < within;
}

export const dayFrom = (date: string, days: number): string =>
  toIsoDate(new Date(localNoon(date).getTime() + days * DAY_MS));

/** The days that none of the periods has, before the first and after the last. */
export function daysOutside(periods: readonly Period[]): Period[] {
  const starts = ['0001-01-01', ...periods.map(({to}) => dayFrom(to, 1)).sort()];
  const ends = [...periods.map(({from}) => dayFrom(from, -1)).sort(), '9999-12-31'];
  return starts.map((from, i) => ({from, to: ends[i]!})).filter(({from, to}) => from <= to);
}

export const daysBeside = (date: string): string[] => [dayFrom(date, -1), dayFrom(date, 1)];

/** When the day began on the phone's calendar, as moments are stored. */
export const startOfDay = (date: string): string =>
  new Date(localNoon(date).setHours(0)).toISOString();

/** Whole days since the day began on the phone's calendar; a timestamp counts by the day it names. */
export function daysSince(date: string, now: Date): number {
  const dayBegan = localNoon(date.slice(0, 10)).setHours(0);
  return Math.floor((now.getTime() - dayBegan) / DAY_MS);
}

/** Whichever comes first. */
export const daysBetween = (one: string, other: string): number =>
  Math.abs(daysSince(one, localNoon(other)));

/** Of what is entered, most is no older than two weeks: what would be but for its year is misread, or typed by habit. */
export function isYearDoubtful(date: string, now: Date): boolean {
  const age = daysSince(date, now) - 365;
  return age >= 0 && age <= 14;
}

export function isIsoDate(text: string): boolean {
  if (!/^\d{4}-\d{2}-\d{2}$/.test(text)) return false;
  const [year = 0, month = 0, day = 0] = text.split('-').map(Number);
  return month >= 1 && month <= 12 && day >= 1 && day <= daysInMonth(year, month);
}

export function monthPeriod(moment: Date): Period {
  const year = moment.getFullYear();
  const month = moment.getMonth() + 1;
  return {from: isoDate(year, month, 1), to: isoDate(year, month, daysInMonth(year, month))};
}

export function formatDate(date: string): string {
  return date.split('-').reverse().join('.');
}

/** A stored moment by the phone's calendar and clock: 05.03.2026 01:30. */
export function formatMoment(timestamp: string): string {
  return `${formatDate(toIsoDate(new Date(timestamp)))} ${formatTime(timestamp)}`;
}

export function formatTime(timestamp: string): string {
  const moment = new Date(timestamp);
  const time = [moment.getHours(), moment.getMinutes()].map(part => String(part).padStart(2, '0'));
  return time.join(':');
}

export function formatPeriod({from, to}: Period): string {
  return `${formatDate(from)} - ${formatDate(to)}`;
}

export function formatMonth(moment: Date): string {
  return `${MONTHS[moment.getMonth()]} ${moment.getFullYear()}`;
}

/** «5 июня» */
export function dayInWords(date: string): string {
  const day = localNoon(date);
  return `${day.getDate()} ${MONTHS_GENITIVE[day.getMonth()]}`;
}

export function parseRuDate(text: string): string | null {
  const parts = /^(\d{2})\.(\d{2})\.(\d{4})$/.exec(text.trim());
  if (!parts) return null;
  const date = `${parts[3]}-${parts[2]}-${parts[1]}`;
  return isIsoDate(date) ? date : null;
}

/** «5.1» is of this year, and «5.11.26» of 2026; what was done on a day that is still to come, was done a year ago. */
export function withYear(text: string, today: string, mayLieAhead: boolean): string {
  const typed = text.replace(/(?<=^\d\d\.)\d$/, '0$&');
  const [, day, year = today.slice(2, 4)] = /^(\d\d\.\d\d)\.?(\d\d)?$/.exec(typed) ?? [];
  if (!day) return text;
  const full = `${day}.20${year}`;
  const isAhead = !mayLieAhead && text.length < 8 && (parseRuDate(full) ?? '') > today;
  return isAhead ? `${day}.${Number(today.slice(0, 4)) - 1}` : full;
}

/** Puts the points into a date while it is being typed. */
export function maskRuDate(typed: string): string {
  // «4.» is the fourth.
  const padded = typed.replace(/(?<!\d)(\d)\D$/, '0$1');
  const digits = padded.replace(/\D/g, '').slice(0, 8);
  return [digits.slice(0, 2), digits.slice(2, 4), digits.slice(4)].filter(Boolean).join('.');
}

/** A write-off without a day of its own belongs to the local day on which it was recorded. */
export function writeoffDay(writeoff: {for_date: string | null; created_at: string}): string {
  return writeoff.for_date || localDay(writeoff.created_at);
}
