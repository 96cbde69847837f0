/*
 * Turns a draft into the two texts that lists and dialogs show: a title and a line on its content.
 */
import {dayInWords, localDay} from '#/domain';
import type {OutputDraftEntry} from '#/ledger/output/draft-pool';
import {draftWorksLine} from '#/ledger/output/draft-pool';

export const DRAFT_KIND_LABEL: Record<OutputDraftEntry['kind'], string> = {
  manual: 'вручную',
  voice: 'голос',
};

export function draftTitle({objectName, kind, label}: OutputDraftEntry): string {
  return [objectName, DRAFT_KIND_LABEL[kind], label].join(' · ');
}

/**
 * A set `left` wins over everything else. Otherwise the works line is used, and an empty one gives
 * way to a status text.
 */
export function draftContent(draft: OutputDraftEntry): string {
  if (draft.left) return draft.left;
  const isHeard = draft.kind === 'voice' && !draft.started;
  // Of a telling of several days only that tells one from another.
  const isEarlier = draft.kind === 'voice' && draft.day && draft.day !== localDay(draft.at);
  // A voice draft for 2026-03-09 noted on 10 March gives "9 марта: 1 работа".
  const day = isEarlier ? `${dayInWords(draft.day!)}: ` : '';
  return (
    day + (draftWorksLine(draft) || (isHeard ? 'Голос разобран, ждёт проверки' : 'Не проведён'))
  );
}
