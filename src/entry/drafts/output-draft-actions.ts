/*
 * Supplies the two things that can be done with an output draft: going on with it and discarding
 * it. Opening only pushes the route chosen for the draft. Discarding goes through a question
 * first, and the deletion runs from the callback handed to that dialog.
 */
import {router} from 'expo-router';
import {seedDeps} from '#/db/app-db';
import type {OutputDraftEntry} from '#/ledger/output/draft-pool';
import {discardOutputDraft} from '#/ledger/output/draft-pool';
import {useWorkspaceQueue} from '#/server/queue/workspace-queue';
import {askBeforeLoss} from '#/ui/dialogs/ask-before-loss';
import {attempt} from '#/ui/errors/show-error';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {draftRoute} from './draft-route';
import {draftTitle} from './draft-texts';

/**
 * Returns a module-level function, so callers get the same reference on each render.
 */
export function useOpenOutputDraft(): (draft: OutputDraftEntry) => void {
  return openOutputDraft;
}

function openOutputDraft(draft: OutputDraftEntry): void {
  router.push(draftRoute(draft));
}

/**
 * Keyed by draft kind, as the two kinds lose different things and only the voice text promises a
 * way back.
 */
const QUESTIONS = {
  manual: {
    title: 'Удалить черновик?',
    loss: 'Объёмы, списание, примечание и фото черновика удалятся.',
    answer: 'Удалить',
  },
  voice: {
    title: 'Отбросить запись?',
    loss: 'Выработка не будет проведена. Вернуть запись можно из корзины.',
    answer: 'Отбросить',
  },
};

/** Asks first. */
export function useDiscardOutputDraft(): (draft: OutputDraftEntry) => void {
  const db = useWorkspaceDb();
  const {refreshQueueCounts} = useWorkspaceQueue();
  return draft => {
    // Queue counts are read again only after `attempt` reports success; a failed discard leaves
    // them as they were.
    const discard = () => {
      if (attempt(() => discardOutputDraft(db, draft, seedDeps))) refreshQueueCounts();
    };
    const {title, loss, answer} = QUESTIONS[draft.kind];
    // A draft with `left` shows that text in place of the usual loss, followed by the note on the
    // bin.
    const text = draft.left ? `${draft.left}. Вернуть запись можно из корзины.` : loss;
    askBeforeLoss(title, `${draftTitle(draft)}\n\n${text}`, answer, discard);
  };
}
