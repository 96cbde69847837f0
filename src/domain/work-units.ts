import type {WorkUnit} from './enumerations';
import {EXTRA_UNITS_ON, EXTRA_WORK_UNITS, WORK_UNITS} from './enumerations';
import {trimEnd} from './trim-end';

const ALIASES: Record<WorkUnit, string[]> = {
  м: ['п.м', 'пм', 'м.п', 'мп', 'пог.м', 'метр', 'метра', 'метров'],
  'м²': ['м2', 'м^2', 'кв.м', 'квм', 'м.кв'],
  шт: ['ед', 'штук', 'штука', 'штуки'],
  компл: ['комплект', 'к-т', 'кт'],
  ч: ['час', 'чел.-ч', 'чел.ч', 'чел/ч', 'нормо-час'],
  точка: ['т', 'тчк', 'точки', 'точек'],
  'м³': ['м3', 'м^3', 'куб.м', 'кубм', 'м.куб', 'куб', 'кубометр'],
  кг: ['килограмм', 'килограмма', 'килограммов'],
  л: ['литр', 'литра', 'литров'],
  упак: ['уп', 'упаковка', 'упаковки', 'упаковок'],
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

/** The work unit that a written unit means, or null. */
export function normalizeUnit(
  written: string,
  {extra = EXTRA_UNITS_ON}: {extra?: boolean} = {},
): WorkUnit | null {
  const text = trimEnd(written.toLowerCase().replaceAll('ё', 'е').replace(/\s+/g, ''), '.');
  return STANDARD.get(text) ?? (extra ? EXTRA.get(text) : undefined) ?? null;
}
