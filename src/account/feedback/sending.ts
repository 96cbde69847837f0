import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {messageOf} from '#/domain';
import type {KeloClient} from '#/server/client/kelo-client';
import {isOffline, KeloError} from '#/server/errors';
import {currentAccount} from '#/server/identity/account-store';
import {supportIdOf} from '#/server/identity/account-texts';
import type {FeedbackDraft} from './draft';
import {
  clearFeedbackDraft,
  draftMessage,
  FEEDBACK_MAX_AUTO_RETRIES,
  getFeedbackDraft,
  newFeedbackClientId,
  saveFeedbackDraft,
} from './draft';

export const FEEDBACK_MAX_TEXT = 4000;

export const FEEDBACK_IMAGE_FORMAT_MESSAGE =
  'Формат скриншота не подходит. Уберите скриншот и отправьте ещё раз.';

export type FeedbackClient = Pick<KeloClient, 'sendFeedback'>;
export type ImageExists = (uri: string) => boolean;

interface FeedbackSubmission {
  clientId: string;
  text: string;
  imageUri: string | null;
  canReply: boolean;
  screen: string;
}

type FeedbackResult =
  | {ok: true; id: number; imageDropped: boolean}
  | {ok: false; queued: boolean; message: string; imageDropped: boolean};

/** Shared by the screen and the server pass, or both could send the same letter. */
let underWay = false;

export function textAsSent(typed: string): string {
  return typed.trim().slice(0, FEEDBACK_MAX_TEXT);
}

/** Sends the letter; one that doesn't arrive stays as the draft. `auto` marks a try of the pass. */
export async function submitFeedback(
  db: Database,
  client: FeedbackClient,
  submission: FeedbackSubmission,
  deps: ServiceDeps,
  imageExists: ImageExists = () => true,
  {auto = false} = {},
): Promise<FeedbackResult> {
  const {clientId, canReply, screen} = submission;
  const text = textAsSent(submission.text);
  if (!text) return notBegun('Напишите, что случилось или чего не хватает.', false);
  if (underWay) return notBegun('Отзыв уже отправляется, подождите несколько секунд.', true);

  const imageDropped = !!submission.imageUri && !imageExists(submission.imageUri);
  const imageUri = imageDropped ? null : submission.imageUri;
  const letter = {client_id: clientId, text, image_uri: imageUri, can_reply: canReply, screen};
  underWay = true;
  try {
    // On a bad network the answer takes minutes, and the app may be closed before it comes.
    if (!auto && !holdsAnotherLetter(db, clientId)) {
      saveFeedbackDraft(db, {...letter, queued: true, attempts: 0}, deps);
    }
    const supportId = supportIdOf(currentAccount(db));
    const {id} = await client.sendFeedback({text, screen, canReply, imageUri, clientId, supportId});
    if (!holdsAnotherLetter(db, clientId)) clearFeedbackDraft(db, deps);
    return {ok: true, id, imageDropped};
  } catch (error) {
    const attempts = auto ? attemptsMade(db, clientId) + 1 : 0;
    const draft = {...letter, queued: willPass(error), attempts};
    if (!isTypedOver(db, clientId)) saveFeedbackDraft(db, draft, deps);
    return {ok: false, queued: draft.queued, message: failureMessage(error, draft), imageDropped};
  } finally {
    underWay = false;
  }
}

/** The step of the server pass; null when no draft is due. */
export async function flushFeedbackDraft(
  db: Database,
  client: FeedbackClient,
  deps: ServiceDeps,
  imageExists?: ImageExists,
): Promise<FeedbackResult | null> {
  const draft = getFeedbackDraft(db);
  if (!draft?.queued || draft.attempts >= FEEDBACK_MAX_AUTO_RETRIES || underWay) return null;
  const submission = {
    clientId: draft.client_id || newFeedbackClientId(deps),
    text: draft.text,
    imageUri: draft.image_uri,
    canReply: draft.can_reply,
    screen: draft.screen,
  };
  return submitFeedback(db, client, submission, deps, imageExists, {auto: true});
}

function notBegun(message: string, queued: boolean): FeedbackResult {
  return {ok: false, queued, message, imageDropped: false};
}

/** A draft that has lost its id is the one being sent under a new one: kept, it would go again and again. */
function holdsAnotherLetter(db: Database, clientId: string): boolean {
  const storedId = getFeedbackDraft(db)?.client_id;
  return !!storedId && storedId !== clientId;
}

/** The user has gone on writing while the letter was on its way: his draft holds its text, and more. */
function isTypedOver(db: Database, clientId: string): boolean {
  return holdsAnotherLetter(db, clientId) && !getFeedbackDraft(db)?.queued;
}

function attemptsMade(db: Database, clientId: string): number {
  const stored = getFeedbackDraft(db);
  return stored?.client_id === clientId ? stored.attempts : 0;
}

/** Not a 429: a server that asks for fewer letters gets none by itself. */
function willPass(error: unknown): boolean {
  return isOffline(error) || (error instanceof KeloError && (error.status ?? 0) >= 500);
}

function failureMessage(error: unknown, draft: FeedbackDraft): string {
  if (!(error instanceof KeloError)) return 'Не удалось отправить, черновик сохранили.';
  if (error.status === 415) return FEEDBACK_IMAGE_FORMAT_MESSAGE;
  return draft.queued ? draftMessage(draft) : messageOf(error);
}
