import {seedsToRun} from '../sync/troubles';
import {runSeeds} from './ledger/run-seeds';

/** The random bookkeeping of which `npm test` runs a few seeds. */
export async function manyBooks(): Promise<void> {
  await runSeeds('src/ledger/ledger.invariants', seedsToRun('1-1000'));
  await runSeeds('src/ledger/past/random-mistakes', seedsToRun('1-2000'));
  await runSeeds('src/entry/random-months', seedsToRun('1-300'));
}
