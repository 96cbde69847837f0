/*
 * Runs the sync engine on a test phone, with real client calls going to the simulated server and
 * files kept in a map. One full sync opens the books for the team, runs a pass over the records
 * and then fetches the files. The account number is shared state: signing in sets it, and the
 * record pass and the file intake both read it when they start. Every engine call passes through a
 * `waiting` hook, which lets a test act before or after it.
 */
import {createHash} from 'node:crypto';
import {getSetting, setSetting} from '#/db/settings';
import {storedJson} from '#/db/stored-json';
import {sha256Hex} from '#/domain/sha256';
import type {RazuApi} from '#/server/client/team/razu-api';
import {authStampOf} from '#/server/identity/account-store';
import {openAllForTeam} from '#/sync/capture/opening';
import {ensureTeamTriggers} from '#/sync/capture/triggers';
import {FileIntake} from '#/sync/files/file-intake';
import type {TeamFileAdapters} from '#/sync/files/verified-files';
import {teamFileId, VerifiedTeamFiles} from '#/sync/files/verified-files';
import {sha1Sync} from '#/sync/name-ids';
import {syncTeam} from '#/sync/pass/sync-team';
import {rememberAccountName} from '#/team/passes/account-names';
import type {ControlledStandIn} from '../server/controls';
import type {Contents} from '../server/phone';
import {testPhone} from '../server/phone';

export const OWNER = '+79001234567';
export const STRANGER = '+79007654321';

export const digestOf = (bytes: Uint8Array) => createHash('sha256').update(bytes).digest('hex');

/** Stands around everything that the engine waits for. */
export type Waiting = <T>(name: string, work: () => Promise<T>) => Promise<T>;

interface Options {
  contents?: Partial<Contents>;
  fetch?: ControlledStandIn['fetch'];
  waiting?: Waiting;
}

export type SyncingPhone = Awaited<ReturnType<typeof syncingPhone>>;

/** The engine over the real client, with its files in memory; signed in, unless it is so already. */
export async function syncingPhone(standIn: ControlledStandIn, options: Options = {}) {
  // Without a hook the work simply runs. A `fetch` of the caller's own can put faults between the
  // phone and the server.
  const {contents, fetch = standIn.fetch, waiting = (_, work) => work()} = options;
  const phone = await testPhone(standIn, {contents, device: {fetch}});
  const {db, deps, files} = phone;
  // Pauses go through the hook too, so a test can step in where the engine merely yields.
  const pause = () => waiting('pause', () => Promise.resolve());
  // Stays 0 until an identity is confirmed or read from the settings.
  let account = 0;
  const intakes = new Map<number, FileIntake>();

  async function confirmIdentity(): Promise<void> {
    account = (await phone.client.razu.status()).account_id ?? 0;
    const identity = {account, stamp: sha256Hex(authStampOf(db))};
    // The stored identity pairs the account with a hash of the current sign-in stamp, so this must
    // run after the sign-in. It is also what lets a phone opened later on the same database skip
    // signing in.
    setSetting(db, 'razu_identity', JSON.stringify(identity), deps);
    rememberAccountName(db, account, deps);
  }

  async function signIn(number: string): Promise<void> {
    await phone.signIn(number);
    await confirmIdentity();
  }

  function step(clearConflict = false) {
    // The client is scoped anew for each pass, so a pass after a change of account runs as the new
    // one.
    const api = phone.scopedClient(account).razu;
    const layer = new VerifiedTeamFiles(waitedFor(filesInMemory(api, files), waiting));
    const {status, spaces, createSpace, push, pull} = api;
    const calls = waitedFor({status, spaces, createSpace, push, pull}, waiting);
    return syncTeam(db, calls, account, {...deps, files: layer, pause}, clearConflict);
  }

  /** The files follow their records; gives when to ask for those that are left. */
  function fetchFiles(): Promise<number | null> {
    const layer = new VerifiedTeamFiles(
      waitedFor(filesInMemory(phone.scopedClient(account).razu, files), waiting),
    );
    // One intake is kept per account and goes on from run to run. Once it exists, the layer built
    // above is not used: the intake keeps the one it was made with.
    const intake =
      intakes.get(account) ?? new FileIntake(db, account, {...deps, files: layer, pause});
    intakes.set(account, intake);
    return intake.run();
  }

  /** As the head of a pass does, and what follows it. */
  async function sync(clearConflict = false) {
    // The books are opened before the pass, and files come last because the records say which are
    // wanted. An error in the pass leaves the files unfetched.
    await openAllForTeam(db, deps, pause);
    const outcome = await step(clearConflict);
    await fetchFiles();
    return outcome;
  }

  // Comes before any sign-in. A database that already holds an identity takes its account from
  // there, with no request made.
  ensureTeamTriggers(db);
  const identity = storedJson(getSetting(db, 'razu_identity')) as {account: number} | null;
  if (identity) account = identity.account;
  else await signIn(OWNER);
  return {
    ...{db, deps, files, client: phone.client, account: () => account},
    ...{signIn, step, sync, fetchFiles},
  };
}

function filesInMemory(api: RazuApi, files: Contents['files']): TeamFileAdapters {
  const read = (uri: string) => {
    const bytes = files.get(uri);
    return bytes ? Promise.resolve(bytes) : Promise.reject(new Error(`No file ${uri}`));
  };
  return {
    read,
    readToSend: read,
    hash: bytes => Promise.resolve(digestOf(bytes)),
    fileId: (space, uri, sha256) =>
      teamFileId(space, uri, sha256, bytes => Promise.resolve(sha1Sync(bytes))),
    upload(space, fileId, bytes) {
      const uri = `file:///cache/${fileId}`;
      // The client is handed a uri, not bytes, so a copy has to lie under that uri before the
      // upload begins.
      files.set(uri, Uint8Array.from(bytes));
      return api.upload(space, fileId, {uri, name: 'photo.jpg', type: 'image/jpeg'});
    },
    download: (space, fileId) => api.downloadVerified(space, fileId),
    save(fileId, bytes) {
      const uri = `file:///photos/${fileId}.jpg`;
      files.set(uri, Uint8Array.from(bytes));
      return Promise.resolve(uri);
    },
  };
}

function waitedFor<Calls extends object>(calls: Calls, waiting: Waiting): Calls {
  // Wraps the object's own enumerable functions, and the hook hears each by its key, such as
  // `push`. They are called without their object, so none may depend on `this`.
  const entries = Object.entries(
    calls as Record<string, (...given: unknown[]) => Promise<unknown>>,
  );
  return Object.fromEntries(
    entries.map(([name, call]) => [
      name,
      (...given: unknown[]) => waiting(name, () => call(...given)),
    ]),
  ) as Calls;
}
