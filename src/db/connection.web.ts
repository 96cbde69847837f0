import wasm from '@sqlite.org/sqlite-wasm/sqlite3.wasm';
import {Listeners} from '#/domain/waiting/listeners';
import {Channel, channelBuffer} from './browser/channel';
import type {
  Answer,
  FileAnswer,
  FileRequest,
  Request,
  Start,
  StartNews,
  StartProblem,
} from './browser/messages';
import {readAnswer, write} from './browser/messages';
import {engineMessage} from './engine-message';
import type {SqlAnswer, SqlConnection, TableChange} from './sql-connection';
import {announcingTables, connectionOver} from './sql-connection';

const ASK_AGAIN_MS = 10;

const listeners = new Listeners<[change: TableChange]>();

let channel: Channel | null = null;
/** Takes the answer to a request that was sent without waiting for it. */
let takeLateAnswer: (() => void) | null = null;
let problem = 'База ещё не загружена.';

/**
 * Starts SQLite, which loads asynchronously; afterwards connections open at once, as on the phone.
 * `meanwhile` is called once the worker has all it needs: a page busy before that holds it up.
 */
export async function startDatabaseWorker(meanwhile: () => void): Promise<void> {
  if (!globalThis.crossOriginIsolated) {
    problem = 'Страница открыта без защиты, которая нужна базе. Откройте её через npm start.';
    return;
  }
  const buffer = channelBuffer();
  const worker = new Worker(new URL('./browser/worker', window.location.href));
  const answer = await new Promise<StartProblem | null>(resolve => {
    worker.onmessage = ({data}: MessageEvent<StartNews>) =>
      data === 'running' ? meanwhile() : resolve(data);
    worker.onerror = event => resolve({message: event.message});
    compileSqlite()
      .then(engine => worker.postMessage({buffer, engine} satisfies Start))
      .catch((error: unknown) => resolve({message: engineMessage(error)}));
  });
  if (answer === null) takeUp(new Channel(buffer, 'page'));
  else if (answer === 'open elsewhere') {
    problem = 'Приложение уже открыто в другой вкладке. Закройте её и обновите эту страницу.';
  } else problem = answer.message;
}

/** Done by the page while the worker starts. Not as a stream, which the page's own thread would decode. */
async function compileSqlite(): Promise<WebAssembly.Module> {
  const file = await fetch(wasm);
  return WebAssembly.compile(await file.arrayBuffer());
}

function takeUp(opened: Channel): void {
  channel = opened;
  const leave = () => {
    if (channel) freeChannel().send(write({action: 'leave'}));
    channel = null;
  };
  window.addEventListener('pagehide', () => {
    // Whatever is saved at the last moment is saved when the page turns hidden, which may still be to come.
    if (document.visibilityState === 'hidden') leave();
    else document.addEventListener('visibilitychange', leave, {once: true});
  });
  // A page that comes back from the browser's memory has given its database away.
  window.addEventListener('pageshow', event => event.persisted && window.location.reload());
}

export function openConnection(name: string, {changeEvents = false} = {}): SqlConnection {
  const answer = ask({action: 'open', name, changeEvents});
  if (!('opened' in answer)) throw new Error('Unexpected answer of the database worker.');
  const {connection} = answer.opened;

  function work(request: Request): SqlAnswer | null {
    const done = ask(request);
    if (!('result' in done)) throw new Error('Unexpected answer of the database worker.');
    if (done.changed.length > 0)
      queueMicrotask(() => done.changed.forEach(change => listeners.tell(change)));
    return done.result;
  }
  const opened: SqlConnection = {
    ...connectionOver({
      run: (sql, params) => work({action: 'run', connection, sql, params})!,
      exec: sql => void work({action: 'exec', connection, sql}),
      close: () => void work({action: 'close', connection}),
    }),
    // A file has only this connection, and its events are one for each table already.
    withoutRowEvents: change => announcingTables(opened, listeners.tell, () => change(opened)),
  };
  return opened;
}

/** For what waits for the disk: closing a file that was written, or removing a large one. */
export function askForFileInBackground(request: FileRequest): Promise<void> {
  return askInBackground({action: 'file', request});
}

/** The page goes on drawing; only a query that is asked meanwhile waits for the request's end. */
function askInBackground(request: Request): Promise<void> {
  return new Promise((resolve, reject) => {
    const line = freeChannel();
    line.send(write(request));
    const timer = setInterval(() => line.isMyTurn && takeLateAnswer?.(), ASK_AGAIN_MS);
    takeLateAnswer = () => {
      clearInterval(timer);
      takeLateAnswer = null;
      const answer = readAnswer(line.receive());
      if ('error' in answer) reject(new Error(answer.error));
      else resolve();
    };
  });
}

/** Reaches the files that databases lie in; `bytes` of the answer are valid until the next request. */
export function askForFile(
  request: FileRequest,
  bytes?: Uint8Array,
): FileAnswer['file'] & {bytes: Uint8Array} {
  const answer = ask({action: 'file', request}, bytes);
  if (!('file' in answer)) throw new Error('Unexpected answer of the database worker.');
  return {...answer.file, bytes: freeChannel().attached()};
}

export const onTableChange = listeners.add;

function freeChannel(): Channel {
  if (!channel) throw new Error(problem);
  takeLateAnswer?.();
  return channel;
}

function ask(request: Request, bytes?: Uint8Array): Exclude<Answer, {error: string}> {
  const line = freeChannel();
  line.send(write(request), bytes);
  const answer = readAnswer(line.receive());
  if ('error' in answer) throw new Error(answer.error);
  return answer;
}
