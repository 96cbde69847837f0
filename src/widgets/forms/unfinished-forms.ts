import {z} from 'zod';
import {storedJson} from '#/db/stored-json';
import {readUnsavedInput, storeUnsavedInput} from '#/db/unsaved-input';
import {sameData} from '#/ui/hooks/query-runs';

/** A form that holds input, on the screen of a route. */
const UnfinishedSchema = z.object({
  pathname: z.string(),
  params: z.record(z.string(), z.string()),
  record: z.string().optional(),
  input: z.unknown(),
  /** The app was led back to it before, and ended again before its screen held it. */
  isRetried: z.boolean().optional(),
});
export type UnfinishedForm = z.infer<typeof UnfinishedSchema>;

/** What he typed is stored so soon, whether he types on or not. */
const STORED_WITHIN_MS = 1000;

/** By whoever draws them, the lowest first. */
const held = new Map<object, UnfinishedForm>();
let stored = '';
let timer: ReturnType<typeof setTimeout> | undefined;

export function storeForms(): void {
  clearTimeout(timer);
  timer = undefined;
  store([...held.values()]);
}

function store(forms: readonly UnfinishedForm[]): void {
  const text = forms.length > 0 ? JSON.stringify(forms) : '';
  if (text === stored) return;
  storeUnsavedInput(text);
  stored = text;
}

export function holdForm(owner: object, form: UnfinishedForm): void {
  held.set(owner, form);
  timer ??= setTimeout(() => quietly(storeForms), STORED_WITHIN_MS);
}

/** Without this store the app works on, and whoever saves on a full disk is told. */
export function quietly(work: () => void): void {
  try {
    work();
  } catch (error) {
    console.warn('Unsaved input could not be stored', error);
  }
}

/** At once: what is saved next must not come back as input. */
export function dropForm(owner: object): void {
  if (held.delete(owner)) storeForms();
}

/** Those that wait for their screens to open again. */
let ended: UnfinishedForm[] = [];
export const endedForms = (): readonly UnfinishedForm[] => ended;

export function forgetForms(): void {
  ended = [];
  held.clear();
  storeForms();
}

/** For the start of the app, before it draws a screen: the forms to be opened again, the lowest first. */
export function takeEndedForms(): readonly UnfinishedForm[] {
  ended = [];
  held.clear();
  quietly(() => {
    stored = readUnsavedInput();
    ended = z.array(UnfinishedSchema).safeParse(storedJson(stored)).data ?? [];
    // Until their screens hold them they stay stored, but for one start only: they may be what ends the app.
    store(ended.filter(form => !form.isRetried).map(form => ({...form, isRetried: true})));
  });
  return ended;
}

export function takeInput({pathname, params, record}: Omit<UnfinishedForm, 'input'>): unknown {
  const form = ended.find(
    waiting =>
      waiting.pathname === pathname &&
      waiting.record === record &&
      sameData(waiting.params, params),
  );
  ended = ended.filter(waiting => waiting !== form);
  return form?.input ?? null;
}
