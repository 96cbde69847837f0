/*
 * Builds the proposals for pulling works into an object's price list, for receipts, write-offs and
 * additions to buy. Each one resolves the object through draftObject, gets its lines from the
 * prefill helpers and returns plain data with an empty reason. applyProposal throws for these four
 * kinds instead of writing them.
 */
import {buyPrefill, draftObject, matchLines, pullWorks} from '#/assistant/handoffs/prefill';
import type {Database} from '#/db/database';
import {DomainError} from '#/db/domain-error';
import type {ToolArgs} from '#/server/formats/assistant';
import type {AssistantProposal} from './proposal';

/**
 * Without an object both fields are null, and the proposal belongs to no object.
 */
function placeOf(db: Database, objectId: string | null | undefined) {
  const object = draftObject(db, objectId);
  return {objectId: object?.id ?? null, objectName: object?.name ?? null};
}

export function proposePricePull(
  db: Database,
  {object_id}: ToolArgs<'propose_price_pull'>,
  id: string,
): AssistantProposal<'price_pull'> {
  const {id: objectId, name: objectName} = draftObject(db, object_id);
  const works = pullWorks(db, objectId);
  if (works.length === 0) {
    throw new DomainError(
      `В «${objectName}» уже есть все работы прайса по умолчанию - подтягивать нечего`,
    );
  }
  return {id, reason: '', kind: 'price_pull', objectId, objectName, works};
}

export function proposeReceipt(
  db: Database,
  {object_id, lines: said, ...bought}: ToolArgs<'propose_receipt'>,
  id: string,
): AssistantProposal<'receipt'> {
  const lines = matchLines(db, said, 'receipt');
  // The remaining arguments are spread in last, unchanged.
  return {id, reason: '', kind: 'receipt', ...placeOf(db, object_id), lines, ...bought};
}

export function proposeWriteoff(
  db: Database,
  {object_id, lines}: ToolArgs<'propose_writeoff'>,
  id: string,
): AssistantProposal<'writeoff'> {
  const place = placeOf(db, object_id);
  // Matching a write-off depends on the object, so the place has to be resolved first.
  const matched = matchLines(db, lines, 'writeoff', place.objectId);
  return {id, reason: '', kind: 'writeoff', ...place, lines: matched};
}

export function proposeBuyAdd(
  db: Database,
  {object_id, lines, due_date}: ToolArgs<'propose_buy_add'>,
  id: string,
  today: string,
): AssistantProposal<'buy_add'> {
  const place = placeOf(db, object_id);
  // A line that the customer brings needs an object, so it is refused before any drafts are made.
  if (place.objectId === null && lines.some(line => line.who === 'customer')) {
    throw new DomainError('«Привезёт заказчик» - нужен объект: возьмите id из list_objects');
  }
  const drafts = buyPrefill(db, lines, due_date ?? null, today);
  return {id, reason: '', kind: 'buy_add', ...place, drafts};
}
