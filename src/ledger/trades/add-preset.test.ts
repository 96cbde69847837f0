/*
 * Checks that adding a trade to books already in use brings only what is missing and respects what
 * the user has renamed, repriced, removed, merged or made himself. Each test gets a fresh database
 * with the shipped content and no trade chosen, then calls `addPresetWorks` and reads its counts
 * of works, materials and norms together with the rows. The counts tie the cases together:
 * electrical gives 13 works, 8 materials and 3 norms on empty books, and later tests measure
 * against that.
 */
import {eq} from 'drizzle-orm';
import {beforeEach, describe, expect, it} from 'vitest';
import {mergeMaterials} from '#/assistant/audit/merge-materials';
import {mergeWorkTypes} from '#/assistant/audit/merge-works';
import {seedShippedContent} from '#/content/shipped';
import type {Database} from '#/db/database';
import {stamp} from '#/db/deps';
import {consumptionNorms, materials, workTypes} from '#/db/schema/ledger';
import {getSetting} from '#/db/settings';
import {createObject} from '#/ledger/objects/objects';
import {listNorms, upsertNorm} from '#/ledger/prices/norms';
import {addKnownWorkToObject} from '#/ledger/prices/object-price-list';
import {createWorkType, listWorkTypes} from '#/ledger/prices/work-types';
import {createMaterial, listMaterials} from '#/ledger/stock/materials';
import {hideWorkType} from '#/ledger/trash/deletion';
import {fixedDeps, memoryDb} from '../../../tests/support';
import {addedPresetKeys, addPresetWorks} from './add-preset';
import {applyPresetFromCache} from './onboarding';

const deps = fixedDeps();
const NOTHING = {works: 0, materials: 0, norms: 0};

let db: Database;
// The empty list chooses no trade, so `addedPresetKeys` starts out empty and whatever a test finds
// was brought by its own calls.
beforeEach(() => {
  db = memoryDb();
  seedShippedContent(db, deps);
  applyPresetFromCache(db, [], deps);
});

/**
 * Whole rows are compared, so a column changed in place shows up as well as a row added.
 */
const everything = () =>
  [workTypes, materials, consumptionNorms].map(table => db.select().from(table).all());

describe('a trade added later', () => {
  it('brings all that is missing, once', () => {
    expect([...addedPresetKeys(db)]).toEqual([]);
    expect(addPresetWorks(db, 'electrical', deps)).toEqual({works: 13, materials: 8, norms: 3});
    expect(addPresetWorks(db, 'plumbing', deps).works).toBeGreaterThan(0);
    // Adding the same trade again must neither bring anything nor list its key twice in the
    // setting below.
    expect(addPresetWorks(db, 'electrical', deps)).toEqual(NOTHING);
    expect(getSetting(db, 'active_preset')).toBe('electrical,plumbing');
    expect(() => addPresetWorks(db, 'roofing', deps)).toThrow('Пресет roofing не найден');
  });

  it('leaves names, prices and norms as the user has them', () => {
    addPresetWorks(db, 'electrical', deps);
    // There is no condition, so every work takes the same foreign name and price. A repeated call
    // can't recognise its works by name here and still has to add none.
    db.update(workTypes).set({name: 'По-своему', default_price: 1}).run();
    db.update(consumptionNorms).set({qty_per_unit: 99}).run();
    const before = everything();
    expect(addPresetWorks(db, 'electrical', deps)).toEqual(NOTHING);
    expect(everything()).toEqual(before);
  });

  it('adds no norm to a work that takes the same material by one of the user’s', () => {
    const work = {name: 'Разводка трубы ППР', unit: 'м' as const, default_price: 450_00};
    const pipe = {name: 'Труба PPR 20', unit: 'м', is_consumable: false};
    const [work_type_id, material_id] = [
      createWorkType(db, work, deps),
      createMaterial(db, pipe, deps),
    ];
    // The user's norm exists before the trade comes. One brought along for the same work would
    // appear as a second name in the list, and the pipe would be counted twice in the work's use.
    upsertNorm(db, {work_type_id, material_id, qty_per_unit: 1.1}, deps);
    const norms = () => listNorms(db, [work_type_id]).map(norm => norm.material_name);
    addPresetWorks(db, 'plumbing', deps);
    expect(norms()).toEqual(['Труба PPR 20']);
  });

  it('brings back a removed work, unless the user has made the same one himself', () => {
    addPresetWorks(db, 'electrical', deps);
    const isLaying = eq(workTypes.preset_key, 'cable_laying');
    // The odd price tells a revived row from a new one: the same row must come back live and still
    // at 777.
    db.update(workTypes).set({deleted_at: deps.now(), default_price: 777}).where(isLaying).run();
    expect(addPresetWorks(db, 'electrical', deps)).toEqual({...NOTHING, works: 1});
    const laying = db.select().from(workTypes).where(isLaying).get();
    expect(laying).toMatchObject({deleted_at: null, default_price: 777});

    db.update(workTypes).set({deleted_at: deps.now()}).where(isLaying).run();
    // Lower case and a double space still make it the same work. It has no preset key, so it can
    // be recognised only by its name and unit, and the removed row stays removed.
    const own = {...stamp(deps), name: 'прокладка  кабеля', unit: 'м' as const, default_price: 5};
    db.insert(workTypes).values(own).run();
    expect(addPresetWorks(db, 'electrical', deps)).toMatchObject({works: 0});
  });

  it('brings back nothing that the user has merged into his own', () => {
    addPresetWorks(db, 'low_current', deps);
    const card = {name: 'Хомут', unit: 'шт', is_consumable: false};
    const own = [
      createWorkType(db, {name: 'Тяну кабель', unit: 'м', default_price: 5}, deps),
      createMaterial(db, card, deps),
    ] as const;
    // Looks the row up by its preset key, as the trade brought it. If the trade stops bringing
    // that key, the test fails here instead of passing with nothing merged.
    const broughtAs = (table: typeof workTypes | typeof materials, key: string) =>
      db.select({id: table.id}).from(table).where(eq(table.preset_key, key)).get()!.id;
    // The user's own card comes first and is the one kept; the brought one goes into it.
    mergeWorkTypes(db, own[0], broughtAs(workTypes, 'utp_laying'), deps);
    mergeMaterials(db, own[1], broughtAs(materials, 'cable_ties'), deps);
    // A different trade is added, so what keeps the merged cards away can't be merely that their
    // trade is already there.
    addPresetWorks(db, 'access_control', deps);
    const names = [...listWorkTypes(db), ...listMaterials(db)].map(({name}) => name);
    expect(names).not.toContain('Прокладка кабеля в гофре / коробе');
    expect(names).not.toContain('Стяжка нейлоновая');
  });

  it('brings back a work of its name that the user had hidden, at his price', () => {
    const work = {name: 'прокладка  кабеля', unit: 'м' as const, default_price: 5};
    const id = createWorkType(db, work, deps);
    addKnownWorkToObject(db, createObject(db, {name: 'Дом'}, deps), id, 5, deps);
    hideWorkType(db, id, deps);
    // Still 13, as on empty books: the revived work counts as one of them and no twin is made
    // beside it. It keeps the user's spelling and his price of 5.
    expect(addPresetWorks(db, 'electrical', deps).works).toBe(13);
    expect(listWorkTypes(db).find(own => own.id === id)).toMatchObject(work);
  });

  // One material found leaves 8 - 1 = 7 to add. Case, spacing and the sign between 3 and 1,5 don't
  // matter, but the unit does: the same cable kept by the coil is another material, so all 8 are
  // added.
  it.each([
    ['кабель  ВВГнг-LS 3*1,5', 'м', 7],
    ['Кабель ВВГнг-LS 3х1,5', 'м', 7],
    ['Кабель ВВГнг-LS 3×1,5', 'бухта', 8],
  ])('finds the material «%s», %s, among the user’s', (name, unit, added) => {
    db.insert(materials)
      .values({...stamp(deps), name, unit})
      .run();
    expect(addPresetWorks(db, 'electrical', deps).materials).toBe(added);
  });
});
