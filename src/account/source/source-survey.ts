import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {getSetting, setSetting} from '#/db/settings';
import type {KeloClient} from '#/server/client/kelo-client';
import {currentAccount} from '#/server/identity/account-store';

export const NOTE_MAX = 100;

/** In the order shown; the server gets the key. */
export const SOURCE_OPTIONS = [
  {key: 'telegram', title: 'Telegram'},
  {key: 'max', title: 'MAX'},
  {key: 'instagram', title: 'Instagram'},
  {key: 'tiktok', title: 'TikTok'},
  {key: 'vk', title: 'VK'},
  {key: 'youtube', title: 'YouTube'},
  {key: 'search', title: 'Яндекс / поиск'},
  {key: 'friend', title: 'Знакомый посоветовал'},
  {key: 'blogger', title: 'Реклама у блогера'},
  {key: 'other', title: 'Другое'},
] as const;

export type SourceAnswer = (typeof SOURCE_OPTIONS)[number]['key'] | 'skip';

function surveyIdentity(db: Database): string | null {
  const account = currentAccount(db);
  return account?.support_id || account?.phone || account?.email || null;
}

/** The question is still open for the signed-in account. */
export function needsSourceCheck(db: Database): boolean {
  const identity = surveyIdentity(db);
  return identity !== null && identity !== getSetting(db, 'source_asked');
}

export function markSourceAsked(db: Database, deps: ServiceDeps): void {
  const identity = surveyIdentity(db);
  if (identity !== null) setSetting(db, 'source_asked', identity, deps);
}

/** Never fails: without an answer of the server nobody is asked. */
export async function shouldAskSource(
  db: Database,
  client: Pick<KeloClient, 'sourceStatus'>,
  deps: ServiceDeps,
): Promise<boolean> {
  try {
    if (!needsSourceCheck(db)) return false;
    const identity = surveyIdentity(db);
    const {ask} = await client.sourceStatus();
    // What the server said of one account says nothing of the next.
    if (surveyIdentity(db) !== identity) return false;
    if (!ask) markSourceAsked(db, deps);
    return ask;
  } catch {
    return false;
  }
}

export function cleanNote(typed?: string | null): string | null {
  const oneLine = (typed ?? '').replace(/[\s\u0000-\u001f\u007f]+/g, ' ');
  return oneLine.trim().slice(0, NOTE_MAX) || null;
}

export async function answerSource(
  db: Database,
  client: Pick<KeloClient, 'sourceAnswer'>,
  deps: ServiceDeps,
  answer: SourceAnswer,
  typedNote?: string | null,
): Promise<void> {
  const note = answer === 'other' ? cleanNote(typedNote) : null;
  await client.sourceAnswer(answer, note ?? undefined);
  markSourceAsked(db, deps);
}

interface SourceQuestion {
  /** Elsewhere the user is in the middle of something. */
  onTabRoot: () => boolean;
  shouldAsk: () => Promise<boolean>;
  open: () => void;
}

/** Gives the step that opens the question if it is wanted: one check at a time, and once at most. */
export function askingOnce({onTabRoot, shouldAsk, open}: SourceQuestion): () => Promise<void> {
  let shown = false;
  let pending = false;
  return async () => {
    if (shown || pending || !onTabRoot()) return;
    pending = true;
    const wanted = await shouldAsk();
    pending = false;
    if (!wanted || !onTabRoot()) return;
    shown = true;
    open();
  };
}
