import {seedsToRun} from '../sync/troubles';
import {runSeeds} from './ledger/run-seeds';

/** The random bookkeeping of which `npm test` runs one seed. */
export async function manyBooks(): Promise<void> {
  await runSeeds('src/ledger/ledger.invariants', seedsToRun('1-1000'));
}
