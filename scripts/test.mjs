/**
 * Every check and test:  npm test
 *
 * The checks run side by side, and only one that fails shows its output. The walks come last and have
 * the machine to themselves.
 */
import {spawn} from 'node:child_process';
import {availableParallelism} from 'node:os';
import {ROOT} from './build-web.mjs';

const WALKS_DIR = process.env.WALKS_DIR || 'dist/walks';

/** Scripts of package.json with their arguments, the longest first. */
const CHECKS = [
  ['phone'],
  ['lint'],
  ['unit'],
  ['types'],
  ['bundle:android'],
  ['format:check'],
  ['build', WALKS_DIR, '--walks'],
  ['rooms'],
];

const failed = await runChecks();
if (failed.length === 0 && !(await runWalks())) failed.push('walks');
console.log(failed.length > 0 ? `\nFailed: ${failed.join(', ')}` : '\nAll passed.');
process.exitCode = failed.length > 0 ? 1 : 0;

/** As many at a time as there are cores; returns the names of those that failed. */
async function runChecks() {
  console.log(`Running ${CHECKS.map(([name]) => name).join(', ')}\n`);
  const waiting = [...CHECKS];
  const failed = [];
  const work = async () => {
    for (let check = waiting.shift(); check; check = waiting.shift()) {
      if (!(await runCheck(check))) failed.push(check[0]);
    }
  };
  await Promise.all(Array.from({length: availableParallelism()}, work));
  return failed;
}

async function runCheck([name, ...args]) {
  const start = performance.now();
  const child = startScript(name, args, {stdio: ['ignore', 'pipe', 'pipe']});
  const output = [];
  for (const stream of [child.stdout, child.stderr]) stream.on('data', part => output.push(part));
  const passed = await passes(child);
  const seconds = Math.round((performance.now() - start) / 1000);
  console.log(`  ${passed ? '✓' : '✘'} ${name} (${seconds}s)`);
  if (!passed) console.log(`\n${Buffer.concat(output)}`);
  return passed;
}

/** A starved machine gets a second try. A walk that needed it is listed as flaky: a fault to be mended. */
function runWalks() {
  const env = {...process.env, WALKS_DIR, WALKS_BUILT: '1'};
  return passes(startScript('walks', ['--retries=1'], {stdio: 'inherit', env}));
}

function startScript(name, args, options) {
  return spawn('npm', ['run', '--silent', name, '--', ...args], {
    cwd: ROOT,
    shell: process.platform === 'win32',
    ...options,
  });
}

function passes(child) {
  return new Promise((resolve, reject) => {
    child.once('error', reject);
    child.once('close', code => resolve(code === 0));
  });
}
