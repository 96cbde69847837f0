import type {Database} from '#/db/database';
import {tablesWrittenBy} from '../../sqlite';
import {timedWait} from '../ledger/timing';

const RUNS = 10;

export const nothingToSend = () => Promise.reject(new Error('Nothing waits to be sent.'));

/** Prints the time of a first pass, and the time and the writes of those that then bring nothing new. */
export async function printPasses(name: string, db: Database, pass: () => Promise<unknown>) {
  const first = await timedWait(pass);
  let idle = Infinity;
  const written = await tablesWrittenBy(db, async () => {
    for (let run = 0; run < RUNS; run++) idle = Math.min(idle, await timedWait(pass));
  });
  console.log(
    `${name}: all new ${first.toFixed(0)} ms;`,
    `nothing new ${idle.toFixed(0)} ms (aim: 250), writing ${written.join(', ') || 'nothing'}`,
  );
}
