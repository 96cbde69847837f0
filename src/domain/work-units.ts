import type {WorkUnit} from './enumerations';
import {EXTRA_UNITS_ON, EXTRA_WORK_UNITS, WORK_UNITS} from './enumerations';
import {trimEnd} from './trim-end';

const ALIASES: Record<WorkUnit, string[]> = {
  м: ['п.м', 'пм', 'м.п', 'мп', 'пог.м', 'метр', 'метра', 'метров'],
  'м²': ['м2', 'м^2', 'кв.м', 'квм', 'м.кв', 'квадрат', 'квадрата', 'квадратов'],
  шт: ['ед', 'штук', 'штука', 'штуки'],
  компл: ['комплект', 'комплекта', 'комплектов', 'к-т', 'кт'],
  ч: ['час', 'часа', 'часов', 'чел.-ч', 'чел.ч', 'чел/ч', 'нормо-час'],
  точка: ['т', 'тчк', 'точки', 'точек'],
  'м³': ['м3', 'м^3', 'куб.м', 'кубм', 'м.куб', 'куб', 'кубометр'],
  кг: ['кило', 'килограмм', 'килограмма', 'килограммов'],
  л: ['литр', 'литра', 'литров'],
  упак: [
    ...['уп', 'упаковка', 'упаковки', 'упаковок', 'пачка', 'пачки', 'пачек'],
    ...['коробка', 'коробки', 'коробок'],
  ],
  рейс: ['рейса', 'рейсов', 'ходка'],
  смена: ['смены', 'смен', 'день', 'дн', 'чел.-дн', 'чел.дн', 'чел/дн', 'чел.-смена'],
};

function unitsByText(units: readonly WorkUnit[]): Map<string, WorkUnit> {
  return new Map(
    units.flatMap(unit => [unit, ...ALIASES[unit]].map(text => [text, unit] as const)),
  );
}

const STANDARD = unitsByText(WORK_UNITS);
const EXTRA = unitsByText(EXTRA_WORK_UNITS);

function plainUnit(written: string): string {
  return trimEnd(written.toLowerCase().replaceAll('ё', 'е').replace(/\s+/g, ''), '.');
}

/** The work unit that a written unit means, or null. */
export function normalizeUnit(
  written: string,
  {extra = EXTRA_UNITS_ON}: {extra?: boolean} = {},
): WorkUnit | null {
  const text = plainUnit(written);
  return STANDARD.get(text) ?? (extra ? EXTRA.get(text) : undefined) ?? null;
}

/** The same for all ways to write a unit, also one that no work has. */
export function unitKey(written: string): string {
  // «Квадратных метров», as people say.
  const text = plainUnit(written).replace(/^(кв|куб|пог)\p{L}*\.?метр\p{L}*$/u, '$1.м');
  return normalizeUnit(text, {extra: true}) ?? text;
}

const SMALL_MEASURES = ['г', 'гр', 'грамм', 'грамма', 'граммов', 'мл'];
const MEASURES = new Set(['м', 'м²', 'м³', 'кг', 'л', ...SMALL_MEASURES]);

/** Shops count pieces and packs of what the books measure so. */
export const isMeasure = (unit: string): boolean => MEASURES.has(unitKey(unit));

/** Whether both are one unit: «метров» and «м», «м2» and «м²». One that wasn't said agrees with any. */
export function unitsAgree(said: string | null, unit: string): boolean {
  return !said?.trim() || unitKey(said) === unitKey(unit);
}

const PIECES = new Set(['шт', 'компл', 'точка']);

/**
 * Whether so many of the one are as many of the other: six points are six pieces, and so is a sack or a roll, for
 * which there is no unit.
 */
export function countsAs(said: string | null, counted: string): boolean {
  const written = said ?? '';
  const isNamed = isMeasure(written) || normalizeUnit(written, {extra: true});
  const isPiece = PIECES.has(unitKey(written)) || !isNamed;
  return (isPiece && PIECES.has(unitKey(counted))) || unitsAgree(said, counted);
}
