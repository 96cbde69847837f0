/*
 * Checks that a bill changed both in the account and on a phone with a restored copy ends as one
 * whole version, never as a mix of lines from both. The copy is taken once the bill is synced; the
 * account then acts at 11 and sends, while the new phone acts on the copy at its own hour before
 * it signs in. After the syncs both databases must show the same lines and total, have nothing to
 * send and agree with the server.
 */
import {expect, test} from 'vitest';
import type {Database} from '#/db/database';
import {deleteObject} from '#/ledger/trash/deletion';
import {createReport, deleteDraft, saveDraft} from '#/reports/records/records';
import {acceptReport, sendReport} from '#/reports/sending/sent-reports';
import {teamHasOutgoing} from '#/sync/capture/state';
import {takeCopy} from '../../../../tests/backup/copies';
import {liveInScope, liveOnServer} from '../../../../tests/sync/expected-records';
import {column, openSyncingBooks} from '../../../../tests/sync/syncing-books';
import {OWNER, syncingPhone} from '../../../../tests/sync/syncing-phone';
import type {Device} from '../../../../tests/sync/three-devices';
import {reportLine} from '../../../../tests/sync/three-devices';

const PERIOD = {from: '2026-03-01', to: '2026-03-31'};

/** A bill of one work; in the account's books it may become one of two. */
async function openBilledBooks() {
  const books = await openSyncingBooks();
  const {db, deps, site} = books;
  const bill = createReport(db, site, () => [reportLine('Щит')], deps);
  const version = (names: readonly string[]) => ({period: PERIOD, lines: names.map(reportLine)});
  const acts = {
    'extends it': on => saveDraft(on.db, bill, version(['Щит', 'Кабель']), on.deps),
    'sends it extended': on =>
      sendReport(on.db, bill, {...version(['Щит', 'Кабель']), format: 'pdf'}, on.deps),
    'sends it': on => sendReport(on.db, bill, {...version(['Щит']), format: 'pdf'}, on.deps),
    'has it accepted': on => acceptReport(on.db, bill, on.deps),
    'deletes it': on => deleteDraft(on.db, bill, on.deps),
    'deletes the object': on => deleteObject(on.db, site, on.deps),
  } satisfies Record<string, (on: Device) => unknown>;
  function act(device: Device, names: readonly (keyof typeof acts)[], hour: number): void {
    // The acts of one list are a minute apart, so that accepting at 11:01 follows sending at
    // 11:00. The single digit after the zero leaves room for ten acts.
    for (const [i, name] of names.entries()) {
      device.deps.at(`2026-05-04T${hour}:0${i}:00.000Z`);
      acts[name](device);
    }
  }
  // Both lists run over whatever bills are live, so a second version left standing would show as
  // further lines and a second total.
  const billIn = (db: Database) => ({
    lines: column(
      db,
      `SELECT line.name FROM report_lines line JOIN reports bill ON bill.id = report_id
      WHERE line.deleted_at IS NULL AND bill.deleted_at IS NULL ORDER BY line.id`,
    ),
    total: column<number>(db, 'SELECT total_billed FROM reports WHERE deleted_at IS NULL'),
  });
  return {...books, acts, act, billIn};
}

type Acts = (keyof Awaited<ReturnType<typeof openBilledBooks>>['acts'])[];

const [SHORT, LONG, NONE] = [['Щит'], ['Щит', 'Кабель'], []];

// The account acts at 11, so a phone at 12 has the later word and one at 10 the earlier. In the
// last case the phone does nothing, yet the short bill stands: the object deleted in the account
// comes back, and its records with it as the copy has them.
test.each<[account: Acts, restored: Acts, hour: number, lines: string[]]>([
  [['extends it'], ['sends it'], 12, SHORT],
  [['extends it'], ['sends it'], 10, LONG],
  [['sends it extended'], ['sends it'], 12, SHORT],
  [['sends it extended'], ['sends it'], 10, LONG],
  [['sends it extended', 'has it accepted'], ['sends it', 'has it accepted'], 12, SHORT],
  [['sends it'], ['sends it extended'], 12, LONG],
  [['sends it'], ['sends it extended'], 10, SHORT],
  [['extends it'], ['deletes it'], 12, NONE],
  [['extends it'], ['deletes it'], 10, LONG],
  [['deletes it'], ['sends it'], 12, SHORT],
  [['deletes it'], ['sends it'], 10, NONE],
  [['extends it'], [], 12, LONG],
  [['extends it', 'deletes the object'], [], 12, SHORT],
])(
  'the account %j, a phone with a restored copy %j at %i: one version of the bill stands whole',
  async (account, restored, hour, lines) => {
    const books = await openBilledBooks();
    const {act, billIn, onServer, standIn} = books;
    await books.sync();
    const restore = takeCopy(books.db);
    act(books, account, 11);
    await books.sync();

    const phone = await syncingPhone(standIn);
    restore(phone.db);
    act(phone, restored, hour);
    await phone.signIn(OWNER);
    // The phone syncs again at the end to take in whatever the second device sent in between.
    for (const device of [phone, books, phone]) {
      expect(await device.sync()).toMatchObject({kind: 'done', result: {pending: 0}});
    }
    const sent = liveOnServer(onServer(), () => null);
    for (const {db} of [phone, books]) {
      // NONE is compared by identity, so a case that leaves no bill must pass that very array;
      // another empty one would make the expected total [0] instead of [].
      expect(billIn(db)).toEqual({lines, total: lines === NONE ? [] : [lines.length * 100]});
      expect(teamHasOutgoing(db)).toBe(false);
      expect(liveInScope(db, () => null, sent)).toEqual(sent);
    }
  },
);
