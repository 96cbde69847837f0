import {restoreFromCopy} from '#/backup/restore/restore-from-copy';
import {sqlRunner} from '#/backup/sql-runner';
import {queryHandle} from '#/db/database';
import {migrateTo} from '#/db/migrate';
import {giveWay} from '#/domain/waiting/pause';
import {addBuyItem} from '#/ledger/buying/buy-list';
import {createObject, listObjects} from '#/ledger/objects/objects';
import {openAllForTeam} from '#/sync/capture/opening';
import {teamDirtyCount, teamHasOutgoing} from '#/sync/capture/state';
import {afterMigrations, ensureTeamTriggers, teamTriggerNames} from '#/sync/capture/triggers';
import {forgetTeamSync} from '#/sync/pass/step-store';
import {removeVfsFile} from '../backup/storage';
import {ControlledStandIn} from '../server/controls';
import type {Contents} from '../server/phone';
import {memoryConnection, snapshotOf} from '../sqlite';
import {fixedDeps} from '../support';
import type {SyncingPhone} from '../sync/syncing-phone';
import {syncingPhone} from '../sync/syncing-phone';
import {SAVES} from './ledger/saves';
import type {Books} from './ledger/ten-years';
import {contractorsBooks, NOW} from './ledger/ten-years';
import {quickest, saveTime, timed, timedWait} from './ledger/timing';
import {Stretches} from './team/stretches';

const ms = (time: number) => `${time.toFixed(time < 10 ? 2 : 0)} ms`;
/**
 * Expects an ascending list with at least one time in it. Of 200 times, the part 0.5 reads index
 * 99 and 0.99 reads index 197.
 */
const share = (sorted: number[], part: number) => sorted[Math.floor((sorted.length - 1) * part)]!;

function print(name: string, figure: string, aim = ''): void {
  console.log(`  ${name.padEnd(44)} ${figure}${aim && ` (aim: ${aim})`}`);
}

/** Sends whole books to the stand-in and brings them into an empty phone. BOOKS=small leaves out the ten years. */
export async function firstSync(): Promise<void> {
  printStart();
  console.log('new books');
  await measure(contractorsBooks({yearsBefore: false}), false);
  if (process.env.BOOKS === 'small') return;
  console.log('ten years; a record may cost 1.5 times what it costs in the new books');
  await measure(contractorsBooks({yearsBefore: true}), true);
}

/**
 * The order of the phases is part of the test: the copy is taken with an empty outbox, the buy
 * items reach the server after it, and the empty phone pulls what all of this has left there.
 */
async function measure(books: Books, withSaves: boolean): Promise<void> {
  const standIn = new ControlledStandIn(fixedDeps(NOW));
  const stretches = new Stretches();
  // Requests and pauses are both wrapped as waits, so a stretch is the work between two of them.
  // Other kinds of waiting run their work at once, without a delay that would only lengthen the
  // benchmark.
  const phoneWith = (contents: Partial<Contents>) =>
    syncingPhone(standIn, {
      contents,
      fetch: (url, init) => stretches.wait(() => standIn.fetch(url, init)),
      waiting: (name, work) =>
        name === 'pause' ? stretches.wait(() => giveWay().then(work)) : work(),
    });

  const owner = await phoneWith({db: books.db, deps: idsOfTheirOwn()});
  /** The rows of an object go into the outbox in one transaction, however many it has. */
  async function printOpening(): Promise<number> {
    // The result is dropped: the figures printed below come from the second take, after the work.
    stretches.take();
    stretches.begin();
    const spent = await timedWait(() =>
      openAllForTeam(books.db, owner.deps, () => stretches.wait(giveWay)),
    );
    const times = stretches.take();
    const figures = `${ms(share(times, 0.5))}, ${ms(times.at(-1)!)}`;
    print('opening an object: median, longest', figures, '100');
    return spent;
  }
  const opening = await printOpening();
  // Counted after the opening has filled the outbox and before the first sync empties it. The cost
  // of a record is worked out from this number in all later phases too, the pull included.
  const records = teamDirtyCount(books.db);
  print('records', String(records));

  async function printSync(name: string, phone: SyncingPhone, aim: string, before = 0) {
    stretches.take();
    stretches.begin();
    // The opening belongs to the user's wait, so its time is added here. The sum is in
    // milliseconds: 60,000 ms for 100,000 records print as 60.0 s and 600 µs a record.
    const spent = before + (await timedWait(() => sendAll(phone)));
    const times = stretches.take();
    print(name, `${(spent / 1000).toFixed(1)} s`, aim);
    print('  a record', `${((spent * 1000) / records).toFixed(0)} µs`);
    print(
      '  stretch: 99th of 100, longest',
      `${ms(share(times, 0.99))}, ${ms(times.at(-1)!)}`,
      '50',
    );
  }
  await printSync('from sign-in to an empty outbox', owner, '240 s', opening);

  let step = Infinity;
  for (let round = 0; round < 5; round++) {
    // The outer call prepares the save and the inner one makes it. Both stay outside the clock,
    // which covers only the sending.
    SAVES['output: new']!(books.db, books)();
    step = Math.min(step, await timedWait(() => sendAll(owner)));
  }
  print('a step that sends one output', ms(step), '30');
  if (withSaves) printSaves(books);
  // Empties the outbox of what the timed saves have left, so that the copy starts with nothing to
  // send.
  await sendAll(owner);
  const restore = takeCopy(books);
  // Of an object where the server has nothing new, the copy's own stock stays.
  for (const {id: object_id} of listObjects(books.db)) {
    addBuyItem(books.db, {name: 'Гофра', object_id, who: 'self'}, owner.deps);
  }
  await sendAll(owner);
  // Puts the phone back to the state before the buy items, while the server keeps them; each
  // object that got one now has news for the phone.
  restore();
  stretches.weigh();
  const again = await printOpening();
  await printSync('the first sync of a restored copy', owner, '240 s', again);
  print('growth of the heap', `${stretches.heapGrowth.toFixed(0)} MB`, '100');
  books.connection.closeSync();

  // Not from a snapshot: such a database is one block of memory, copied whole whenever it grows.
  const db = queryHandle(memoryConnection());
  migrateTo(db);
  const empty = await phoneWith({db});
  createObject(empty.db, {name: 'Баня'}, empty.deps);
  await printSync('the pull into an empty phone', empty, '180 s');
  print('growth of the heap', `${stretches.heapGrowth.toFixed(0)} MB`, '100');
}

/**
 * Writes the copy at once and returns the function that brings it back. That function works a
 * single time, since it removes the file. The team's sync state is forgotten after the restore,
 * because the restored data would otherwise bring along the state saved in the copy.
 */
function takeCopy({connection, db}: Books): () => void {
  const path = '/copy.db';
  connection.execSync(`VACUUM INTO '${path}'`);
  return () => {
    restoreFromCopy(sqlRunner(connection), path, 'file:///', 'file:///');
    forgetTeamSync(db);
    removeVfsFile(path);
  };
}

/** The two times of a save are taken one right after the other, so that both meet the same machine. */
function printSaves(books: Books): void {
  for (const [name, save] of Object.entries(SAVES)) {
    // The first timing needs the tables without any team trigger; they are put back before the
    // second, so each save begins and ends with all of them installed.
    for (const trigger of teamTriggerNames(books.db)) {
      books.connection.execSync(`DROP TRIGGER ${trigger}`);
    }
    const before = saveTime(books, save);
    ensureTeamTriggers(books.db);
    const after = saveTime(books, save);
    // The triggers may add a quarter of the save's own time, but at least 1 ms. A save of 2 ms may
    // grow to 3 ms, one of 8 ms to 10 ms.
    const isOver = after - before > Math.max(1, before / 4);
    print(name, `${ms(before)}, with triggers ${ms(after)}${isOver ? ': over the aim' : ''}`);
  }
}

async function sendAll(phone: SyncingPhone): Promise<void> {
  // Syncs at least once, even with an empty outbox, since there may be something to pull. A pass
  // that isn't done or sets records aside throws, because its time would stand for less work than
  // the books hold.
  do {
    const outcome = await phone.sync();
    if (outcome.kind !== 'done' || outcome.result.quarantined > 0) {
      throw new Error(JSON.stringify(outcome));
    }
  } while (teamHasOutgoing(phone.db));
}

/** The books have used up the first of the usual ones. */
function idsOfTheirOwn(): Contents['deps'] {
  const deps = fixedDeps(NOW);
  // Only one group of the id changes, so the new ids keep the order of the fixed ones and still
  // can't meet those in the books.
  return {...deps, newId: () => deps.newId().replace('-8000-', '-9000-')};
}

/** SQLite reads all triggers whenever it opens the file. */
function printStart(): void {
  const connection = memoryConnection();
  migrateTo(queryHandle(connection));
  const without = snapshotOf(connection);
  afterMigrations(queryHandle(connection));
  const installed = snapshotOf(connection);

  // Opens a new connection from the same bytes for each try and closes it outside the clock, so no
  // try profits from the one before.
  const start = (content: Uint8Array, withTriggers: boolean) =>
    quickest(() => {
      const opened = memoryConnection(content);
      const db = queryHandle(opened);
      const time = timed(() => {
        migrateTo(db);
        if (withTriggers) afterMigrations(db);
      });
      opened.closeSync();
      return time;
    });
  const plain = start(without, false);
  console.log('the triggers add');
  // The plain start is taken away, which leaves what the triggers cost: 9 ms against 6 ms prints 3
  // ms. The second line starts from a database that has no triggers yet, so it includes creating
  // them.
  print('to a start', ms(start(installed, true) - plain), '5');
  print('to the first start', ms(start(without, true) - plain), '50');
}
