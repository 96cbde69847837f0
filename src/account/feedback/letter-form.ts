import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import type {FeedbackDraft} from './draft';
import {
  clearFeedbackDraft,
  draftMessage,
  getFeedbackDraft,
  newFeedbackClientId,
  saveFeedbackDraft,
} from './draft';
import type {FeedbackClient, ImageExists} from './sending';
import {FEEDBACK_MAX_TEXT, submitFeedback, textAsSent} from './sending';

export const FEEDBACK_IMAGE_MISSING = 'Скриншот не найден, отправили без него.';

interface SeenDraft {
  clientId: string;
  text: string;
  imageUri: string | null;
}

export interface LetterForm {
  text: string;
  imageUri: string | null;
  canReply: boolean;
  screen: string;
  /** The letter as this form last saw it stored: the server pass may send that at any time. */
  stored: SeenDraft | null;
  failure: string | null;
  /** As it stands, the letter has been sent, and did not arrive. */
  isTried: boolean;
  /** The number is unknown for a letter that the pass has sent. */
  sent: {id?: number; note?: string} | null;
}

export interface LetterOpening {
  screen?: string;
  /** What the letter is to begin with, as a complaint. */
  text?: string;
}

export function openLetter(
  db: Database,
  opening: LetterOpening,
  imageExists: ImageExists,
): LetterForm {
  const draft = getFeedbackDraft(db);
  const text = continued(draft?.text, opening.text).slice(0, FEEDBACK_MAX_TEXT);
  if (!draft) return {...emptied({canReply: true, screen: opening.screen || 'menu'}), text};

  const stored = asSeen(draft, imageExists);
  const missing = stored.imageUri !== draft.image_uri;
  return {
    text,
    imageUri: stored.imageUri,
    canReply: draft.can_reply,
    screen: draft.screen,
    stored: draft.client_id ? stored : null,
    failure:
      draftMessage(draft) + (missing ? ' Скриншот из черновика не найден, отправим без него.' : ''),
    isTried: draft.queued,
    sent: null,
  };
}

/** The draft may hold the given text already: a reloaded page is opened with it again. */
function continued(draft = '', given = ''): string {
  if (!draft) return given;
  return draft.includes(given.trim()) ? draft : `${draft}\n\n${given}`;
}

/** The form after a change by the user, which is stored as a draft: the letter outlives its screen. */
export function keepLetter(db: Database, form: LetterForm, deps: ServiceDeps): LetterForm {
  const {text, imageUri, canReply, screen, stored} = form;
  if (!text.trim()) {
    if (stored) clearFeedbackDraft(db, deps);
    return {...form, stored: null, failure: null, isTried: false};
  }
  // Another letter than any that was tried: what is still on its way must not take it along.
  const clientId = newFeedbackClientId(deps);
  const letter = {client_id: clientId, text, image_uri: imageUri, can_reply: canReply, screen};
  saveFeedbackDraft(db, {...letter, queued: false, attempts: 0}, deps);
  return {...form, stored: {clientId, text, imageUri}, failure: null, isTried: false};
}

/** The form as it stands after a press on its button. */
export async function sendLetter(
  db: Database,
  client: FeedbackClient,
  form: LetterForm,
  deps: ServiceDeps,
  imageExists: ImageExists,
): Promise<LetterForm> {
  const {text, imageUri, canReply, screen, stored} = form;
  const waits = stored !== null && getFeedbackDraft(db)?.client_id === stored.clientId;
  if (
    stored &&
    !waits &&
    textAsSent(stored.text) === textAsSent(text) &&
    stored.imageUri === imageUri
  ) {
    return {...emptied(form), sent: {}};
  }

  const clientId = waits ? stored.clientId : newFeedbackClientId(deps);
  const submission = {clientId, text, imageUri, canReply, screen};
  const result = await submitFeedback(db, client, submission, deps, imageExists);
  if (result.ok) {
    const note = result.imageDropped ? FEEDBACK_IMAGE_MISSING : undefined;
    return {...emptied(form), sent: {id: result.id, note}};
  }

  const draft = getFeedbackDraft(db);
  return {
    ...form,
    imageUri: result.imageDropped ? null : imageUri,
    stored: draft?.client_id === clientId ? asSeen(draft, imageExists) : null,
    failure:
      result.message + (result.imageDropped ? ' Скриншот не найден, уберём его из отзыва.' : ''),
    isTried: true,
  };
}

function emptied({canReply, screen}: Pick<LetterForm, 'canReply' | 'screen'>): LetterForm {
  return {
    text: '',
    imageUri: null,
    canReply,
    screen,
    stored: null,
    failure: null,
    isTried: false,
    sent: null,
  };
}

/** A screenshot whose file is gone counts as none. */
function asSeen({client_id, text, image_uri}: FeedbackDraft, imageExists: ImageExists): SeenDraft {
  return {
    clientId: client_id,
    text,
    imageUri: image_uri && imageExists(image_uri) ? image_uri : null,
  };
}
