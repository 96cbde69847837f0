/*
 * Exercises the life of stored packs: first seeding, upgrade, refusal of older versions, and
 * return after deletion. Each test starts from a new in-memory database, while the shipped bundle
 * is parsed once and shared. The version number decides every case here.
 */
import {eq} from 'drizzle-orm';
import {beforeEach, describe, expect, it} from 'vitest';
import type {Database} from '#/db/database';
import {contentPacks} from '#/db/schema/records';
import {fixedDeps, memoryDb} from '../../tests/support';
import {parseContentBundle} from './bundle-format';
import {ensureSeeded, listCachedPresets, readCachedPreset, storeContentBundle} from './pack-store';
import type {Preset} from './preset-format';
import {bundledFiles, bundledManifest, seedShippedContent} from './shipped';

/**
 * Shared by all tests, so the test that compares timestamps sets the clock itself before each
 * write.
 */
const deps = fixedDeps();
const shipped = parseContentBundle(bundledManifest, bundledFiles);
/**
 * Wraps one preset as the smallest input storeContentBundle accepts, which needs only `packs`.
 */
const pack = (preset: Preset) => ({
  packs: [{kind: 'preset' as const, key: preset.key, version: preset.version, payload: preset}],
});

let db: Database;
beforeEach(() => {
  db = memoryDb();
});

describe('stored content', () => {
  it('is what the build ships, in its order, and is stored once', () => {
    // Nine packs are the seven trades below plus report extras and insights. The second call finds
    // equal versions and changes no row.
    expect(ensureSeeded(db, shipped, deps)).toEqual({packsUpdated: 9, appliedPreset: null});
    expect(ensureSeeded(db, shipped, deps)).toEqual({packsUpdated: 0, appliedPreset: null});
    expect(listCachedPresets(db).map(preset => preset.title)).toEqual([
      'Электромонтаж',
      'Слаботочка: СКС и видеонаблюдение',
      'СКУД и домофоны',
      'Пожарная и охранная сигнализация (АПС, СОУЭ)',
      'Сантехника',
      'Отделка / универсал',
      'Кондиционеры и вентиляция',
    ]);
  });

  it('never goes back to an older version', () => {
    seedShippedContent(db, deps);
    const electrical = readCachedPreset(db, 'electrical');
    const fromServer = {...electrical, version: 3, title: 'Электрика'};
    expect(storeContentBundle(db, pack(fromServer), deps)).toBe(1);
    // Same version 3 but another title: the comparison is strict, so the row stays as it was and
    // the count is 0.
    expect(storeContentBundle(db, pack({...electrical, version: 3}), deps)).toBe(0);

    // The build ships version 2 of this pack, below the stored 3, so seeding must leave the
    // server's title in place.
    seedShippedContent(db, deps);
    expect(readCachedPreset(db, 'electrical')).toEqual(fromServer);
  });

  it('takes a newer shipped pack at the next start, into the same row', () => {
    // Relies on the electrical trade being first in the bundle. Version 1 is lower than the
    // shipped 2, which makes the later seeding an upgrade.
    const older = {...(shipped.packs[0]!.payload as Preset), version: 1, title: 'Старое'};
    deps.at('2026-01-01T00:00:00.000Z');
    storeContentBundle(db, pack(older), deps);
    const stored = () =>
      db.select().from(contentPacks).where(eq(contentPacks.key, 'electrical')).get()!;
    // Remembered to prove that the upgrade updates the row in place instead of replacing it.
    const {id, created_at} = stored();

    deps.at('2026-02-01T00:00:00.000Z');
    seedShippedContent(db, deps);
    expect(stored()).toMatchObject({
      id,
      created_at,
      updated_at: '2026-02-01T00:00:00.000Z',
      fetched_at: '2026-02-01T00:00:00.000Z',
      version: 2,
    });
    expect(readCachedPreset(db, 'electrical').title).toBe('Электромонтаж');
  });

  it('comes back from a deletion only with a higher version', () => {
    seedShippedContent(db, deps);
    const hvac = readCachedPreset(db, 'hvac');
    // A soft delete: the row stays in the table and keeps its version.
    db.update(contentPacks).set({deleted_at: deps.now()}).where(eq(contentPacks.key, 'hvac')).run();
    // The shipped version equals that of the deleted row, so seeding does not revive it, and the
    // read below throws.
    seedShippedContent(db, deps);
    expect(() => readCachedPreset(db, 'hvac')).toThrow('Пресет hvac не найден в content_packs');
    // Version 2 beats the stored one, and the same update that writes the payload clears
    // `deleted_at`.
    storeContentBundle(db, pack({...hvac, version: 2}), deps);
    expect(readCachedPreset(db, 'hvac').version).toBe(2);
  });
});
