import {formatRub, plural} from '#/domain';
import type {OutputDraftEntry} from '#/ledger/output/output-drafts';

export const DRAFT_KIND_LABEL: Record<OutputDraftEntry['kind'], string> = {
  manual: 'вручную',
  voice: 'голос',
};

export function draftTitle({objectName, kind, label}: OutputDraftEntry): string {
  return [objectName, DRAFT_KIND_LABEL[kind], label].join(' · ');
}

export function draftContent(draft: OutputDraftEntry): string {
  const {kind, works, total} = draft;
  if (works === 0) {
    return kind === 'voice' && !draft.started ? 'Голос разобран, ждёт проверки' : 'Не проведён';
  }
  const count = `${works} ${plural(works, 'работа', 'работы', 'работ')}`;
  return total === null ? count : `${count} · ${formatRub(total)}`;
}
