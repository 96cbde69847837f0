import type {OutputDraftEntry} from '#/ledger/output/draft-pool';
import {draftWorksLine} from '#/ledger/output/draft-pool';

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
