import {sql} from 'drizzle-orm';
import {describe, expect, it, vi} from 'vitest';
import type {Database} from '#/db/database';
import {stamp} from '#/db/deps';
import {outputPhotos} from '#/db/schema/ledger';
import {setSetting} from '#/db/settings';
import {deleteOutput} from '#/ledger/output/output-edits';
import {deleteObject} from '#/ledger/trash/deletion';
import {restoreFromTrash} from '#/ledger/trash/restore';
import {listTrash} from '#/ledger/trash/trash';
import {setTeamNotice, teamNotice} from '#/server/attention/team-notice';
import {sessionChanged} from '#/server/client/sessions';
import {currentAccount, rememberAccount} from '#/server/identity/account-store';
import {openAllForTeam, openForTeam} from '#/sync/capture/opening';
import {readTeamState, teamDirtyCount, writeTeamState} from '#/sync/capture/state';
import {TRIGGER_PREFIX} from '#/sync/capture/triggers';
import {
  column,
  DOWNLOAD,
  openSyncingBooks,
  PULL,
  PUSH,
  reopened,
} from '../../../tests/sync/syncing-books';
import type {Waiting} from '../../../tests/sync/syncing-phone';
import {OWNER, STRANGER, syncingPhone} from '../../../tests/sync/syncing-phone';
import {ensureTeamSpace, resetLostSpace} from './space';
import {TeamStore} from './store';
import {forgetTeamSync} from './step-store';

/**
 * Mostly compared with `toMatchObject`, so a step may add fields such as `cursor` or `restored`.
 * What it does pin down is that nothing stays in the outbox and nothing is set aside.
 */
const DONE = {kind: 'done', result: {pending: 0, quarantined: 0}};
const FOREIGN = {
  kind: 'conflict',
  reason: 'Общий учёт на этом телефоне принадлежит другому аккаунту',
};

describe('a step', () => {
  it('sends an object with its work and photo, and a second phone gets them', async () => {
    const {sync, work, priced, photo, files, secondPhone, onServer} = await openSyncingBooks();
    work(priced('Розетка', 30_000), 4, '2026-03-10', {photo_uris: [photo('щит')]});
    expect(await sync()).toEqual({
      kind: 'done',
      result: {pending: 0, quarantined: 0, isNews: false, cursor: 6},
    });
    // The amount is worked out from the price and the quantity: 30,000 × 4 = 120,000. The second
    // phone must show the same total below.
    expect(onServer('outputs')).toMatchObject([{data: {total: 120_000}}]);

    const second = await secondPhone();
    expect(await second.sync()).toMatchObject(DONE);
    expect(column(second.db, 'SELECT total FROM outputs')).toEqual([120_000]);
    // The path is read from the second phone's own table, since a path belongs to one phone. What
    // has to agree is the content stored under it.
    const [uri] = column(second.db, 'SELECT uri FROM output_photos');
    expect(second.files.get(uri!)).toEqual(files.get(photo('щит')));
    expect(onServer()).toHaveLength(7);
  });

  it('fetches no photo of a deleted record, until the record comes back', async () => {
    const books = await openSyncingBooks();
    const {db, sync, work, priced, photo, later, secondPhone, standIn} = books;
    work(priced('Розетка', 30_000), 4, '2026-03-10', {photo_uris: [photo('щит')]});
    await sync();
    const earlier = await secondPhone();
    await earlier.sync();
    const shownTo = ({db}: {db: Database}) => column(db, 'SELECT uri FROM output_photos');
    // Kept to show later that the row still points to this very file, although the table that
    // remembers files is emptied next.
    const [fetched] = shownTo(earlier);
    // As after a restore.
    earlier.db.run(sql`DELETE FROM _team_files`);

    // Deletes the work and its photo together, or brings them back when given null, and then
    // syncs. The clock moves first, so that `updated_at` is later than at the previous turn and
    // the change counts as the newer one.
    const turn = async (deletedAt: string | null) => {
      later(60);
      const change = sql`SET deleted_at = ${deletedAt}, updated_at = ${books.deps.now()}`;
      for (const table of ['outputs', 'output_photos']) {
        db.run(sql`UPDATE ${sql.identifier(table)} ${change}`);
      }
      expect(await sync()).toMatchObject(DONE);
    };
    await turn(books.deps.now());
    const newer = await secondPhone();
    for (const phone of [earlier, newer]) expect(await phone.sync()).toMatchObject(DONE);
    expect(shownTo(earlier)).toEqual([fetched]);
    // Counts the downloads of all phones. The single one is the first fetch by `earlier`: the
    // deletion made neither that phone, which has forgotten its files, nor the newcomer ask for
    // the photo.
    expect(standIn.requests(DOWNLOAD)).toHaveLength(1);

    await turn(null);
    expect(await newer.sync()).toMatchObject(DONE);
    expect(shownTo(newer)).toEqual([fetched]);
    // The second download belongs to `newer`, which needs the photo only now that its record is
    // live again.
    expect(standIn.requests(DOWNLOAD)).toHaveLength(2);
  });

  it('fetches the photo of a deleted record that the trash here can bring back', async () => {
    const books = await openSyncingBooks();
    const {db, deps, sync, work, priced, photo, later, secondPhone, onServer} = books;
    const output = work(priced('Розетка', 30_000), 4, '2026-03-10');
    await sync();
    const desk = await secondPhone();
    await desk.sync();
    // The desk gets a second photo of the same work, which the first phone has never seen. The
    // file is put in place by hand, because the row below is inserted directly.
    desk.files.set('file:///photos/added.jpg', books.files.get(photo('щит'))!);
    const added = {...stamp(desk.deps), output_id: output, uri: 'file:///photos/added.jpg'};
    desk.db.insert(outputPhotos).values(added).run();
    // Both phones delete the work on their own, the desk a little later, as its clock is set from
    // the one that has just moved on. The first phone therefore has the work in its own trash when
    // it hears of a photo that was already deleted on arrival.
    for (const phone of [books, desk]) {
      later(60);
      phone.deps.at(deps.now());
      deleteOutput(phone.db, output, phone.deps);
    }
    await desk.sync();
    await sync(true);
    // Restoring here has to revive the photo from the desk too, so its file must have been fetched
    // while the record was still deleted. Otherwise the row would come back without a local
    // `file:` path.
    restoreFromTrash(db, listTrash(db, deps)[0]!.id, deps);
    expect(await sync()).toMatchObject(DONE);
    expect(column(db, 'SELECT uri FROM output_photos WHERE deleted_at IS NULL')).toEqual([
      expect.stringMatching(/^file:/),
    ]);
    expect(onServer('output_photos').filter(({deleted}) => !deleted)).toHaveLength(1);
  });

  it('keeps the photo of a deleted record when a phone that lacks it tells of the deletion again', async () => {
    const {db, deps, sync, work, priced, photo, secondPhone} = await openSyncingBooks();
    const uri = photo('щит');
    const output = work(priced('Розетка', 30_000), 4, '2026-03-10', {photo_uris: [uri]});
    await sync();
    deleteOutput(db, output, deps);
    await sync();
    const newer = await secondPhone();
    await newer.sync();
    // Touching only `updated_at` makes the newcomer send the deleted photo's record again, though
    // it has no file for it. It syncs first, so that the first phone then pulls this version and
    // has to hold on to its own path.
    newer.db.run(sql`UPDATE output_photos SET updated_at = ${newer.deps.now()}`);
    for (const phone of [newer, {sync}]) expect(await phone.sync()).toMatchObject(DONE);
    expect(column(db, 'SELECT uri FROM output_photos')).toEqual([uri]);
  });

  it('asks nothing while nothing is shared, and writes nothing when it learns nothing', async () => {
    const {db, step, sync, standIn} = await openSyncingBooks();
    // The conflict is set before anything is shared, so `idle` shows that a step with nothing to
    // share doesn't even report it. The `sync` after it does report the conflict, and still asks
    // the server for no spaces.
    writeTeamState(db, {status: 'conflict'});
    expect(await step()).toEqual({kind: 'idle'});
    expect(await sync()).toEqual({kind: 'conflict', reason: 'нужна сверка'});
    expect(standIn.requests(/spaces/)).toEqual([]);

    await step(true);
    // SQLite counts here the rows changed over this connection since it was opened. An equal
    // number before and after means that the step wrote no row at all, which `markSuccess` allows
    // for by returning early when the state is already clear.
    const written = column(db, 'SELECT total_changes()');
    expect(await step()).toMatchObject(DONE);
    expect(column(db, 'SELECT total_changes()')).toEqual(written);
  });

  it('waits longer after each failure, unless it is asked to try again', async () => {
    const {db, deps, sync, standIn, later} = await openSyncingBooks();
    // Exactly three pushes fail, one in each round. The second `sync` of a round must answer
    // `waiting` without pushing, or it would use up a fault and upset the sequence.
    standIn.faults.dropRequest(PUSH, 3);
    for (const seconds of [30, 60, 120]) {
      // The clock moves by as much as the longest wait, so the previous retry time has passed by
      // each round. The waits double, 30, 60 and 120 seconds, because the count of failures is
      // kept in the state and nothing makes progress in between.
      later(120);
      const retryAt = new Date(Date.parse(deps.now()) + seconds * 1000).toISOString();
      expect(await sync()).toMatchObject({kind: 'retry', retryAt});
      expect(await sync()).toEqual({kind: 'waiting', retryAt});
    }
    // The last wait of 120 seconds has not begun to run out, so only the explicit request gets
    // through. Success then resets the count, and the next failure would start from 30 seconds
    // again.
    expect(await sync(true)).toMatchObject(DONE);
    expect(readTeamState(db)).toMatchObject({attempts: 0, retry_at: null, last_error: null});
  });

  it('waits for no retry that a clock years ahead has set', async () => {
    const {deps, sync, standIn} = await openSyncingBooks();
    const today = deps.now();
    deps.at('2030-03-10T09:00:00.000Z');
    standIn.faults.dropRequest(PUSH);
    expect(await sync()).toMatchObject({kind: 'retry'});
    // The retry time saved a moment ago lies in 2030. Taken literally, it would stop the exchange
    // for years once the clock is right again.
    deps.at(today);
    expect(await sync()).toMatchObject(DONE);
  });

  it.each(['<html>', {saved: 'all'}])('tells in Russian of the reply %j', async reply => {
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
    const {sync, standIn} = await openSyncingBooks();
    // The status is 200, so the body alone is at fault: one reply is no object, the other has text
    // where `saved` should be a list. Neither may pass for a confirmation.
    standIn.faults.answer(PUSH, 200, reply);
    expect(await sync()).toMatchObject({kind: 'retry', reason: 'ответ сервера не по контракту'});
    warn.mockRestore();
  });

  it('does not wait for what failed only because its session had ended', async () => {
    const {db, deps, sync, signIn, standIn} = await openSyncingBooks();
    standIn.faults.add('GET /razu/spaces', (request, pass) => {
      rememberAccount(db, currentAccount(db), deps);
      return pass(request);
    });
    expect(await sync()).toMatchObject({kind: 'retry'});
    await signIn(OWNER);
    // The clock has not moved and no retry is asked for, so the sign-in itself must have ended the
    // wait.
    expect(await sync()).toMatchObject(DONE);
  });

  it('waits for the one that runs', async () => {
    const {sync, step, wish, standIn, onServer} = await openSyncingBooks();
    // The first push is held at the server while a new item is written and a second step is
    // started. Both must end as done, and the item must arrive, although the batch in flight was
    // built without it.
    const held = standIn.faults.hold(PUSH);
    const first = sync();
    await held.arrived;
    wish();
    const second = step();
    held.release();
    expect(await Promise.all([first, second])).toMatchObject([DONE, DONE]);
    expect(onServer('buy_items')).toHaveLength(1);
  });

  it.each([200, 500])('writes nothing once the books are replaced (%i)', async status => {
    const {db, sync, standIn} = await openSyncingBooks();
    // The books are swapped while the push is on its way, and then the server either accepts it or
    // fails. The first outcome would normally be written down as an acknowledgement, the second as
    // a failure; neither belongs to the new books.
    standIn.faults.add(PUSH, async (request, pass) => {
      db.run(sql`DELETE FROM _team_pending`);
      writeTeamState(db, {space: null, account: null, space_confirmed: 0});
      if (status === 500) forgetTeamSync(db);
      return status === 200 ? pass(request) : new Response(null, {status});
    });
    expect(await sync()).toEqual({kind: 'idle'});
    expect(readTeamState(db)).toMatchObject({status: 'ok', last_error: null, space: null});
    // An acknowledgement would have taken this row out of the outbox. It stays, because the answer
    // concerned books that are gone.
    expect(teamDirtyCount(db)).toBe(1);
  });
});

describe('the batch in flight', () => {
  it('outlasts a conflict of another cause, and goes again under its id', async () => {
    const {sync, signIn, standIn, later, onServer} = await openSyncingBooks();
    // The server takes the batch, but the phone never learns of it. After the 30 seconds of the
    // first wait a stranger signs in, which is a conflict that must not throw the batch away. Sent
    // again under its own id, it is recognised, so the record is still at revision 1.
    standIn.faults.loseAnswer(PUSH);
    await sync();
    later(30);
    await signIn(STRANGER);
    expect(await sync()).toEqual(FOREIGN);
    await signIn(OWNER);
    expect(await sync()).toMatchObject(DONE);
    expect(onServer()).toMatchObject([{revision: 1}]);
  });

  // With 400, 413 and 422 the batch itself is refused, and it is dropped to be built anew. With
  // 403 and 404 it is kept, to be repeated under the same id.
  it.each([
    [400, false],
    [413, false],
    [422, false],
    [403, true],
    [404, true],
  ])('after the refusal %i is kept: %s', async (status, kept) => {
    const {db, deps, sync, standIn} = await openSyncingBooks();
    standIn.faults.answer(PUSH, status, {detail: 'Отказ'});
    expect(await sync()).toMatchObject({kind: 'conflict'});
    expect(new TeamStore(db, deps).pending() !== undefined).toBe(kept);
    // The text of the batch is copied to the conflict in both cases, since `markConflict` reads it
    // before it drops anything.
    expect(column(db, 'SELECT conflict FROM _team_state')[0]).toContain('batch_id');
    expect(await sync(true)).toMatchObject(DONE);
  });

  it('is built anew when another device was quicker', async () => {
    const {sync, standIn} = await openSyncingBooks();
    standIn.faults.answer(PUSH, 409, {detail: 'Запись уже изменена на сервере.'});
    expect(await sync()).toMatchObject(DONE);
    // The first request is refused with 409 and the second carries the rebuilt batch, all within
    // one step, so the user sees no conflict.
    expect(standIn.requests(PUSH)).toHaveLength(2);
  });

  it('is dropped when it is damaged, and stops no save till then', async () => {
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
    const {db, sync, wish} = await openSyncingBooks();
    await sync();
    // The text breaks off in the middle, so it can't be parsed. Adding and deleting an item right
    // after it must still work: local saves may not depend on a readable batch.
    db.run(sql`INSERT INTO _team_pending VALUES (1, '{"batch')`);
    db.run(sql`DELETE FROM buy_items WHERE id = ${wish()}`);
    expect(await sync()).toEqual({kind: 'conflict', reason: 'Пачка синхронизации повреждена'});
    expect(await sync(true)).toMatchObject(DONE);
    warn.mockRestore();
  });
});

it.each([
  ['hears of it by the refusal', false],
  ['has heard of it by then', true],
])(
  'waits for the next sign-in where another device has ended this one’s, and needs no tap after it: the phone %s',
  async (_, hasHeard) => {
    let onPush = () => {};
    // The hook runs once the push has been answered but before the step goes on. In the second
    // case it clears the identity at that point; in the first the phone finds out by asking for
    // the status, which names no account. Unlike the 403 above, this one must end in a retry and
    // not in a conflict.
    const {db, deps, sync, signIn, wish, standIn} = await openSyncingBooks((name, work) =>
      name === 'push' ? work().finally(onPush) : work(),
    );
    await sync();
    wish();
    standIn.faults.answer(PUSH, 403, {detail: 'Войдите в аккаунт'});
    const nobody = {available: true, stage: '', account_id: null};
    if (hasHeard) onPush = () => setSetting(db, 'razu_identity', '', deps);
    else standIn.faults.answer('GET /razu/status', 200, nobody);
    expect(await sync()).toMatchObject({kind: 'retry', reason: sessionChanged().message});
    // Without this, the next push would clear the identity again right after the new sign-in.
    onPush = () => {};
    await signIn(OWNER);
    expect(await sync()).toMatchObject(DONE);
  },
);

describe('a lost space', () => {
  it('is rebuilt from the phone, files and all', async () => {
    const {sync, work, priced, photo, standIn, space, onServer} = await openSyncingBooks();
    work(priced('Розетка', 30_000), 4, '2026-03-10', {photo_uris: [photo('щит')]});
    await sync();
    const lost = space();
    standIn.loseSpace(lost);
    expect(await sync()).toMatchObject({...DONE, restored: true});
    expect(space()).not.toBe(lost);
    expect(onServer()).toHaveLength(6);
    expect(standIn.spaceFiles(space())).toHaveLength(1);
    // The mark belongs to the one step that rebuilt the space; the next is an ordinary one.
    expect(await sync()).not.toHaveProperty('restored');
  });

  it('is rebuilt whole after a kill in the rescan, and for its own account only', async () => {
    let kill: (() => void) | null = null;
    // Once `kill` is set, the first pause reports itself and never resolves, so the step hangs
    // there for good, as if the app had been killed in the rescan. Before that, pauses run as
    // usual.
    const waiting: Waiting = (name, work) =>
      name === 'pause' && kill ? new Promise(() => kill?.()) : work();
    const {db, deps, object, sync, step, standIn, space, onServer} =
      await openSyncingBooks(waiting);
    object('Дача');
    await sync();
    standIn.loseSpace(space());
    await new Promise<void>(killed => {
      kill = killed;
      void step();
    });
    // Only one of the two objects has reached the outbox by the kill. The restarted phone must go
    // on with the scan, not take this half for the whole.
    expect(teamDirtyCount(db)).toBe(1);

    const restarted = await syncingPhone(standIn, {contents: {db: reopened(db), deps}});
    await restarted.signIn(STRANGER);
    // The unfinished rebuild belongs to the owner's account. A stranger who signs in meanwhile
    // must not receive the books.
    expect(await restarted.sync()).toEqual(FOREIGN);
    await restarted.signIn(OWNER);
    expect(await restarted.sync()).toMatchObject({...DONE, restored: true});
    expect(onServer('objects')).toHaveLength(2);
  });

  it.each(['in the middle of the rebuild', 'after a kill'])(
    'is rebuilt whole although a screen asks for the new one %s',
    async when => {
      let atPause: (() => Promise<unknown>) | null = null;
      const waiting: Waiting = async (name, work) => {
        const act = name === 'pause' ? atPause : null;
        // Cleared before it is awaited, so the request for a space cuts in at the first pause
        // only.
        if (act) atPause = null;
        await act?.();
        return work();
      };
      const {db, deps, client, object, wish, sync, step, standIn, space, onServer} =
        await openSyncingBooks(waiting);
      for (const name of ['Дача', 'Гараж']) wish('Клеммы', object(name));
      await sync();
      standIn.loseSpace(space());
      const ask = () =>
        ensureTeamSpace(db, client.razu, readTeamState(db).account!, () => deps.newId());
      if (when === 'after a kill') {
        await new Promise<void>(killed => {
          atPause = () => new Promise(() => killed());
          void step();
        });
        const restarted = await syncingPhone(standIn, {contents: {db: reopened(db), deps}});
        await ask();
        expect(await restarted.sync()).toMatchObject(DONE);
      } else {
        atPause = ask;
        expect(await sync()).toMatchObject({...DONE, restored: true});
      }
      expect([onServer('objects').length, onServer('buy_items').length]).toEqual([3, 2]);
      // The screen and the rebuild have to settle on one space. Were each to create its own, the
      // records could be split between them.
      expect(standIn.spaces()).toHaveLength(1);
    },
  );

  it('gets nothing of a deleted object, and all of it once that is back', async () => {
    const {db, deps, object, wish, sync, standIn, space, onServer, secondPhone} =
      await openSyncingBooks();
    const gone = object('Дача');
    const [edited] = [wish('Гофра', gone), wish('Клеммы', gone)];
    await sync();
    deleteObject(db, gone, deps);
    standIn.loseSpace(space());
    await sync();
    // Edits one of the two items while their object is still deleted and unknown to the new space.
    // The edit has to wait, and once the object is back the untouched item must follow as well,
    // hence two items at the end.
    db.run(sql`UPDATE buy_items SET note = 'срочно' WHERE id = ${edited}`);
    await sync();
    expect(await (await secondPhone()).sync()).toMatchObject(DONE);

    db.run(sql`UPDATE objects SET deleted_at = NULL WHERE id = ${gone}`);
    await sync();
    expect(onServer('buy_items')).toHaveLength(2);
  });

  it('is not assumed while the list of spaces is out of reach', async () => {
    const {sync, standIn, space} = await openSyncingBooks();
    await sync();
    standIn.loseSpace(space());
    standIn.faults.dropRequest('GET /razu/spaces');
    // A space that doesn't answer may be lost or not, and the list of spaces decides it. Without
    // the list the step stops in a conflict and creates nothing; the next try gets the list and
    // rebuilds.
    expect(await sync()).toMatchObject({kind: 'conflict'});
    expect(await sync(true)).toMatchObject({restored: true});
  });

  it.each([
    ['the phone has heard of', true],
    ['only the server knows of', false],
  ])('is not assumed after a sign-in to another account that %s', async (_, isHeard) => {
    const {sync, signIn, client, standIn} = await openSyncingBooks();
    await sync();
    standIn.faults.add(PULL, async (request, pass) => {
      await client.authRequest(STRANGER, 'sms');
      // The session passes to the stranger in the middle of the pull. In the first case the phone
      // records the new account, in the second only the server does. Either way the owner's space
      // is merely out of the stranger's reach, so the step must retry and leave the one space
      // alone.
      if (isHeard) await signIn(STRANGER);
      else await client.authVerify(STRANGER, standIn.lastCode(STRANGER), 'd'.repeat(32));
      return pass(request);
    });
    expect(await sync()).toMatchObject({kind: 'retry'});
    expect(standIn.spaces()).toHaveLength(1);
  });

  it('is scanned without deleted objects, and with mended triggers', async () => {
    const {db, deps, site, object, wish} = await openSyncingBooks();
    const gone = object('Дача');
    for (const id of [site, gone]) openForTeam(db, id, deps);
    const item = wish();
    db.run(sql`UPDATE objects SET deleted_at = updated_at WHERE id = ${gone}`);
    // With this trigger gone, later edits of items would go unnoticed, so the scan has to put it
    // back as well as fill the outbox.
    db.run(sql.raw(`DROP TRIGGER ${TRIGGER_PREFIX}buy_items_upd`));
    resetLostSpace(db);
    // Of the two objects that were opened, only the live one counts. The outbox lists it before
    // its item, in the order of `seq`.
    expect(await openAllForTeam(db, deps)).toBe(1);
    expect(column(db, 'SELECT record_id FROM _team_dirty ORDER BY seq')).toEqual([site, item]);
  });

  it('leaves a notice that is written once', async () => {
    const {db, deps} = await openSyncingBooks();
    const [before] = column<number>(db, 'SELECT count(*) FROM settings');
    // Clearing a notice that was never set must not add a row to the settings.
    setTeamNotice(db, null, deps);
    expect(column(db, 'SELECT count(*) FROM settings')).toEqual([before]);
    setTeamNotice(db, 'Готово', deps);
    expect(teamNotice(db)).toBe('Готово');
    setTeamNotice(db, null, deps);
    expect(teamNotice(db)).toBeNull();
  });
});

describe('the space of an account', () => {
  // Fixed ids that differ only in the last group, such as `01900000-0000-7000-8000-aaaaaaaaaaaa`,
  // so they keep the form of a real id.
  const [MINE, OTHER, THIRD] = ['a', 'b', 'c'].map(
    digit => `01900000-0000-7000-8000-${digit.repeat(12)}`,
  ) as [string, string, string];

  // `listed` is what the server already has, `created` the id it answers to a creation, and
  // `meanwhile` a change of the state made while the list is being fetched. The id proposed by the
  // phone is always `MINE`.
  async function ensure(listed: string[], created = MINE, meanwhile = {}) {
    const {db} = await openSyncingBooks();
    const api = {
      spaces() {
        writeTeamState(db, {attempts: 0, ...meanwhile});
        return Promise.resolve(listed.map(id => ({id})));
      },
      createSpace: () => Promise.resolve({id: created}),
    };
    return ensureTeamSpace(db, api, 5, () => MINE);
  }

  it('is made, found again or taken over', async () => {
    expect(await ensure([])).toBe(MINE);
    // `THIRD` would come back only from a creation, so getting `MINE` shows that the listed space
    // was recognised by its id.
    expect(await ensure([OTHER, MINE], THIRD)).toBe(MINE);
    expect(await ensure([OTHER])).toBe(OTHER);
  });

  it('is the same for a pass and a screen that ask side by side on a new phone', async () => {
    const {sync, standIn, space} = await openSyncingBooks();
    await sync();
    const {db, deps, client} = await syncingPhone(standIn);
    const {account_id} = await client.razu.status();
    const ask = () => ensureTeamSpace(db, client.razu, account_id!, () => deps.newId());
    // Each call could propose a fresh id of its own, yet both must return the space that the first
    // phone has already made.
    expect(await Promise.all([ask(), ask()])).toEqual([space(), space()]);
  });

  it('is not guessed', async () => {
    // Three cases that must raise: two spaces with none of them the phone's own, a creation
    // answered with another id than proposed, and a state whose space was wiped while the server
    // was being asked.
    await expect(ensure([OTHER, THIRD])).rejects.toThrow('На сервере несколько общих учётов');
    await expect(ensure([], OTHER)).rejects.toThrow('Сервер создал другой общий учёт');
    await expect(ensure([], MINE, {space: null})).rejects.toThrow('изменился во время создания');
  });
});
