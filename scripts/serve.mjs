/**
 * Serves a built app on this machine:  node scripts/serve.mjs [FOLDER] [PORT]
 *
 * FOLDER is dist/web unless given, PORT 8080 (0 takes a free one). To look at a change beside somebody
 * else's build, build into a folder of your own first:  node scripts/build-web.mjs FOLDER
 */
import {createReadStream} from 'node:fs';
import {stat} from 'node:fs/promises';
import {createServer} from 'node:http';
import path from 'node:path';
import {pathToFileURL} from 'node:url';

/** The database needs shared memory, which browsers give only to pages that isolate themselves. */
export const ISOLATION = {
  'Cross-Origin-Opener-Policy': 'same-origin',
  'Cross-Origin-Embedder-Policy': 'credentialless',
};

const TYPES = {
  '.css': 'text/css; charset=utf-8',
  '.html': 'text/html; charset=utf-8',
  '.ico': 'image/x-icon',
  '.jpg': 'image/jpeg',
  '.js': 'text/javascript; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.map': 'application/json; charset=utf-8',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.ttf': 'font/ttf',
  '.wasm': 'application/wasm',
};

/** Serves the folder and returns the address, together with a way to stop. */
export async function serve(folder, port) {
  const root = path.resolve(folder);
  const server = createServer((request, response) => {
    answer(root, request, response).catch(error => {
      console.error(error);
      response.destroy();
    });
  });
  return listen(server, port);
}

export async function listen(server, port) {
  await new Promise((resolve, reject) => {
    server.once('error', reject);
    server.listen(port, 'localhost', resolve);
  });
  return {
    url: `http://localhost:${server.address().port}`,
    stop() {
      server.closeAllConnections();
      return new Promise(resolve => server.close(resolve));
    },
  };
}

async function answer(root, request, response) {
  const file = await fileFor(root, new URL(request.url, 'http://localhost').pathname);
  if (!file) {
    response.writeHead(404, ISOLATION).end();
    return;
  }
  // Only files whose names carry their content's hash may be kept.
  const lasting = /[.-][0-9a-f]{32}\./.test(file);
  response.writeHead(200, {
    ...ISOLATION,
    'Content-Type': TYPES[path.extname(file)] ?? 'application/octet-stream',
    'Cache-Control': lasting ? 'public, max-age=31536000, immutable' : 'no-cache',
  });
  if (request.method === 'HEAD') response.end();
  else createReadStream(file).pipe(response);
}

/** The file a path names; the app's own routes, which name none, get its one page. */
async function fileFor(root, pathname) {
  let decoded;
  try {
    decoded = decodeURIComponent(pathname);
  } catch {
    return null;
  }
  const file = path.join(root, path.normalize(decoded));
  if (!file.startsWith(root)) return null;
  if (await isFile(file)) return file;
  return path.extname(file) ? null : path.join(root, 'index.html');
}

async function isFile(file) {
  try {
    return (await stat(file)).isFile();
  } catch {
    return false;
  }
}

if (import.meta.url === pathToFileURL(process.argv[1]).href) {
  const [folder = 'dist/web', port = '8080'] = process.argv.slice(2);
  const {url} = await serve(folder, Number(port));
  console.log(`${folder}: ${url}`);
}
