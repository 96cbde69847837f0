import {z} from 'zod';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {getJsonSetting, setJsonSetting, setSetting} from '#/db/settings';

const SETTING = 'feedback_draft';

export const FEEDBACK_MAX_AUTO_RETRIES = 5;

export const FEEDBACK_OFFLINE_MESSAGE =
  'Не отправлено, сохранили черновик. Отправим, когда появится связь.';
export const FEEDBACK_GAVE_UP_MESSAGE = 'Не удалось отправить. Нажмите «Повторить».';
export const FEEDBACK_DRAFT_MESSAGE = 'Черновик с прошлого раза. Проверьте и отправьте.';

/** Only the text is worth refusing a draft for. */
const FeedbackDraftSchema = z.object({
  /** The same in every attempt, so that the server takes a repeat for what it is. */
  client_id: z.string().length(36).catch(''),
  text: z.string().regex(/\S/),
  image_uri: z.string().min(1).nullable().catch(null),
  can_reply: z.boolean().catch(true),
  /** Where the letter was begun. */
  screen: z.string().min(1).catch('menu'),
  /** The server pass sends it by itself. */
  queued: z.boolean().catch(false),
  /** Those of the pass since the user last sent it. */
  attempts: z.number().min(0).catch(0),
});

/** A letter to the maker that has not arrived yet. */
export type FeedbackDraft = z.infer<typeof FeedbackDraftSchema>;

export function getFeedbackDraft(db: Database): FeedbackDraft | null {
  return FeedbackDraftSchema.safeParse(getJsonSetting(db, SETTING)).data ?? null;
}

export function saveFeedbackDraft(db: Database, draft: FeedbackDraft, deps: ServiceDeps): void {
  setJsonSetting(db, SETTING, draft, deps);
}

export function clearFeedbackDraft(db: Database, deps: ServiceDeps): void {
  setSetting(db, SETTING, '', deps);
}

export function newFeedbackClientId(deps: ServiceDeps): string {
  return deps.newId();
}

export function draftMessage({queued, attempts}: FeedbackDraft): string {
  if (!queued) return FEEDBACK_DRAFT_MESSAGE;
  return attempts >= FEEDBACK_MAX_AUTO_RETRIES
    ? FEEDBACK_GAVE_UP_MESSAGE
    : FEEDBACK_OFFLINE_MESSAGE;
}
