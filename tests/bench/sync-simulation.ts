import {spawnSync} from 'node:child_process';

/** The simulation of which `npm test` runs a few seeds. */
export function manySeeds(): void {
  const env = {SEEDS: '1-300', ...process.env};
  const command = ['vitest', 'run', 'src/team/sync/simulation', '--reporter=dot'];
  if (spawnSync('npx', command, {env, stdio: 'inherit'}).status !== 0) process.exitCode = 1;
}
