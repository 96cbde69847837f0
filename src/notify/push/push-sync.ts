/*
 * Brings the server's record of this phone's push tokens in line with what the probes found. Keys
 * are first made from token and identity, then a plan compares them with the stored registrations,
 * and the steps run one by one. A token goes out when it is new, when the identity changed or when
 * its upload is old; a provider that is gone is deleted.
 */
import {z} from 'zod';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {getJsonSetting, setJsonSetting} from '#/db/settings';
import {isRecent} from '#/domain';
import type {NotifyApi} from '#/server/client/notify-api';
import {KeloError} from '#/server/errors';
import type {PushProvider} from '#/server/formats/notify';
import {PUSH_TOKEN_MAX} from '#/server/formats/notify';
import type {Probe} from './providers';

/**
 * Seven days in milliseconds. A registration of exactly this age is already sent again.
 */
export const PUSH_REFRESH_MS = 604_800_000;

/** `key` is a digest of the token and the identity, `at` the time of the upload. */
const RegistrationSchema = z.object({key: z.string(), at: z.string()}).optional().catch(undefined);
/**
 * Each provider falls back by itself, so a damaged `fcm` entry doesn't cost the `rustore` one;
 * anything that isn't an object reads as no registrations.
 */
const RegisteredSchema = z.object({fcm: RegistrationSchema, rustore: RegistrationSchema}).catch({});

/** What the server holds of this phone, as far as the phone knows. */
export type Registered = Readonly<z.infer<typeof RegisteredSchema>>;

type PushStep =
  | {op: 'put'; provider: PushProvider; token: string; key: string}
  | {op: 'delete'; provider: PushProvider};

type Keys = Partial<Record<PushProvider, string>>;

export function readRegistered(db: Database): Registered {
  return RegisteredSchema.parse(getJsonSetting(db, 'push_registered'));
}

export function planPushSync(
  probes: readonly Probe[],
  registered: Registered,
  keys: Keys,
  nowMs: number,
): PushStep[] {
  return probes.flatMap((probe): PushStep[] => {
    const {provider} = probe;
    const held = registered[provider];
    if (probe.state === 'unavailable' && held) return [{op: 'delete', provider}];
    // An "error" ends here and leaves the registration as it is, since the token may well still
    // work.
    if (probe.state !== 'token') return [];
    const token = probe.token.trim();
    const key = keys[provider];
    if (!token || token.length > PUSH_TOKEN_MAX || !key) return [];
    // With the same key, an upload one millisecond short of a week plans nothing. A time in the
    // future or one that can't be read doesn't count as recent, so the token is sent.
    return held?.key === key && isRecent(held.at, nowMs, PUSH_REFRESH_MS)
      ? []
      : [{op: 'put', provider, token, key}];
  });
}

interface PushSyncOptions {
  deps: ServiceDeps;
  /** SHA-256, in lower-case hexadecimal digits. */
  hash: (text: string) => string | Promise<string>;
  /** Gives the auth stamp. */
  session: () => string;
  nowMs: () => number;
}

interface PushSyncResult {
  sent: PushProvider[];
  deleted: PushProvider[];
  /** The run ended because the server was out of reach. */
  retry: boolean;
}

/** Each step is recorded as soon as the server took it, so that a run that breaks off loses none. */
export async function runPushSync(
  db: Database,
  api: NotifyApi,
  probes: readonly Probe[],
  options: PushSyncOptions,
): Promise<PushSyncResult> {
  const keys = await keysOf(probes, options);
  const result: PushSyncResult = {sent: [], deleted: [], retry: false};
  for (const step of planPushSync(probes, readRegistered(db), keys, options.nowMs())) {
    const {provider} = step;
    try {
      await (step.op === 'put'
        ? api.putPushToken(provider, step.token)
        : api.deletePushToken(provider));
    } catch (error) {
      // Ends the run, leaving the remaining steps unsent; those already recorded stay recorded.
      if (error instanceof KeloError && error.retryable) return {...result, retry: true};
      // A refusal concerns this provider only. Nothing is recorded, so the next run plans the step
      // again.
      continue;
    }
    record(db, step, options);
    (step.op === 'put' ? result.sent : result.deleted).push(provider);
  }
  return result;
}

async function keysOf(probes: readonly Probe[], {hash, session}: PushSyncOptions): Promise<Keys> {
  // Read once before the first wait, so that all keys of a run belong to one identity.
  const stamp = session();
  const keys: Keys = {};
  for (const probe of probes) {
    if (probe.state !== 'token') continue;
    // Trimmed as in `planPushSync`, so the key matches the text that is sent. The stamp makes the
    // same token count as new under another identity.
    keys[probe.provider] = await hash([probe.provider, probe.token.trim(), stamp].join('\n'));
  }
  return keys;
}

function record(db: Database, step: PushStep, {deps, nowMs}: PushSyncOptions): void {
  const at = new Date(nowMs()).toISOString();
  const held = step.op === 'put' ? {key: step.key, at} : undefined;
  // Reads the registrations afresh, or the second step would overwrite what the first has just
  // recorded. After a deletion the value is undefined, which JSON leaves out.
  const registered = {...readRegistered(db), [step.provider]: held};
  setJsonSetting(db, 'push_registered', registered, deps);
}
