import type {Period} from '#/domain';
import {monthPeriod} from '#/domain';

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

export function shiftMonth({year, month}: MonthView, delta: number): MonthView {
  const shifted = new Date(year, month + delta, 1);
  return {year: shifted.getFullYear(), month: shifted.getMonth()};
}
