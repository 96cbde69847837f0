import type {OutputDraftEntry} from '#/ledger/output/output-drafts';
import {draftWorksLine} from '#/ledger/output/output-drafts';

export const DRAFT_KIND_LABEL: Record<OutputDraftEntry['kind'], string> = {
  manual: 'вручную',
  voice: 'голос',
};

export function draftTitle({objectName, kind, label}: OutputDraftEntry): string {
  return [objectName, DRAFT_KIND_LABEL[kind], label].join(' · ');
}

export function draftContent(draft: OutputDraftEntry): string {
  const isHeard = draft.kind === 'voice' && !draft.started;
  return draftWorksLine(draft) || (isHeard ? 'Голос разобран, ждёт проверки' : 'Не проведён');
}
