/*
 * Compares every listed read and save in three ways: on books with ten years behind them, on new
 * books and as hand-written SQL. The reads run first, while both sets of books are untouched, and
 * the saves change them afterwards. Each row shows the three times and names the aims that were
 * missed.
 */
import {READS} from './ledger/reads';
import {SAVES} from './ledger/saves';
import type {Books} from './ledger/ten-years';
import {contractorsBooks} from './ledger/ten-years';
import {quickest, saveTime, statementsTime, timed} from './ledger/timing';

const READ_AIM_MS = 50;
const SAVE_AIM_MS = 10;
/** Below this nobody notices a difference, and most of it is the way through the query layer. */
const NOTICEABLE_MS = 5;

interface Times {
  full: number;
  /** In books that hold little but the answer. */
  small: number;
  /** For the same rows. */
  sql: number;
}

function printTimes(name: string, {full, small, sql}: Times, aim: number, sameAnswer = true): void {
  const noticeable = full > NOTICEABLE_MS;
  // With 12 ms in full books, 5 ms in small ones and 3 ms of SQL, both comparisons are missed, as
  // 12 is over 9 and over 10. At 4 ms neither would be looked at.
  const missed = [
    full > aim && `over ${aim} ms`,
    noticeable && full > 3 * sql && 'slower than SQL',
    noticeable && sameAnswer && full > 2 * small && 'grows with the years',
  ];
  const columns = [full, small, sql].map(ms => ms.toFixed(2).padStart(9));
  console.log(name.padEnd(40), ...columns, ' ', missed.filter(Boolean).join(', '));
}

function sizeOf(answer: unknown): number {
  // JSON writes a Map or a Set as an empty object, so they are spread into arrays to make their
  // contents count.
  const plain = (_: string, value: unknown) =>
    value instanceof Map || value instanceof Set ? [...value] : value;
  return JSON.stringify(answer, plain).length;
}

/** Times what the screens read and save after ten busy years. */
export function ledger(): void {
  const full = contractorsBooks({yearsBefore: true});
  const small = contractorsBooks({yearsBefore: false});
  console.log('ms'.padEnd(40), ' 10 years', ' new books', '     SQL');
  for (const [name, read] of Object.entries(READS)) {
    const run = (books: Books) => read.run(books);
    // The statements are put together before the clock starts; only running them is timed.
    const statements = read.sql(full);
    const readByHand = () => statements.forEach(text => full.connection.getAllSync(text));
    const times = {
      full: quickest(() => timed(() => run(full))),
      small: quickest(() => timed(() => run(small))),
      sql: quickest(() => timed(readByHand)),
    };
    // An answer at least half as long again in the full books may well take longer to read, so its
    // growth is not held against it. Lengths of 3000 and 1000 characters switch that check off.
    const sameAnswer = sizeOf(run(full)) < 1.5 * sizeOf(run(small));
    printTimes(name, times, read.aimMs ?? READ_AIM_MS, sameAnswer);
  }
  for (const [name, save] of Object.entries(SAVES)) {
    const times = {
      full: saveTime(full, save),
      small: saveTime(small, save),
      sql: statementsTime(full, save),
    };
    printTimes(name, times, SAVE_AIM_MS);
  }
}
