import {spawnSync} from 'node:child_process';
import {existsSync} from 'node:fs';
import path from 'node:path';

/** The first of these programs that lies on the PATH. */
export function onPath(names) {
  const folders = (process.env.PATH ?? '').split(path.delimiter);
  return names.flatMap(name => folders.map(folder => path.join(folder, name))).find(existsSync);
}

/** False where Debian's packages can't be installed without asking. */
export function installPackages(names) {
  if (!existsSync('/usr/bin/apt-get') || process.getuid?.() !== 0) return false;
  const env = {...process.env, DEBIAN_FRONTEND: 'noninteractive'};
  const run = args => spawnSync('apt-get', args, {stdio: 'inherit', env}).status === 0;
  return run(['update']) && run(['install', '--yes', '--no-install-recommends', ...names]);
}

/** Installs those that are missing; each is a package of its own name. */
export function needPrograms(names) {
  const missing = names.filter(name => !onPath([name]));
  if (missing.length === 0) return;
  console.log(`Not found: ${missing.join(', ')}. Installing.`);
  if (!installPackages(missing)) throw new Error(`Install ${missing.join(', ')} first.`);
}
