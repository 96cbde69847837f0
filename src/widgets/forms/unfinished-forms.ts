import {z} from 'zod';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {getSetting, setSetting} from '#/db/settings';
import {storedJson} from '#/db/stored-json';
import {sameData} from '#/ui/hooks/query-runs';

const SETTING = 'unfinished_forms';

/** A form that held input when the app went out of sight, where the phone may end it. */
const UnfinishedSchema = z.object({
  /** Of its screen. */
  key: z.string(),
  pathname: z.string(),
  params: z.record(z.string(), z.string()),
  record: z.string().optional(),
  input: z.unknown(),
});
export type UnfinishedForm = z.infer<typeof UnfinishedSchema>;

const read = (db: Database) =>
  z.array(UnfinishedSchema).safeParse(storedJson(getSetting(db, SETTING))).data ?? [];

export function keepForm(db: Database, form: UnfinishedForm, deps: ServiceDeps): void {
  const others = read(db).filter(({key}) => key !== form.key);
  setSetting(db, SETTING, JSON.stringify([...others, form]), deps);
}

/** The app is back with all its forms: what is saved from now on must not come back as input. */
export function forgetForms(db: Database, deps: ServiceDeps): void {
  if (getSetting(db, SETTING)) setSetting(db, SETTING, '', deps);
}

/** Those that wait for their screens to open again. */
let ended: UnfinishedForm[] = [];

/** For the start of the app: the forms to be opened again, the lowest first. */
export function takeEndedForms(db: Database, deps: ServiceDeps): readonly UnfinishedForm[] {
  ended = read(db);
  forgetForms(db, deps);
  return ended;
}

export function takeInput({
  pathname,
  params,
  record,
}: Pick<UnfinishedForm, 'pathname' | 'params' | 'record'>): unknown {
  const form = ended.find(
    waiting =>
      waiting.pathname === pathname &&
      waiting.record === record &&
      sameData(waiting.params, params),
  );
  ended = ended.filter(waiting => waiting !== form);
  return form?.input ?? null;
}
