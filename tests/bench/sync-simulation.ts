import {spawn} from 'node:child_process';
import {once} from 'node:events';
import {availableParallelism} from 'node:os';
import {seedsToRun} from '../team/troubles';

/** A process for each so many: its memory grows with every seed. */
const SEEDS_A_PROCESS = 100;

/** The simulations of which `npm test` runs a few seeds. */
export async function manySeeds(): Promise<void> {
  await runSeeds('src/team/sync/simulation', seedsToRun('1-300'));
  await runSeeds('src/team/crew-simulation', seedsToRun('1-1000'));
}

async function runSeeds(file: string, seeds: number[]): Promise<void> {
  const processes = availableParallelism();
  const share = Math.min(SEEDS_A_PROCESS, Math.ceil(seeds.length / processes));
  async function work(): Promise<void> {
    while (seeds.length > 0) {
      const env = {...process.env, SEEDS: seeds.splice(0, share).join()};
      const run = spawn('npx', ['vitest', 'run', file, '--reporter=dot'], {env, stdio: 'inherit'});
      const [status] = (await once(run, 'exit')) as [number | null];
      if (status !== 0) process.exitCode = 1;
    }
  }
  await Promise.all(Array.from({length: processes}, work));
}
