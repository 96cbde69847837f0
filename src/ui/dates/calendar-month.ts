import type {Period} from '#/domain';
import {localNoon, monthPeriod} from '#/domain';

/** A month on display; months are numbered 0 to 11. */
export interface MonthView {
  year: number;
  month: number;
}

export const WEEKDAYS = ['Пн', 'Вт', 'Ср', 'Чт', 'Пт', 'Сб', 'Вс'] as const;

/** The weeks of a month, Monday first; a cell outside the month is null. */
export function monthGrid(year: number, month: number): (number | null)[][] {
  const before = (new Date(year, month, 1).getDay() + 6) % 7;
  const days = new Date(year, month + 1, 0).getDate();
  const weeks = Math.ceil((before + days) / 7);
  return Array.from({length: weeks}, (_, week) =>
    Array.from({length: 7}, (__, weekday) => {
      const day = week * 7 + weekday - before + 1;
      return day >= 1 && day <= days ? day : null;
    }),
  );
}

export function monthRange({year, month}: MonthView): Period {
  return monthPeriod(new Date(year, month, 1));
}

export function monthOf(date: Date): MonthView {
  return {year: date.getFullYear(), month: date.getMonth()};
}

/** All days after the month of the date. */
export function laterMonths(today: Date): Period {
  return {from: monthRange(shiftMonth(monthOf(today), 1)).from, to: '9999-12-31'};
}

export interface MonthsAround {
  previous: MonthView;
  next: MonthView | null;
}

/**
 * The ways from the month on display. After the current month they stop only at those that hold
 * records: a mistyped date may lie decades ahead.
 */
export function monthsAround(
  view: MonthView,
  today: Date,
  laterDays: readonly string[],
): MonthsAround {
  const place = ({year, month}: MonthView) => year * 12 + month;
  const current = monthOf(today);
  if (place(view) < place(current)) {
    return {previous: shiftMonth(view, -1), next: shiftMonth(view, 1)};
  }
  const stops = [current, ...[...laterDays].sort().map(day => monthOf(localNoon(day)))];
  return {
    previous: stops.filter(stop => place(stop) < place(view)).at(-1) ?? shiftMonth(view, -1),
    next: stops.find(stop => place(stop) > place(view)) ?? null,
  };
}

export function shiftMonth({year, month}: MonthView, delta: number): MonthView {
  const shifted = new Date(year, month + delta, 1);
  return {year: shifted.getFullYear(), month: shifted.getMonth()};
}
