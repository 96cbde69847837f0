/*
 * Merges two small trades that are built to collide and compares the whole result. The second
 * fixture spreads the first, so it inherits `prices_note`; the expected object lacks that field,
 * which proves that a merge drops it.
 */
import {describe, expect, it} from 'vitest';
import {mergePresets} from './merge-presets';
import type {Preset} from './preset-format';

const work = (key: string, name: string, unit: 'м' | 'шт', default_price: number) => ({
  key,
  name,
  unit,
  default_price,
});
const material = (key: string, name: string) => ({key, name, unit: 'м', is_consumable: false});

const wiring: Preset = {
  key: 'wiring',
  version: 2,
  title: 'Проводка',
  description: 'Кабель.',
  prices_note: 'Цены ориентировочные.',
  work_types: [work('laying', 'Прокладка кабеля', 'м', 9000), work('point', 'Точка', 'шт', 500)],
  materials: [material('cable', 'Кабель чёрный')],
  consumption_norms: [{work_key: 'laying', material_key: 'cable', qty_per_unit: 1.05}],
};
/**
 * Each row tests one rule against `wiring`. `route` is the same work as `laying` by name, despite
 * case and spacing. `laying` has another name and unit, so it must survive under a new key.
 * `point` shares key and unit, so it counts as the same work although the name differs.
 */
const network: Preset = {
  ...wiring,
  key: 'network',
  version: 1,
  title: 'Сеть',
  description: 'Витая пара.',
  work_types: [
    work('route', 'прокладка  КАБЕЛЯ', 'м', 7000),
    work('laying', 'Укладка лотка', 'шт', 3000),
    work('point', 'Точка доступа', 'шт', 800),
  ],
  materials: [material('black_cable', 'Кабель черный'), material('tray', 'Лоток')],
  consumption_norms: [
    {work_key: 'route', material_key: 'black_cable', qty_per_unit: 1.2},
    {work_key: 'laying', material_key: 'tray', qty_per_unit: 1},
  ],
};

describe('merging trades', () => {
  it('keeps one row for each work and material, the earlier one', () => {
    // Version 2 is the higher of 2 and 1. The norm route/black_cable turns into laying/cable,
    // where 1.05 already stands, so its 1.2 is lost. The tray norm follows its work to `laying_2`.
    expect(mergePresets([wiring, network])).toEqual({
      key: 'wiring__network',
      version: 2,
      title: 'Проводка + Сеть',
      description: 'Кабель. Витая пара.',
      work_types: [...wiring.work_types, work('laying_2', 'Укладка лотка', 'шт', 3000)],
      materials: [...wiring.materials, material('tray', 'Лоток')],
      consumption_norms: [
        {work_key: 'laying', material_key: 'cable', qty_per_unit: 1.05},
        {work_key: 'laying_2', material_key: 'tray', qty_per_unit: 1},
      ],
    });
  });

  it('returns a single trade as it is and refuses none', () => {
    // `toBe` compares identity: a single trade comes back as the same object, not a copy.
    expect(mergePresets([wiring])).toBe(wiring);
    expect(() => mergePresets([])).toThrow('нет пресетов для объединения');
  });
});
