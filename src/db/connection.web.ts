import wasm from '@sqlite.org/sqlite-wasm/sqlite3.wasm';
import {Channel, channelBuffer} from './browser/channel';
import type {Answer, Request, Start, StartProblem} from './browser/messages';
import {readAnswer, write} from './browser/messages';
import type {SqlAnswer, SqlConnection, TableChange} from './sql-connection';
import {connectionOver} from './sql-connection';

const listeners = new Set<(change: TableChange) => void>();

let channel: Channel | null = null;
let problem = 'База ещё не загружена.';

/** Starts SQLite, which loads asynchronously; afterwards connections open at once, as on the phone. */
export async function startDatabaseWorker(): Promise<void> {
  if (!globalThis.crossOriginIsolated) {
    problem = 'Страница открыта без защиты, которая нужна базе. Откройте её через npm start.';
    return;
  }
  const buffer = channelBuffer();
  const worker = new Worker(new URL('./browser/worker', window.location.href));
  const answer = await new Promise<StartProblem | null>(resolve => {
    worker.onmessage = (event: MessageEvent<StartProblem | null>) => resolve(event.data);
    worker.onerror = event => resolve({message: event.message});
    worker.postMessage({buffer, wasmUrl: new URL(wasm, window.location.href).href} satisfies Start);
  });
  if (answer === null) takeUp(new Channel(buffer, 'page'));
  else if (answer === 'open elsewhere') {
    problem = 'Приложение уже открыто в другой вкладке. Закройте её и обновите эту страницу.';
  } else problem = answer.message;
}

function takeUp(opened: Channel): void {
  channel = opened;
  const leave = () => {
    if (channel) opened.send(write({action: 'leave'}));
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
  const {connection, path} = answer.opened;

  function work(request: Request): SqlAnswer | null {
    const done = ask(request);
    if (!('result' in done)) throw new Error('Unexpected answer of the database worker.');
    if (done.changed.length > 0) queueMicrotask(() => done.changed.forEach(tell));
    return done.result;
  }
  return connectionOver({
    databasePath: path,
    run: (sql, params) => work({action: 'run', connection, sql, params})!,
    exec: sql => void work({action: 'exec', connection, sql}),
    close: () => void work({action: 'close', connection}),
  });
}

export function onTableChange(listener: (change: TableChange) => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

function tell(change: TableChange): void {
  for (const listener of listeners) listener(change);
}

function ask(request: Request): Exclude<Answer, {error: string}> {
  if (!channel) throw new Error(problem);
  channel.send(write(request));
  const answer = readAnswer(channel.receive());
  if ('error' in answer) throw new Error(answer.error);
  return answer;
}
