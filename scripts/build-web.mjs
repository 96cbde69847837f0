/**
 * Builds the app for the browser:  node scripts/build-web.mjs [FOLDER] [--walks]
 *
 * FOLDER is dist/web unless given. With --walks the app also carries the entry that only its walks may use.
 */
import {spawn} from 'node:child_process';
import path from 'node:path';
import {fileURLToPath, pathToFileURL} from 'node:url';

export const ROOT = fileURLToPath(new URL('..', import.meta.url));

export async function buildWeb(folder, {walks = false} = {}) {
  const {command, options} = expoCommand(['export', '--platform', 'web', '--output-dir', folder]);
  const env = {...options.env, CI: '1', WALKS: walks ? '1' : ''};
  const child = spawn(process.execPath, command, {...options, env});
  await new Promise((resolve, reject) => {
    child.once('error', reject);
    child.once('exit', code => {
      if (code === 0) resolve();
      else reject(new Error('The app could not be built.'));
    });
  });
}

/** Expo's own command, run in the project without questions and reports home. */
export function expoCommand(args) {
  return {
    command: [path.join(ROOT, 'node_modules/expo/bin/cli'), ...args],
    options: {
      cwd: ROOT,
      stdio: ['ignore', 'inherit', 'inherit'],
      env: {...process.env, EXPO_NO_TELEMETRY: '1'},
    },
  };
}

if (import.meta.url === pathToFileURL(process.argv[1]).href) {
  const args = process.argv.slice(2);
  const folder = args.find(arg => !arg.startsWith('--')) ?? 'dist/web';
  await buildWeb(folder, {walks: args.includes('--walks')});
}
