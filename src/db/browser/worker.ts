/*
 * Serves SQLite to one page from a worker. The page's first message brings the shared buffer and
 * the compiled engine; once the storage is taken and the pool is open, a blocking loop answers
 * requests until the page leaves. News of the start is posted as messages, everything later goes
 * through the channel. The settings import stands first because SQLite's loader reads them while
 * it loads.
 */
import './sqlite-settings';
import type {Sqlite3Static} from '@sqlite.org/sqlite-wasm';
import sqlite3InitModule from '@sqlite.org/sqlite-wasm';
import {APP_DATABASE} from '#/db/database-path';
import {engineMessage} from '#/db/engine-message';
import {Channel} from './channel';
import {Databases} from './databases';
import type {Start, StartNews} from './messages';
import {readRequest, write} from './messages';
import {PoolFiles} from './pool-files';
import {openPool, takeStorage} from './storage';

type Instantiate = (
  imports: WebAssembly.Imports,
  done: (instance: WebAssembly.Instance, engine: WebAssembly.Module) => void,
) => void;

const load = sqlite3InitModule as (options: {
  instantiateWasm: Instantiate;
}) => Promise<Sqlite3Static>;

void start();

async function start(): Promise<void> {
  const report = (news: StartNews) => self.postMessage(news);
  const told = new Promise<Start>(resolve => {
    self.onmessage = ({data}: MessageEvent<Start>) => {
      // No earlier: the page gets busy at this word, and would hold its own message back.
      report('running');
      resolve(data);
    };
  });
  try {
    // Taking the storage runs beside the loading and may last about six seconds: three for the
    // lock, then three for busy files.
    const [{buffer}, sqlite3, free] = await Promise.all([
      told,
      told.then(loadSqlite),
      takeStorage(),
    ]);
    if (!free) return report('open elsewhere');
    const pool = await openPool(sqlite3);
    const databases = new Databases(sqlite3, pool);
    // The page takes up its channel at this null, so it needn't wait for the opening ahead.
    report(null);
    databases.openAhead(APP_DATABASE);
    answerUntilPageLeaves(new Channel(buffer, 'worker'), databases, new PoolFiles(sqlite3, pool));
    databases.closeAll();
    self.close();
  } catch (error) {
    report({message: engineMessage(error)});
  }
}

function loadSqlite({engine}: Start): Promise<Sqlite3Static> {
  return load({
    // Instantiated synchronously from the module that the page compiled, so nothing is fetched
    // here.
    instantiateWasm: (imports, done) => done(new WebAssembly.Instance(engine, imports), engine),
  });
}

/** The worker sleeps between requests; no event reaches it any more. */
function answerUntilPageLeaves(channel: Channel, databases: Databases, files: PoolFiles): void {
  for (;;) {
    const request = readRequest(channel.receive());
    if (request.action === 'leave') return;
    let answer: string;
    let bytes: Uint8Array | undefined;
    try {
      if (request.action === 'file') {
        const {read, ...file} = files.answer(request.request, channel.attached());
        answer = write({file});
        bytes = read;
      } else answer = write(databases.answer(request));
    } catch (error) {
      // A failure becomes an answer too: the page waits for one to each request, and the loop must
      // go on.
      answer = write({error: engineMessage(error)});
    }
    channel.send(answer, bytes);
  }
}
