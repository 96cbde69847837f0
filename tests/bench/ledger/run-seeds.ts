/*
 * Splits the seeds among several vitest processes run side by side and waits for them: with 3
 * processes, the first gets the seeds at positions 0, 3, 6 through SEEDS.
 */
import {spawn} from 'node:child_process';
import {once} from 'node:events';
import {availableParallelism} from 'node:os';

/** Dealt out to a process for each core. */
export async function runSeeds(file: string, seeds: readonly number[]): Promise<void> {
  const length = Math.min(availableParallelism(), seeds.length);
  const runs = Array.from({length}, async (_, hand) => {
    const env = {...process.env, SEEDS: seeds.filter((_, i) => i % length === hand).join()};
    const run = spawn('npx', ['vitest', 'run', file, '--reporter=dot'], {env, stdio: 'inherit'});
    const [status] = (await once(run, 'exit')) as [number | null];
    // A run ended by a signal gives null, which counts as failed too.
    if (status !== 0) process.exitCode = 1;
  });
  await Promise.all(runs);
}
