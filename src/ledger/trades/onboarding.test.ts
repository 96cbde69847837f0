/*
 * Starting the books from picked trades, and adding a trade's rows to books that already hold the
 * user's own, are both checked here through the same call. Before each test a new in-memory
 * database is filled with the shipped presets, so the call reads real content and the expected
 * counts follow that content. The first group covers the run-once rule and the settings it writes;
 * the second puts rows into the tables directly and then looks at which of them were matched, kept
 * or doubled.
 */
import {eq} from 'drizzle-orm';
import {beforeEach, describe, expect, it} from 'vitest';
import {seedShippedContent} from '#/content/shipped';
import type {Database} from '#/db/database';
import {stamp} from '#/db/deps';
import {consumptionNorms, materials, workTypes} from '#/db/schema/ledger';
import {getSetting, setSetting} from '#/db/settings';
import {fixedDeps, memoryDb} from '../../../tests/support';
import {applyPresetFromCache, isOnboarded} from './onboarding';

const deps = fixedDeps();

let db: Database;
beforeEach(() => {
  db = memoryDb();
  seedShippedContent(db, deps);
});

const works = () => db.select().from(workTypes).all();
const cards = () => db.select().from(materials).all();
const norms = () => db.select().from(consumptionNorms).all();

describe('starting the books', () => {
  // The counts stand for works, materials and norms, in the order in which the test reads the
  // tables. They change whenever the shipped presets do.
  it.each([
    {keys: ['electrical'], added: [13, 8, 3]},
    {
      keys: [
        'hvac',
        'electrical',
        'low_current',
        'access_control',
        'fire_alarm',
        'plumbing',
        'finishing',
      ],
      added: [86, 43, 19],
    },
  ])('with $keys adds every work, material and norm once', ({keys, added}) => {
    expect(isOnboarded(db)).toBe(false);
    expect(applyPresetFromCache(db, keys, deps)).toBe(true);
    expect([works(), cards(), norms()].map(rows => rows.length)).toEqual(added);
    expect(getSetting(db, 'active_preset')).toBe(keys.join(','));
    expect(isOnboarded(db)).toBe(true);
  });

  // The empty list joins to an empty string, so 'none' is stored in its place. That row alone
  // makes the second call return false, although this call names a real trade.
  it('happens once, also without a trade', () => {
    expect(applyPresetFromCache(db, [], deps)).toBe(true);
    expect(applyPresetFromCache(db, 'electrical', deps)).toBe(false);
    expect(works()).toEqual([]);
    expect(getSetting(db, 'active_preset')).toBe('none');
    expect(getSetting(db, 'consumables_mode')).toBe('items');
  });

  it('leaves the chosen way of counting consumables', () => {
    setSetting(db, 'consumables_mode', 'monthly_sum', deps);
    applyPresetFromCache(db, null, deps);
    expect(getSetting(db, 'consumables_mode')).toBe('monthly_sum');
  });

  // All presets are read before the first row is written, and the error leaves the transaction, so
  // 'electrical' adds nothing either.
  it('leaves nothing behind when one of the trades is missing', () => {
    expect(() => applyPresetFromCache(db, ['electrical', 'roofing'], deps)).toThrow(
      'Пресет roofing не найден в content_packs',
    );
    expect(works()).toEqual([]);
    expect(isOnboarded(db)).toBe(false);
  });
});

describe('a trade added to books that already have rows', () => {
  // These helpers insert without the services, so the rows look like ones the user typed: a work
  // gets no preset key at all.
  const addWork = (name: string, unit: 'м' | 'ч') => {
    const work = {...stamp(deps), name, unit, default_price: 12_345};
    db.insert(workTypes).values(work).run();
    return work;
  };
  const addMaterial = (name: string, preset_key: string | null) => {
    const material = {...stamp(deps), name, unit: 'м', preset_key};
    db.insert(materials).values(material).run();
    return material;
  };
  const addNorm = (work_type_id: string, material_id: string, deleted_at: string | null) =>
    db
      .insert(consumptionNorms)
      .values({...stamp(deps), work_type_id, material_id, qty_per_unit: 7, deleted_at})
      .run();

  // The trade has 13 works. The one in metres is matched in spite of its small first letter, so 12
  // are new and 2 + 12 rows stand; the hourly one has the same name but another unit, and stays
  // apart.
  it('takes the user’s own work for its own and leaves name and price', () => {
    const own = addWork('прокладка кабеля', 'м');
    const hourly = addWork('Прокладка кабеля', 'ч');
    applyPresetFromCache(db, 'electrical', deps);
    expect(works()).toHaveLength(2 + 12);
    expect(works().find(work => work.id === own.id)).toMatchObject({
      ...own,
      updated_at: deps.now(),
      preset_key: 'cable_laying',
    });
    expect(works().find(work => work.id === hourly.id)).toMatchObject(hourly);
  });

  // The first card is found by its preset key although its name differs, the second by name
  // despite the small letter and the double space. With 8 materials in the trade, 6 are added to
  // these 2.
  it('finds materials by their origin or by name, and changes neither', () => {
    const renamed = addMaterial('Кабель на розетки', 'cable_vvg_3x25');
    const typed = addMaterial('кабель  ВВГнг-LS 3×1,5', null);
    applyPresetFromCache(db, 'electrical', deps);
    expect(cards()).toHaveLength(8);
    for (const card of [renamed, typed]) {
      expect(cards().find(({id}) => id === card.id)).toMatchObject(card);
    }
  });

  // A live norm blocks the preset's one for the same work and material, so 7 stays alone. A
  // deleted one doesn't block it, and 1.05 is added as a second row; the query reads deleted rows
  // too.
  it.each([
    {deleted_at: null, quantities: [7]},
    {deleted_at: deps.now(), quantities: [7, 1.05]},
  ])(
    'keeps a live norm of the user, not a deleted one: $deleted_at',
    ({deleted_at, quantities}) => {
      const laying = addWork('Прокладка кабеля', 'м');
      const cable = addMaterial('Кабель ВВГнг-LS 3×1,5', null);
      addNorm(laying.id, cable.id, deleted_at);
      applyPresetFromCache(db, 'electrical', deps);
      const ofCable = db
        .select({qty: consumptionNorms.qty_per_unit})
        .from(consumptionNorms)
        .where(eq(consumptionNorms.material_id, cable.id))
        .all();
      expect(ofCable.map(norm => norm.qty)).toEqual(quantities);
    },
  );
});
