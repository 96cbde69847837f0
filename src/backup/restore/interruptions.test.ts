import {isDeepStrictEqual} from 'node:util';
import {afterAll, beforeAll, describe, expect, it, vi} from 'vitest';
import {enterWork, phoneWith} from '../../../tests/backup/books';
import {BackupPhone} from '../../../tests/backup/phone';

const NO_ROOM = 'не удалось записать данные - проверьте, есть ли свободное место на телефоне';

beforeAll(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));
afterAll(() => void vi.restoreAllMocks());

/** From its write number `at` on, the phone does nothing more, or nothing that needs room. */
function stopAt(phone: BackupPhone, at: number, how: 'kill' | 'full disk'): () => string | null {
  let count = 0;
  let first: string | null = null;
  phone.onWrite = (write, needsRoom) => {
    if (count++ < at || (how === 'full disk' && !needsRoom)) return;
    first ??= write;
    throw new Error(how === 'kill' ? 'killed' : 'database or disk is full');
  };
  return () => first;
}

/**
 * A phone on which the undo of an earlier start over is on offer, and a copy that has one file in
 * common with its books and one that is new.
 */
async function openScene() {
  const phone = phoneWith('oldest');
  const oldest = phone.books();
  await phone.keeper.startOver();
  phone.deps.at('2026-03-10T10:00:00.000Z');
  enterWork(phone, 'common');
  enterWork(phone, 'copied');
  const archive = await phone.copy();
  const files = phone.keptFiles();
  const copied = phone.books();
  phone.sql.exec(`DELETE FROM output_photos WHERE uri LIKE '%copied.jpg'`);
  phone.contents.delete('file:///documents/photos/copied.jpg');
  const old = phone.books();
  const empty = Object.fromEntries(Object.keys(old).map(table => [table, []]));
  const states = Object.entries({oldest, old, copied, empty});

  /** Which books the phone holds, whole and with all their files. */
  const state = (phone: BackupPhone): string => {
    const books = phone.books();
    for (const {uri} of books.output_photos as {uri: string}[]) {
      expect(phone.keptFiles()[uri.slice(2)], uri).toBe(files[uri.slice(2)]);
    }
    return states.find(([, rows]) => isDeepStrictEqual(rows, books))?.[0] ?? 'neither';
  };
  /** The books, and those that the undo brings back if it is on offer. */
  const outcome = async (phone: BackupPhone): Promise<string> => {
    const now = state(phone);
    if (!phone.keeper.safetyCopyDate()) return now;
    await phone.keeper.undoRestore();
    return `${now}, undone to ${state(phone)}`;
  };
  return {original: phone, archive, outcome};
}

type Act = (phone: BackupPhone, archive: Uint8Array) => Promise<unknown>;

const NOT_DONE = 'old, undone to oldest';

describe.each<[string, Act, string]>([
  ['a restore', (phone, archive) => phone.restore(archive), 'copied, undone to old'],
  ['an undo', phone => phone.keeper.undoRestore(), 'oldest'],
  ['a start over', phone => phone.keeper.startOver(), 'empty, undone to old'],
  ['a copy', phone => phone.copy(), NOT_DONE],
])('%s, stopped at each of its writes in turn', {timeout: 600_000}, (_, act, done) => {
  it.each(['kill', 'full disk'] as const)('by a %s, leaves the old books or the new', async how => {
    const seen = new Set<string>();
    const {original, archive, outcome} = await openScene();
    for (let at = 0; ; at++) {
      const phone = new BackupPhone({like: original});
      const stoppedAt = stopAt(phone, at, how);
      const failure = await act(phone, archive).then(
        () => null,
        (error: Error) => error.message,
      );
      const write = stoppedAt();
      if (write === null) break;

      if (how === 'kill') {
        phone.restart();
        // What the start writes must not change the verdict, and the start may be killed too.
        phone.sql.exec('UPDATE backup_state SET revision = revision + 1');
        stopAt(phone, at % 4, 'kill');
        await phone.keeper.clearLeftovers();
        phone.restart();
        await phone.keeper.clearLeftovers();
        expect(phone.leftovers(), write).toEqual([]);
      } else {
        phone.onWrite = () => {};
        expect([null, NO_ROOM], write).toContain(failure);
      }
      const found = await outcome(phone);
      expect(found, write).toBe(failure === null ? done : NOT_DONE);
      seen.add(found);
      phone.switchOff();
    }
    expect(seen).toEqual(new Set([NOT_DONE, done]));
  });
});
