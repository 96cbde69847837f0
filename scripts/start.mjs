/**
 * Opens the app on this machine:  npm start  builds it and serves it;  npm run dev  serves it through
 * Expo's development server, so that changes show at once. PORT chooses another port than 8080.
 * The stand-in server answers beside it and keeps its state in .stand-in, or in STAND_IN_DIR.
 */
import {spawn} from 'node:child_process';
import {watch} from 'node:fs';
import {createServer, request as httpRequest} from 'node:http';
import {connect} from 'node:net';
import {pipeline} from 'node:stream';
import {buildWeb, expoCommand} from './build-web.mjs';
import {createOrigin, ISOLATION, listen, serve, terminalStandIn} from './serve.mjs';
import {STATE_FOLDER} from './state-folder.js';

const port = Number(process.env.PORT || 8080);
// The build takes minutes, and Expo would go on without us.
await expectFree(port);
const standIn = openStandIn();

if (process.argv.includes('--dev')) {
  const {url} = await serveDevelopment();
  console.log(`\nThe app, following your changes: ${url}\n`);
  // It is read only once, and a new route would just not be there.
  watch(new URL('../stand-in', import.meta.url), {recursive: true}).once('change', () => {
    console.log('\nThe stand-in has changed. Start anew to run it as it is now.\n');
  });
} else {
  await buildWeb('dist/web');
  const {url} = await serve('dist/web', port, standIn);
  console.log(
    `\nThe app is open at ${url}\nCtrl+C ends it. Its data stays in the browser; sign-in codes are printed here.\n`,
  );
}

function openStandIn() {
  try {
    return terminalStandIn(STATE_FOLDER);
  } catch (error) {
    console.error(error.message);
    process.exit(1);
  }
}

async function expectFree(wanted) {
  try {
    const {stop} = await listen(createServer(), wanted);
    await stop();
  } catch (error) {
    if (error.code !== 'EADDRINUSE') throw error;
    console.error(`Port ${wanted} is taken. PORT=… chooses another one.`);
    process.exit(1);
  }
}

/** Expo's server doesn't send the headers that the database needs, so ours stands in front of it. */
async function serveDevelopment() {
  const expoPort = await freePort();
  const {command, options} = expoCommand(['start', '--localhost', '--port', String(expoPort)]);
  const expo = spawn(process.execPath, command, options);
  expo.once('exit', code => process.exit(code ?? 0));
  for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => expo.kill(signal));
  const {answer, upgrade} = forwardTo({host: '127.0.0.1', port: expoPort});
  return listen(createOrigin(answer, standIn, upgrade), port);
}

/** Whoever leaves early takes the other side's connection with him. */
function forwardTo(target) {
  const leave = () => {};
  return {
    answer(request, response) {
      const {method, url: path, headers} = request;
      const forwarded = httpRequest({...target, method, path, headers}, answer => {
        response.writeHead(answer.statusCode, {...answer.headers, ...ISOLATION});
        pipeline(answer, response, leave);
      });
      forwarded.once('error', () => {
        if (response.headersSent) response.destroy();
        else response.writeHead(502).end('Expo is still starting. Reload.');
      });
      response.once('close', () => forwarded.destroy());
      request.pipe(forwarded);
    },
    upgrade(request, socket, head) {
      const forwarded = connect(target, () => {
        const headers = request.rawHeaders.map((text, i) => (i % 2 ? `${text}\r\n` : `${text}: `));
        forwarded.write(`GET ${request.url} HTTP/1.1\r\n${headers.join('')}\r\n`);
        forwarded.write(head);
        pipeline(socket, forwarded, leave);
        pipeline(forwarded, socket, leave);
      });
      forwarded.once('error', () => socket.destroy());
      socket.once('error', () => forwarded.destroy());
    },
  };
}

async function freePort() {
  const {url, stop} = await listen(createServer(), 0);
  await stop();
  return Number(new URL(url).port);
}
