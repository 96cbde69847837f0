/*
 * Words for both sides of the chat: titles and decisions for the model, error bubbles for the
 * user. decisionText builds on proposalTitle, and userMessage puts the collected decisions before
 * the next question. chatErrorText stands apart and turns a failed request into one sentence.
 */
import type {AssistantProposal} from '#/assistant/proposals/proposal';
import {messageOf} from '#/domain';
import {KeloError} from '#/server/errors';

/**
 * Together they keep a message within 3900 characters.
 */
const MOST_DECISION_CHARS = 1000;
const MOST_QUESTION_CHARS = 2900;

/** How a proposal is named to the model. */
export function proposalTitle(proposal: AssistantProposal): string {
  switch (proposal.kind) {
    case 'merge_materials':
    case 'merge_works':
      return `объединить «${proposal.drop.name}» в «${proposal.keep.name}»`;
    // The number in brackets counts all changes, including unticked ones, so it can exceed the
    // rows on the card.
    case 'set_prices':
      return `цены ${onObject(proposal, 'по умолчанию')} (${proposal.changes.length})`;
    case 'audit_fix':
      return proposal.title;
    case 'price_pull':
      return `подтянуть работы в «${proposal.objectName}» (${proposal.works.length})`;
    case 'receipt':
      return `приход ${onObject(proposal, 'на склад')} (${proposal.lines.length})`;
    case 'writeoff':
      return `списание ${onObject(proposal, '- корректировка склада')} (${proposal.lines.length})`;
    case 'buy_add':
      return `в «Купить» (${proposal.drafts.length})`;
  }
}

export function onObject({objectName}: {objectName: string | null}, without: string): string {
  return objectName === null ? without : `на «${objectName}»`;
}

/**
 * An empty note adds nothing, not even the brackets.
 */
export function decisionText(proposal: AssistantProposal, outcome: string, note = ''): string {
  return `${proposalTitle(proposal)} - ${outcome}${note && ` (${note})`}`;
}

/** Each part is cut on its own, so that no list of decisions can push the question out. */
export function userMessage(decisions: readonly string[], question: string): string {
  // The cut may fall anywhere in the prefix, even before its closing bracket; the question still
  // follows in full up to its own limit.
  const prefix = decisions.length > 0 ? `[Решения по предложениям: ${decisions.join('; ')}]\n` : '';
  return prefix.slice(0, MOST_DECISION_CHARS) + question.slice(0, MOST_QUESTION_CHARS);
}

/** Why a question got no answer. */
export function chatErrorText(error: unknown): string {
  // The order matters: quota and network are told by kind before the status is looked at, and
  // whatever is left falls to the general sentence.
  if (!(error instanceof KeloError)) return 'Что-то пошло не так. Попробуйте ещё раз.';
  if (error.kind === 'quota') return messageOf(error);
  if (error.kind === 'network') {
    return 'Нет связи с сервером. Ассистенту нужен интернет - данные при этом остаются на телефоне.';
  }
  if (error.status === 409) return 'Разговор прервался - отправьте вопрос ещё раз.';
  return `Ассистент не ответил: ${messageOf(error)}`;
}
