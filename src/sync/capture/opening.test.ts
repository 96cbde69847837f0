/*
 * Checks what enters and leaves the outbox when an object is opened to the team or closed again.
 * Each test starts from fresh captured books, makes ledger entries through the usual services, and
 * compares the queue or the refusal. Automatic opening is the one switch that outlives a test and
 * has to be put back.
 */
import {sql} from 'drizzle-orm';
import {describe, expect, it, onTestFinished} from 'vitest';
import {engineMessage} from '#/db/engine-message';
import {addBuyItem} from '#/ledger/buying/buy-list';
import {isObjectShared} from '#/ledger/crews/sharing';
import {createObject} from '#/ledger/objects/objects';
import {createMove} from '#/ledger/stock/moves';
import {expectRefused} from '../../../tests/books/books';
import {openCapturedBooks} from '../../../tests/sync/captured-books';
import {
  closeForTeam,
  openAllForTeam,
  openForTeam,
  personalMovesCount,
  setTeamAutoOpen,
  unsharedObjectIds,
} from './opening';
import {validateTeamRecord} from './record-check';
import {writeTeamState} from './state';

const RECEIVING = 'Идёт приём данных с сервера. Повторите через минуту.';

describe('opening an object', () => {
  it('queues all its rows with the cards that they need, and nothing else', () => {
    const {db, deps, object, priced, work, buy, material, outbox} = openCapturedBooks();
    const [dacha, garage] = [object('Дача'), object('Гараж')];
    const entered = {object_id: dacha, photo_uris: ['file:///a.jpg']};
    work(priced('Розетка', 100, 'шт', dacha), 2, '2026-03-10', entered);
    buy(material(), 2, 500, dacha, {cash_out: true});
    // Belongs to the other object. If it leaked, `materials` and the purchase tables would stand
    // twice in the sorted list below, which keeps repeats.
    buy(material({name: 'Гофра'}), 2, 500, garage);

    expect(openForTeam(db, dacha, deps)).toBe(true);
    const queued = outbox();
    expect(queued.map(({entity}) => entity).sort()).toEqual([
      ...['cash_ops', 'material_stock', 'materials', 'object_works', 'objects', 'output_items'],
      ...['output_photos', 'outputs', 'purchase_items', 'purchases', 'work_types'],
    ]);
    // A second opening reports false and must leave the queue exactly as it was.
    expect(openForTeam(db, dacha, deps)).toBe(false);
    expect(outbox()).toEqual(queued);
  });

  it('tells of the purchase that brought an item of an object opened before', () => {
    const {db, deps, object, buy, material, outbox} = openCapturedBooks();
    const [dacha, garage] = [object('Дача'), object('Гараж')];
    const cable = material();
    addBuyItem(db, {name: 'Кабель', material_id: cable, object_id: dacha, who: 'self'}, deps);
    const purchase = buy(cable, 2, 500, garage);
    // The item is wanted on the cottage, but its purchase lies on the garage. Opening the garage
    // has to touch the item again, and the queue still holds one record for it, now with the
    // purchase named.
    for (const id of [dacha, garage]) openForTeam(db, id, deps);
    expect(outbox('buy_items')).toMatchObject([{data: {done_purchase_id: purchase}}]);
  });

  it('gives stock rows of an old release ids that travel, the same in every copy', () => {
    const [one, other] = ['a', 'b'].map(digit => {
      const {db, deps, object, buy, material, outbox} = openCapturedBooks();
      const dacha = object('Дача');
      buy(material(), 2, 500, dacha);
      // Thirty-two equal digits without dashes are no id that travels. Opening replaces it with
      // one computed from the object and material ids, so two separate books with the same object
      // and material arrive at the same id, though they began with different ones.
      db.run(sql`UPDATE material_stock SET id = ${digit.repeat(32)} WHERE object_id = ${dacha}`);
      openForTeam(db, dacha, deps);
      return outbox('material_stock').map(
        ({entity, id, data, updated_at, deleted}) =>
          validateTeamRecord({entity, id, data, updated_at, deleted}).id,
      );
    });
    expect(one).toHaveLength(1);
    expect(other).toEqual(one);
  });

  it('is refused for a deleted one, and while records come in', () => {
    const {db, deps, object} = openCapturedBooks();
    const gone = object('Дача', {deleted_at: deps.now()});
    expectRefused(db, () => openForTeam(db, gone, deps), 'Объект не найден');
    expectRefused(db, () => closeForTeam(db, gone), 'Объект не найден');
    // The id ends up inside raw SQL text, so its format has to be checked before any statement is
    // built.
    expect(() => openForTeam(db, `' OR 1 --`, deps)).toThrow(/invalid_format/);

    setTeamAutoOpen(true);
    // The switch is module state. Left on after a failure, it would open every object that later
    // tests create.
    onTestFinished(() => setTeamAutoOpen(false));
    expect(isObjectShared(db, createObject(db, {name: 'Гараж'}, deps))).toBe(true);
    writeTeamState(db, {suppressed: 1});
    // With automatic opening on, creating an object opens it too, so the refusal reaches
    // `createObject`.
    expectRefused(db, () => createObject(db, {name: 'Баня'}, deps), RECEIVING);
  });

  it("never happens to another owner's object", () => {
    const {db, deps, crewObject} = openCapturedBooks();
    const foreign = crewObject();
    expect(openForTeam(db, foreign, deps)).toBe(false);
    // Such an object is also left out of the unshared ones, or `openAllForTeam` would try it on
    // each run.
    expect([isObjectShared(db, foreign), unsharedObjectIds(db)]).toEqual([false, []]);
  });

  it('goes oldest first, and on past one that is blocked', async () => {
    const {db, deps, object, outbox, transferMarker} = openCapturedBooks();
    // Created youngest first, so the order old, young in the queue can come from `created_at`
    // alone and not from the order of insertion.
    const [young, blocked, old] = ['2026', '2025', '2024'].map(year =>
      object(year, {created_at: `${year}-01-01T00:00:00.000Z`}),
    );
    transferMarker(blocked!);
    // The error of the blocked object surfaces after the loop, when 2024 and 2026 are both open
    // already.
    expect(await openAllForTeam(db, deps).catch(engineMessage)).toContain('Объект перенесён');
    expect(outbox().map(({id}) => id)).toEqual([old, young]);

    db.run(sql`DELETE FROM razu_transfer_markers`);
    // Just the formerly blocked object is left for the first run, and nothing for the second.
    expect([await openAllForTeam(db, deps), await openAllForTeam(db, deps)]).toEqual([1, 0]);
  });
});

describe('closing an object', () => {
  it('withdraws what the server knows, and leaves no trace of the rest', () => {
    const {db, site, priced, buy, material, outbox, confirmAll} = openCapturedBooks();
    const line = priced('Розетка', 100);
    confirmAll();
    // Bought after `confirmAll`, so the server has not heard of these rows and they vanish from
    // the queue without a withdrawal.
    buy(material(), 2, 500, site);
    expect(closeForTeam(db, site)).toBe(true);
    // The work line is withdrawn before its object, against the order of sending, so no record is
    // left naming one already withdrawn.
    expect(outbox()).toMatchObject([line, site].map(id => ({id, deleted: true})));
    expect(closeForTeam(db, site)).toBe(false);
  });

  it('waits for the records of its crews', () => {
    const {db, site} = openCapturedBooks();
    expectRefused(
      db,
      () => closeForTeam(db, site, {hasUnacceptedCrewRecords: () => true}),
      'Есть непринятые записи бригады. Примите или отклоните их, потом закройте объект.',
    );
  });
});

it('counts the moves that tie an object to personal ones', () => {
  const {db, deps, object, buy, material} = openCapturedBooks();
  const [dacha, garage, cable] = [object('Дача'), object('Гараж'), material()];
  buy(cable, 9, 500, dacha);
  // One move goes to the garage and one to the warehouse. The latter has a null target, joins no
  // other object and is not counted.
  for (const to_object_id of [garage, null]) {
    const move = {material_id: cable, from_object_id: dacha, to_object_id, qty: 1};
    createMove(db, {...move, move_date: '2026-03-10'}, deps);
  }
  expect(personalMovesCount(db, dacha)).toBe(1);
  openForTeam(db, garage, deps);
  // What counts is whether the other side is shared. Seen from the cottage the garage now is,
  // which gives 0; seen from the garage the cottage still isn't, which gives 1.
  expect([dacha, garage].map(id => personalMovesCount(db, id))).toEqual([0, 1]);
});
