import {seedsToRun} from '../sync/troubles';
import {runSeeds} from './ledger/run-seeds';

/** The simulations of which `npm test` runs a few seeds. */
export async function manySeeds(): Promise<void> {
  await runSeeds('src/sync/pass/simulation', seedsToRun('1-300'));
  await runSeeds('src/team/crew-simulation', seedsToRun('1-1000'));
}
