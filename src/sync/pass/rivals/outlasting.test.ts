/*
 * Checks what becomes of a correction on one device when the other deletes, hides or joins the
 * record it concerns. openDevices gives two synced devices a work with its price on an object, its
 * norm and a draft report; the tests pick from its named acts, do them apart and sync in turn.
 * story reads what is still live, to be compared with BEFORE overlaid with the expected change. A
 * correction outlasts a deletion, goes over to the surviving card after a join, and waits for the
 * user when the whole object is gone.
 */
import {describe, expect, test} from 'vitest';
import {mergeMaterials} from '#/assistant/audit/merge-materials';
import {mergeWorkTypes} from '#/assistant/audit/merge-works';
import type {Database} from '#/db/database';
import {deleteNorm, listNorms, upsertNorm} from '#/ledger/prices/norms';
import {
  addKnownWorkToObject,
  removeObjectWork,
  setObjectWorkPrice,
} from '#/ledger/prices/object-price-list';
import {createWorkType, renameWorkType, setWorkTypePrice} from '#/ledger/prices/work-types';
import {getMaterialOrThrow, updateMaterial} from '#/ledger/stock/materials';
import {deleteMaterial, deleteObject, deleteWorkType, hideWorkType} from '#/ledger/trash/deletion';
import {listTrash} from '#/ledger/trash/trash';
import {createReport, deleteDraft, saveDraft} from '#/reports/records/records';
import {teamHasOutgoing} from '#/sync/capture/state';
import {settledClashes} from '#/sync/pass/rivals/settled-clashes';
import {liveInScope, liveOnServer} from '../../../../tests/sync/expected-records';
import {column, openSyncingBooks} from '../../../../tests/sync/syncing-books';
import type {Device} from '../../../../tests/sync/three-devices';
import {DONE, reportLine} from '../../../../tests/sync/three-devices';

const PERIOD = {from: '2026-03-01', to: '2026-03-31'};

/** Plastering costs 500 on the house, and takes 10 kg of plaster. */
async function openDevices() {
  const books = await openSyncingBooks();
  const {db, deps, site, material} = books;
  const plaster = material({name: 'Штукатурка', unit: 'кг'});
  const work = createWorkType(db, {name: 'Стены', unit: 'м²', default_price: 500}, deps);
  const line = addKnownWorkToObject(db, site, work, 500, deps);
  upsertNorm(db, {work_type_id: work, material_id: plaster, qty_per_unit: 10}, deps);
  // One norm exists at this point, so the first id listed is that of the norm just made.
  const [norm] = listNorms(db).map(({id}) => id);
  // These two serve the joins, as the cards that live on.
  const [other, otherWork] = [
    material({name: 'Гипс', unit: 'кг'}),
    createWorkType(db, {name: 'Откосы', unit: 'м²', default_price: 300}, deps),
  ];
  const draft = createReport(db, site, () => [reportLine('Щит')], deps);
  const desk = await books.secondPhone();
  for (const device of [books, desk, books]) await device.sync();

  // Renaming the plaster hands over the whole card, read from the device that does it, so its
  // other fields stay as that device has them. Billing the cable replaces the lines of the draft:
  // the bill then has Кабель and no longer Щит.
  const acts = {
    'renames the work': on => renameWorkType(on.db, work, 'Стены под маяк', on.deps),
    'asks 600 for the work': on => setWorkTypePrice(on.db, work, 600, on.deps),
    'deletes the work': on => deleteWorkType(on.db, work, on.deps),
    'hides the work': on => hideWorkType(on.db, work, on.deps),
    'renames the plaster': on =>
      updateMaterial(
        on.db,
        plaster,
        {...getMaterialOrThrow(on.db, plaster), name: 'Ротбанд'},
        on.deps,
      ),
    'joins the plaster with another': on => mergeMaterials(on.db, other, plaster, on.deps),
    'joins the work with another': on => mergeWorkTypes(on.db, otherWork, work, on.deps),
    'deletes the plaster': on => deleteMaterial(on.db, plaster, on.deps),
    'asks 700 on the house': on => setObjectWorkPrice(on.db, line, 700, on.deps),
    'takes the work off the house': on => removeObjectWork(on.db, line, on.deps),
    'takes 12 kg': on =>
      upsertNorm(on.db, {work_type_id: work, material_id: plaster, qty_per_unit: 12}, on.deps),
    'deletes the norm': on => deleteNorm(on.db, norm!, on.deps),
    'bills the cable': on =>
      saveDraft(on.db, draft, {period: PERIOD, lines: [reportLine('Кабель')]}, on.deps),
    'deletes the draft': on => deleteDraft(on.db, draft, on.deps),
    'deletes the house': on => deleteObject(on.db, site, on.deps),
  } satisfies Record<string, (on: Device) => unknown>;

  // Both field and table go into the SQL as text, so that a subquery can stand in for a table.
  const live = (of: Database, field: string, table: string) =>
    column<string | number>(of, `SELECT ${field} FROM ${table} WHERE deleted_at IS NULL`);
  // The work and the plaster are narrowed to one id, or the cards kept for the joins would show as
  // well; an empty list means that the card is gone. The other fields read whole tables, so a
  // record brought back twice would show as a second entry.
  const story = (of: Database) => ({
    work: live(
      of,
      `name || ' ' || default_price`,
      `(SELECT * FROM work_types WHERE id = '${work}')`,
    ),
    plaster: live(of, 'name', `(SELECT * FROM materials WHERE id = '${plaster}')`),
    prices: live(of, 'price', 'object_works'),
    norms: live(of, 'qty_per_unit', 'consumption_norms'),
    bill: live(of, 'name', 'report_lines'),
  });
  return {...books, devices: {phone: books as Device, desk}, acts, story};
}

type Books = Awaited<ReturnType<typeof openDevices>>;
type Act = keyof Books['acts'];

/**
 * What an outcome does not name must equal this exactly. A renamed work that survives its deletion
 * must therefore still have its price of 500 on the house and its norm of 10.
 */
const BEFORE = {
  ...{work: ['Стены 500'], plaster: ['Штукатурка'], prices: [500], norms: [10], bill: ['Щит']},
};

// The time of the correction and the order of sending vary independently, and the four pairs share
// one table of outcomes: neither being older nor arriving later costs the correction its place.
describe.each([
  ['before', 'first'],
  ['before', 'last'],
  ['after', 'first'],
  ['after', 'last'],
])('a correction made %s the deletion, and sent %s', (made, sent) => {
  // Correcting a price or a norm also saves the card it belongs to: 700 asked on the house against
  // a deleted work leaves Стены 500 live.
  test.each<[Act, Act, Partial<ReturnType<Books['story']>>]>([
    ['renames the work', 'deletes the work', {work: ['Стены под маяк 500']}],
    ['asks 600 for the work', 'hides the work', {work: ['Стены 600']}],
    ['renames the plaster', 'deletes the plaster', {plaster: ['Ротбанд']}],
    ['asks 700 on the house', 'takes the work off the house', {prices: [700]}],
    ['asks 700 on the house', 'deletes the work', {prices: [700]}],
    ['takes 12 kg', 'deletes the norm', {norms: [12]}],
    ['takes 12 kg', 'deletes the work', {norms: [12]}],
    ['takes 12 kg', 'deletes the plaster', {norms: [12]}],
    ['bills the cable', 'deletes the draft', {bill: ['Кабель']}],
  ])('the desk %s, and stands though the phone %s', async (corrects, deletes, outcome) => {
    const {devices, acts, story, onServer} = await openDevices();
    const {phone, desk} = devices;
    // The deletion is made at 11:00; this gives 10:00 for 'before' and 12:00 for 'after'.
    desk.deps.at(`2026-05-04T1${made === 'before' ? 0 : 2}:00:00.000Z`);
    acts[corrects](desk);
    phone.deps.at('2026-05-04T11:00:00.000Z');
    acts[deletes](phone);
    // Both clocks move past both acts, so that no device syncs at a time earlier than a change it
    // receives.
    for (const {deps} of [phone, desk]) deps.at('2026-05-04T13:00:00.000Z');
    const [first, last] = sent === 'first' ? [desk, phone] : [phone, desk];
    for (const device of [first, last, first, last]) {
      expect(await device.sync()).toMatchObject(DONE);
    }
    // The server is the yardstick for both devices: a record live on them but deleted there, or
    // the reverse, would fail below.
    const server = liveOnServer(onServer(), () => null);
    for (const {db} of [phone, desk]) {
      expect(story(db)).toEqual({...BEFORE, ...outcome});
      expect(teamHasOutgoing(db)).toBe(false);
      expect(liveInScope(db, () => null, server)).toEqual(server);
    }
    // The device that syncs last has the clash on record, its own state before the other's. When
    // the desk sends first, the phone is last and had deleted, hence true, then false.
    expect(settledClashes(last.db)).toMatchObject([
      {differs: [['deleted', sent === 'first', sent !== 'first']]},
    ]);
    // A record that is brought back must also leave the trash of the device that deleted it.
    expect(listTrash(phone.db, phone.deps)).toEqual([]);
  });
});

test.each<[before: Act[], deletes: Act, corrects: Act, Partial<ReturnType<Books['story']>>]>([
  [
    ['asks 600 for the work'],
    'deletes the work',
    'renames the work',
    {work: ['Стены под маяк 600']},
  ],
  [
    ['asks 700 on the house', 'takes 12 kg'],
    'deletes the work',
    'renames the work',
    {work: ['Стены под маяк 500'], prices: [700], norms: [12]},
  ],
  [
    ['renames the plaster'],
    'deletes the plaster',
    'takes 12 kg',
    {plaster: ['Ротбанд'], norms: [12]},
  ],
])(
  'the phone %j, sends it and %s: who then %s without having heard of either loses neither',
  async (before, deletes, corrects, outcome) => {
    const {devices, acts, story} = await openDevices();
    const {phone, desk} = devices;
    // The index gives 10:00 for the earlier acts and 11:00 for the deletion, each followed by a
    // sync. The server thus has the new values before the deletion, and the desk, which still
    // knows the old ones, must not bring those back: 600 stays 600, not 500.
    for (const [hour, does] of [before, [deletes]].entries()) {
      phone.deps.at(`2026-05-04T1${hour}:00:00.000Z`);
      for (const act of does) acts[act](phone);
      await phone.sync();
    }
    desk.deps.at('2026-05-04T12:00:00.000Z');
    acts[corrects](desk);
    for (const device of [desk, phone]) expect(await device.sync()).toMatchObject(DONE);
    for (const {db} of [phone, desk]) expect(story(db)).toEqual({...BEFORE, ...outcome});
  },
);

// A joined card stays gone, unlike a deleted one, while the correction holds on the record that
// now names the other card.
test.each<[Act, Act, Partial<ReturnType<Books['story']>>]>([
  ['joins the plaster with another', 'takes 12 kg', {plaster: [], norms: [12]}],
  ['joins the work with another', 'asks 700 on the house', {work: [], prices: [700]}],
])('the phone %s, and what the desk %s goes over, too', async (joins, corrects, outcome) => {
  const {devices, acts, story} = await openDevices();
  const {phone, desk} = devices;
  acts[joins](phone);
  acts[corrects](desk);
  for (const device of [phone, desk, phone]) expect(await device.sync()).toMatchObject(DONE);
  for (const {db} of [phone, desk]) {
    expect(story(db)).toEqual({...BEFORE, ...outcome});
    // Gathers the cards that live prices and norms name and looks for deleted ones among them. The
    // desk corrected a record that still named the old card, and sending it must not point the
    // record back there.
    const named = 'SELECT work_type_id AS id FROM object_works WHERE deleted_at IS NULL';
    const taken = 'SELECT material_id FROM consumption_norms WHERE deleted_at IS NULL';
    const cards =
      'SELECT id, deleted_at FROM work_types UNION SELECT id, deleted_at FROM materials';
    const gone = `SELECT id FROM (${cards}) WHERE deleted_at IS NOT NULL`;
    expect(column(db, `SELECT id FROM (${named} UNION ${taken}) WHERE id IN (${gone})`)).toEqual(
      [],
    );
    expect(settledClashes(db)).toEqual([]);
  }
});

test.each<Act>(['asks 700 on the house', 'bills the cable'])(
  'what went with its object waits for the user: the desk %s',
  async corrects => {
    const {devices, acts} = await openDevices();
    const {phone, desk} = devices;
    // Both acts bear the same time, so neither counts as the later one.
    for (const {deps} of [phone, desk]) deps.at('2026-05-04T11:00:00.000Z');
    acts[corrects](desk);
    acts['deletes the house'](phone);
    expect(await phone.sync()).toMatchObject(DONE);
    // Unlike the deletion of a single work or price, that of the object is not overruled by a
    // correction on it: the plain sync stops at 'conflict', and the one called with true goes
    // through.
    expect(await desk.sync()).toMatchObject({kind: 'conflict'});
    expect(await desk.sync(true)).toMatchObject(DONE);
  },
);

test('a card that is deleted again, once a correction has brought it back, lies in the trash once', async () => {
  const {devices, acts} = await openDevices();
  const {phone, desk} = devices;
  acts['deletes the plaster'](phone);
  acts['renames the plaster'](desk);
  // This round brings the card back under its new name, so that the next deletion is the second of
  // the same card.
  for (const device of [phone, desk, phone]) expect(await device.sync()).toMatchObject(DONE);
  phone.deps.at('2026-05-04T11:00:00.000Z');
  acts['deletes the plaster'](phone);
  // The match covers the length of the list too, so an entry left over from the first deletion
  // would fail.
  expect(listTrash(phone.db, phone.deps)).toMatchObject([{label: 'Материал · Ротбанд'}]);
});
