import {randomBytes} from 'node:crypto';
import type {Database} from '#/db/database';
import {setKeyStore} from '#/db/secrets';
import type {ClientDevice} from '#/server/client/sessions';
import {createClients} from '#/server/client/sessions';
import {ensureDataId, rememberSignIn} from '#/server/identity/account-store';
import {giveAiConsent} from '#/server/identity/ai-consent';
import {fixedDeps, memoryDb} from '../support';
import type {ControlledStandIn} from './controls';
import {ENDPOINT} from './stand-in';

const keys = new Map<string, string>();
setKeyStore(
  {readKey: name => keys.get(name) ?? null, writeKey: (name, key) => keys.set(name, key)},
  randomBytes,
);

const phonesOf = new WeakMap<ControlledStandIn, number>();

export interface Contents {
  db: Database;
  deps: ReturnType<typeof fixedDeps>;
  files: Map<string, Uint8Array<ArrayBuffer>>;
}

interface Options {
  /** The number of the account that it is signed in to. */
  signedInAs?: string;
  /** Whether its user has consented to recognition. */
  consent?: boolean;
  device?: Partial<ClientDevice>;
  /** What it holds already. */
  contents?: Partial<Contents>;
}

export type TestPhone = Awaited<ReturnType<typeof testPhone>>;

/** A database with the app's own clients over it. An upload's bytes are looked up in `files`, by address. */
export async function testPhone(
  standIn: ControlledStandIn,
  {signedInAs, consent, device, contents = {}}: Options = {},
) {
  const ownDeps = depsOfNextPhone(standIn);
  const {db = memoryDb(), deps = ownDeps} = contents;
  const files = contents.files ?? new Map<string, Uint8Array<ArrayBuffer>>();
  const clients = createClients(
    db,
    {
      endpoint: ENDPOINT,
      fetch: standIn.fetch,
      appVersion: '1.0.0',
      formFile({uri, name, type, bytes = files.get(uri)}) {
        if (!bytes) throw new Error(`No file ${uri}`);
        return new File([bytes], name, {type});
      },
      ...device,
    },
    deps,
  );

  async function signIn(phone: string): Promise<void> {
    const dataId = ensureDataId(db, deps);
    await clients.client.authRequest(phone, 'sms');
    const account = await clients.client.authVerify(phone, standIn.lastCode(phone), dataId);
    rememberSignIn(db, account, dataId, deps);
  }

  if (consent) giveAiConsent(db, deps);
  if (signedInAs) await signIn(signedInAs);
  return {db, deps, files, signIn, ...clients};
}

/** The phones of one server never make the same id. */
function depsOfNextPhone(standIn: ControlledStandIn): ReturnType<typeof fixedDeps> {
  const count = phonesOf.get(standIn) ?? 0;
  phonesOf.set(standIn, count + 1);
  const deps = fixedDeps();
  const group = `-${(0x8000 + count).toString(16)}-`;
  return {...deps, newId: () => deps.newId().replace('-8000-', group)};
}
