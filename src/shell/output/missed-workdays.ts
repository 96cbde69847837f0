import {dayFrom, toIsoDate} from '#/domain';

const NEW_YEAR = /-01-0[1-8]$/;
/** Of which the Monday is free when they fall on a weekend. */
const HOLIDAY = /-(02-23|03-08|05-0[19]|06-12|11-04)$/;

/** On a state holiday a forgotten record wouldn't be missed. */
const isHoliday = (day: Date, iso: string): boolean =>
  NEW_YEAR.test(iso) ||
  HOLIDAY.test(iso) ||
  (day.getDay() === 1 && [-1, -2].some(days => HOLIDAY.test(dayFrom(iso, days))));

/** Past weekdays of a month without any output, from the first output ever made on. */
export function missedWorkdays(
  workedDates: ReadonlySet<string>,
  year: number,
  month: number,
  today: Date,
  firstEver: string | null,
): string[] {
  if (firstEver === null) return [];
  const missed: string[] = [];
  const midnight = new Date(today.getFullYear(), today.getMonth(), today.getDate());
  for (let date = 1; date <= new Date(year, month + 1, 0).getDate(); date++) {
    const day = new Date(year, month, date);
    if (day >= midnight) break;
    const iso = toIsoDate(day);
    const isWeekend = day.getDay() === 0 || day.getDay() === 6;
    const isFree = isWeekend || isHoliday(day, iso);
    if (!isFree && iso >= firstEver && !workedDates.has(iso)) missed.push(iso);
  }
  return missed;
}
