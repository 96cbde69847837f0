/**
 * Serves a built app on this machine:  node scripts/serve.mjs [FOLDER] [PORT]
 *
 * FOLDER is dist/web unless given, PORT 8080 (0 takes a free one). The stand-in server beside it forgets
 * everything at the end. To look at a change beside somebody else's build, build into a folder of your
 * own first:  node scripts/build-web.mjs FOLDER
 */
import {createRequire} from 'node:module';
import {pathToFileURL} from 'node:url';
import {register} from 'tsx/cjs/api';

// The stand-in is TypeScript, like the modules of the app that it shares.
const unregister = register();
const load = createRequire(import.meta.url);
export const {builtApp, ISOLATION} = load('../stand-in/http/built-app.ts');
export const {createOrigin, listen} = load('../stand-in/http/origin.ts');
export const {terminalStandIn} = load('../stand-in/terminal.ts');
unregister();

/** Serves the folder and returns the address, together with a way to stop. */
export function serve(folder, port, standIn = terminalStandIn()) {
  return listen(createOrigin(builtApp(folder), standIn), port);
}

if (import.meta.url === pathToFileURL(process.argv[1]).href) {
  const [folder = 'dist/web', port = '8080'] = process.argv.slice(2);
  const {url} = await serve(folder, Number(port));
  console.log(`${folder}: ${url}`);
}
