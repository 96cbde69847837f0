/*
 * Turns a proposal into the short account that the model gets in place of the proposal itself. A
 * note says who will carry it out, and `details` adds counts and doubtful points by kind. Optional
 * fields appear only when there is something to tell.
 */
import {isHandoff} from '#/assistant/handoffs/handoffs';
import type {AssistantProposal} from '#/assistant/proposals/proposal';

const USER_APPLIES =
  'Предложение показано человеку, применит он сам кнопкой. Не пиши, что изменения уже внесены.';
const USER_SAVES =
  'Человек откроет форму кнопкой «Проверить», поправит и сохранит сам. Не пиши, что уже записано.';

/** What the model learns of a proposal. */
export function proposalSummary(proposal: AssistantProposal): object {
  return {
    proposal_id: proposal.id,
    shown_to_user: true,
    note: isHandoff(proposal) ? USER_SAVES : USER_APPLIES,
    ...details(proposal),
  };
}

function details(proposal: AssistantProposal): object {
  // There is no default case, so under strict null checks a new kind without an answer fails to
  // compile.
  switch (proposal.kind) {
    case 'set_prices':
      return {
        lines: proposal.changes.length,
        ...(proposal.skipped.length > 0 && {
          skipped_unknown_ids: proposal.skipped,
          skipped_note: 'Этих id нет в прайсе — в предложение не вошли',
        }),
      };
    case 'price_pull':
      return {works_to_add: proposal.works.length};
    case 'receipt':
    case 'writeoff':
      return materialDetails(proposal);
    case 'buy_add':
      return {lines: proposal.drafts.length};
    case 'merge_materials':
    case 'merge_works':
    case 'audit_fix':
      // The model named both records or the finding itself, so there is nothing to add.
      return {};
  }
}

function materialDetails({kind, lines}: AssistantProposal<'receipt' | 'writeoff'>): object {
  const unknown = lines.filter(line => !line.materialId);
  // Matched, but not for certain: at a confidence of 0.8 the line is shown as said, with the
  // material it was taken for.
  const doubtful = lines.filter(line => line.materialId && line.confidence < 1);
  return {
    lines: lines.length,
    ...(unknown.length > 0 && {
      not_in_stock: unknown.map(line => line.name),
      not_in_stock_note:
        kind === 'receipt' ? 'станут новыми материалами' : 'человек выберет материал сам',
    }),
    ...(doubtful.length > 0 && {
      to_check: doubtful.map(line => `${line.name} → ${line.materialName}`),
    }),
  };
}
