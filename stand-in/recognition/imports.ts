/*
 * Lets a computer without an account send price lists to a phone. The phone opens a session and
 * gets a six-digit code; the computer's form sends files with that code, the model reads them, and
 * the result waits in import_results until the phone fetches and deletes it. The session carries
 * the owner and the context from the phone to the upload, and its row decides whether a finished
 * reading may still be kept. Only the digest of a code is stored. Expired rows are cleared when a
 * session is opened or pending results are listed.
 */
import {z} from 'zod';
import type {ImportSession, PriceImportContext} from '#/server/formats/price-import';
import {PriceImportContextSchema} from '#/server/formats/price-import';
import {CALLER_ADDRESS} from '../frame/callers';
import type {Call, Family} from '../frame/family';
import {route} from '../frame/family';
import type {Incoming} from '../frame/incoming';
import {readForm, readJson} from '../frame/incoming';
import {countMiss, refuseGuesser} from '../frame/misses';
import {Refusal} from '../frame/refusal';
import {digestOf, randomDigits} from '../frame/secrets';
import type {Services} from '../frame/services';
import {secondsFromNow} from '../frame/services';
import type {Store} from '../frame/store';
import {sentPage, uploadPage} from './import-page';
import {PRICE_IMPORT, readWholePrices} from './price-files';
import {requireModel} from './recognise';
import {roomFor} from './uploads';

/**
 * Serves twice: as the life of a code, and as the time an expired session's row is kept on.
 */
const TEN_MINUTES = 10 * 60;
/** What the consent to recognition promises. */
const RESULT_SECONDS = 24 * 60 * 60;

const SessionRequestSchema = z.object({context: PriceImportContextSchema});

/**
 * One shared object, because the upload route recognises a wrong code by identity. A new Refusal
 * with the same text wouldn't be counted as a miss.
 */
const WRONG_CODE = new Refusal(404, 'Код не подошёл или истёк. Получите новый на телефоне.');

const OWNER = `
  device_id INTEGER NOT NULL REFERENCES devices,
  account_id INTEGER REFERENCES accounts ON DELETE CASCADE`;
/**
 * Takes the device first, then the account. For a device that isn't signed in the account is null,
 * and `= NULL` matches nothing, so only the device's rows remain. The brackets keep the OR
 * together behind `id = ? AND`.
 */
const IS_OWN = '(device_id = ? OR account_id = ?)';

type Sending =
  {sessionId: number; result: object} | {refusal: Refusal; code: string; guesser: string};

/** Price lists sent from a computer. Ids are never used again: a phone remembers those it has consumed. */
export const imports: Family = {
  tables: `
    CREATE TABLE import_sessions (
      id INTEGER PRIMARY KEY AUTOINCREMENT, ${OWNER},
      code_digest TEXT NOT NULL UNIQUE,
      context TEXT NOT NULL,
      expires_at TEXT NOT NULL
    );
    CREATE TABLE import_results (
      id INTEGER PRIMARY KEY AUTOINCREMENT, ${OWNER},
      result TEXT NOT NULL,
      created_at TEXT NOT NULL
    );`,
  routes: [
    route('POST /import/session', {
      access: 'device',
      maxBytes: roomFor(0),
      // `..` leaves the folder of the request's own path, so /api/import/session gives
      // /api/import, whatever prefix the server runs under.
      read: incoming => ({
        ...readJson(incoming, SessionRequestSchema),
        url: new URL('../import', incoming.url).href,
      }),
      answer: (call, {context, url}) => ({...openSession(call, context), url}),
    }),
    route('GET /import', {access: 'anyone', answer: () => uploadPage()}),
    route('POST /import', {
      access: 'anyone',
      maxBytes: PRICE_IMPORT.maxBytes,
      read: readSending,
      answer(call, sending) {
        if ('result' in sending) return keepResult(call, sending.sessionId, sending.result);
        // Only a wrong code counts towards shutting the page. An unreadable file or a missing
        // model doesn't.
        if (sending.refusal === WRONG_CODE) countMiss(call, sending.guesser);
        return uploadPage(sending.refusal, sending.code);
      },
    }),
    route('GET /import/pending', {
      access: 'device',
      answer(call) {
        const {store, deviceId, accountId} = call;
        forgetExpired(call);
        const rows = store.all<{result: string}>(
          `SELECT id, created_at, result FROM import_results WHERE ${IS_OWN} ORDER BY id`,
          deviceId,
          accountId,
        );
        return {results: rows.map(row => ({...row, result: JSON.parse(row.result) as unknown}))};
      },
    }),
    route('DELETE /import/results/:id', {
      access: 'device',
      read: ({params}) => params.id ?? '',
      answer({store, deviceId, accountId}, id) {
        store.run(`DELETE FROM import_results WHERE id = ? AND ${IS_OWN}`, id, deviceId, accountId);
      },
    }),
  ],
};

/** Everybody's, whoever asks: the phone that they wait for may never come back. */
function forgetExpired({store, clock}: Services): void {
  // A session that has only just expired may have its files with the model.
  store.run(
    'DELETE FROM import_sessions WHERE expires_at < ?',
    secondsFromNow(clock, -TEN_MINUTES),
  );
  // A result created at second 0 is kept at 86,399 and deleted at 86,400.
  store.run(
    'DELETE FROM import_results WHERE created_at <= ?',
    secondsFromNow(clock, -RESULT_SECONDS),
  );
}

function openSession(call: Call<'device'>, context: object): Omit<ImportSession, 'url'> {
  const {store, clock} = call;
  // Called for its refusal alone, so that nobody gets a code for files that couldn't be read.
  requireModel(call);
  forgetExpired(call);
  // Expired sessions go first, which frees their codes. Nothing is awaited between the check and
  // the insert, so no other request in this process can take the code in between.
  const code = freeCode(store);
  const expires_at = secondsFromNow(clock, TEN_MINUTES);
  store.insert(
    `INSERT INTO import_sessions (device_id, account_id, code_digest, context, expires_at)
     VALUES (?, ?, ?, ?, ?)`,
    call.deviceId,
    call.accountId,
    digestOf(code),
    JSON.stringify(context),
    expires_at,
  );
  return {code, display: `${code.slice(0, 3)} ${code.slice(3)}`, expires_at};
}

function freeCode(store: Store): string {
  const code = randomDigits(6);
  const taken = store.get('SELECT id FROM import_sessions WHERE code_digest = ?', digestOf(code));
  // Draws again until the code is free. The column is UNIQUE, so a code in use would make the
  // insert fail.
  return taken ? freeCode(store) : code;
}

/** Files that can't be read leave the code good for another try. */
async function readSending(incoming: Incoming, services: Services): Promise<Sending> {
  // Stands outside the try: if the form itself can't be read, there is no code to show again, and
  // the error goes on to the caller.
  const form = await readForm(incoming);
  const code = form.fields.code ?? '';
  // Whoever uploads has no account, and a guesser must not shut the page for everybody.
  const guesser = `import from ${incoming.headers.get(CALLER_ADDRESS)}`;
  try {
    // The order matters: a caller with too many misses is stopped before the code is looked up,
    // and a wrong code before any file is read or the model asked.
    refuseGuesser(services, guesser);
    const session = sessionOfCode(services, code);
    const context = JSON.parse(session.context) as PriceImportContext;
    const result = await readWholePrices(requireModel(services), form, context);
    return {sessionId: session.id, result};
  } catch (error) {
    // A refusal is returned as a value, so that `answer` can count it and show the form with the
    // typed code. Other errors go on.
    if (error instanceof Refusal) return {refusal: error, code, guesser};
    throw error;
  }
}

function sessionOfCode({store, clock}: Services, typed: string) {
  // An expired session can still have its row, so the time is checked here too. Dropping all but
  // digits lets "123 456" match 123456.
  const session = store.get<{id: number; context: string}>(
    'SELECT id, context FROM import_sessions WHERE code_digest = ? AND expires_at > ?',
    digestOf(typed.replace(/\D/g, '')),
    clock.now(),
  );
  if (!session) throw WRONG_CODE;
  return session;
}

/** The session may have served another upload, or gone with its account, while the model was reading. */
function keepResult({store, clock}: Services, sessionId: number, result: object): Response {
  // The owner is copied from the session's row. If that has gone, the SELECT yields nothing, no
  // row is inserted and `kept` is 0. The expiry isn't looked at again, so a reading that began in
  // time may end after it.
  const kept = store.run(
    `INSERT INTO import_results (device_id, account_id, result, created_at)
     SELECT device_id, account_id, ?, ? FROM import_sessions WHERE id = ?`,
    JSON.stringify(result),
    clock.now(),
    sessionId,
  );
  // Has to follow the insert, which reads this row. It is what makes a code serve only once.
  store.run('DELETE FROM import_sessions WHERE id = ?', sessionId);
  return kept > 0 ? sentPage() : uploadPage(WRONG_CODE);
}
