import type {Database} from '#/db/database';
import {queryHandle} from '#/db/database';
import type {SqlValue} from '#/db/sql-connection';
import type {Books} from './ten-years';

const [FEWEST_RUNS, MOST_RUNS] = [5, 30];
const ENOUGH_MS = 400;

/** Milliseconds of the quickest run: what else the machine does can only make the others slower. */
export function quickest(timedRun: () => number): number {
  const elapsed = stopwatch();
  let best = Infinity;
  for (let run = 0; run < MOST_RUNS && (run < FEWEST_RUNS || elapsed() < ENOUGH_MS); run++) {
    best = Math.min(best, timedRun());
  }
  return best;
}

/** On a busy machine the clock runs on without us, and the processor's time counts other threads. */
export function stopwatch(): () => number {
  const processorMs = () => {
    const {user, system} = process.cpuUsage();
    return (user + system) / 1000;
  };
  const [clock, processor] = [performance.now(), processorMs()];
  return () => Math.min(performance.now() - clock, processorMs() - processor);
}

export function timed(action: () => unknown): number {
  const elapsed = stopwatch();
  action();
  return elapsed();
}

export async function timedWait(work: () => Promise<unknown>): Promise<number> {
  const elapsed = stopwatch();
  await work();
  return elapsed();
}

type Save<Of = Books> = (db: Database, books: Of) => () => unknown;

/** Every run begins with the same books. */
function undone(db: Database, work: (tx: Database) => void): void {
  const undo = new Error('undo');
  try {
    db.transaction(tx => {
      work(tx);
      throw undo;
    });
  } catch (error) {
    if (error !== undo) throw error;
  }
}

export function saveTime<Of extends {db: Database}>(books: Of, save: Save<Of>): number {
  return quickest(() => {
    let time = 0;
    undone(books.db, tx => {
      time = timed(save(tx, books));
    });
    return time;
  });
}

export interface Statement {
  sql: string;
  params: readonly SqlValue[];
}

/** The time of the save's own statements alone, reads and writes, as if written by hand. */
export function statementsTime(books: Books, save: Save): number {
  return quickest(() => {
    let time = 0;
    const noted: Statement[] = [];
    undone(noting(books, noted), tx => {
      const action = save(tx, books);
      noted.length = 0;
      undone(tx, action);
      const statements = noted.filter(({sql}) => /^(select|insert|update|delete)/i.test(sql));
      time = timed(() => {
        for (const {sql, params} of statements) books.connection.getAllSync(sql, params);
      });
    });
    return time;
  });
}

export function noting({connection}: Books, noted: Statement[]): Database {
  return queryHandle({
    ...connection,
    prepareSync(sql) {
      const statement = connection.prepareSync(sql);
      return {
        executeSync(params) {
          noted.push({sql, params});
          return statement.executeSync(params);
        },
        executeForRawResultSync(params) {
          noted.push({sql, params});
          return statement.executeForRawResultSync(params);
        },
      };
    },
  });
}
