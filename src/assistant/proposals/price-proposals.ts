/*
 * Turns a request to set or raise prices into a proposal with counted lines, and counts it again
 * from later prices. Both builders read the list, express the request as operations for each work
 * and meet in priceProposal, which drops repeats, sets unknown ids aside and computes the lines.
 * The operations travel in the proposal beside the lines, because recounted needs them to get new
 * figures.
 */
import {bulkRows} from '#/assistant/prices/bulk-prices';
import type {BulkLine, BulkRow, PriceOp} from '#/assistant/prices/price-ops';
import {bulkLines, MAX_BULK_PRICE} from '#/assistant/prices/price-ops';
import {namedObject} from '#/assistant/tools/figures';
import type {Database} from '#/db/database';
import {DomainError} from '#/db/domain-error';
import type {Money} from '#/domain';
import {groupBy, rublesToKopecks} from '#/domain';
import {assertNotBrigadePrice} from '#/ledger/crews/links';
import type {ToolArgs} from '#/server/formats/assistant';
import type {AskedChange, AssistantProposal} from './proposal';

type PriceProposal = AssistantProposal<'set_prices'>;
type PriceList = Pick<PriceProposal, 'objectId' | 'objectName'> & {rows: BulkRow[]};

export function proposeSetPrices(
  db: Database,
  {object_id, changes, reason}: ToolArgs<'propose_set_prices'>,
  id: string,
): PriceProposal {
  const list = priceList(db, object_id);
  const asked = changes.map(({work_id, price_rub}): AskedChange => {
    return {workId: work_id, ops: [{kind: 'set', price: checkedPrice(price_rub)}]};
  });
  return priceProposal(list, asked, reason, id);
}

export function proposeRaisePrices(
  db: Database,
  {object_id, percent, round_to, work_ids, reason}: ToolArgs<'propose_raise_prices'>,
  id: string,
): PriceProposal {
  const list = priceList(db, object_id);
  const ops = raiseOps(percent, round_to);
  // A missing list and an empty one both mean every work in the price list.
  const workIds = work_ids?.length ? work_ids : list.rows.map(row => row.workTypeId);
  if (workIds.length === 0) throw new DomainError('В прайсе нет работ');
  const asked = workIds.map(workId => ({workId, ops}));
  return priceProposal(list, asked, reason, id);
}

/** Always ends on whole rubles, or on the given step. */
export function raiseOps(percent: number, roundTo = 0): PriceOp[] {
  // The negated test refuses NaN too. A fall of 100 % is out because it would leave no price.
  if (!(percent > -100 && percent <= 500)) throw new DomainError('Процент вне диапазона');
  // A step below half a ruble rounds to 0 and counts as none given.
  const step = roundTo > 0 ? Math.round(roundTo) : 0;
  // With no step it rounds to one ruble: 43_700 kopecks plus 7.5 % is 46_978, which becomes
  // 47_000. Rounding has to follow the percent, or the result could end on kopecks.
  const round: PriceOp = {kind: 'round', step: step || 1};
  if (percent !== 0) return [{kind: percent > 0 ? 'up' : 'down', pct: Math.abs(percent)}, round];
  if (!step) throw new DomainError('Укажите процент или round_to — иначе менять нечего');
  return [round];
}

function priceList(db: Database, objectId: string | null): PriceList {
  const objectName = objectId === null ? null : namedObject(db, objectId).name;
  // applyBulk checks this again when it writes; here it stops the proposal from being made at all.
  assertNotBrigadePrice(db, objectId);
  return {objectId, objectName, rows: bulkRows(db, objectId)};
}

function checkedPrice(rubles: number): Money {
  const price = rublesToKopecks(rubles);
  if (price > MAX_BULK_PRICE) throw new DomainError('Цена слишком большая');
  if (price <= 0) throw new DomainError('Цена должна быть больше нуля');
  return price;
}

/** A work named twice counts with what was asked first. */
function priceProposal(
  {objectId, objectName, rows}: PriceList,
  changes: readonly AskedChange[],
  reason: string,
  id: string,
): PriceProposal {
  const known = new Set(rows.map(row => row.workTypeId));
  const asked = Array.from(groupBy(changes, change => change.workId).values(), ([first]) => first);
  const skipped = asked.map(change => change.workId).filter(workId => !known.has(workId));
  // Unknown ids are tolerated as long as one work is known. An empty request ends here as well,
  // since 0 equals 0.
  if (skipped.length === asked.length) {
    const where = objectId === null ? 'прайсе по умолчанию' : `прайсе объекта «${objectName}»`;
    throw new DomainError(`Таких работ нет в ${where} — возьмите id из get_price`);
  }
  const lines = countedLines(rows, asked);
  if (lines.length === 0) throw new DomainError('Цены уже такие — менять нечего');
  return {id, reason, kind: 'set_prices', objectId, objectName, asked, changes: lines, skipped};
}

function countedLines(rows: readonly BulkRow[], asked: readonly AskedChange[]): BulkLine[] {
  // Keyed by work type because requests name works, while lines are selected by the row's own key.
  const rowOf = new Map(rows.map(row => [row.workTypeId, row]));
  return asked.flatMap(({workId, ops}) => {
    const row = rowOf.get(workId);
    return row ? bulkLines([row], new Set([row.key]), ops) : [];
  });
}

/**
 * What the card says, from the prices as they are by now; what the user has unticked stays so. A price that
 * is what it said already was changed by another card or by hand: a second rise would come on top.
 */
export function recounted(db: Database, proposal: PriceProposal): PriceProposal {
  const rows = bulkRows(db, proposal.objectId);
  const priceOf = new Map(rows.map(({key, price}) => [key, price]));
  // Take a rise of 10 % shown as 50_000 to 55_000. If the price is 55_000 by now, the line is
  // dropped; if it is 52_000, it is counted again as 57_200. A work no longer in the list passes
  // here but gets no line from countedLines.
  const open = proposal.changes.filter(({key, to}) => priceOf.get(key) !== to);
  const works = new Set(open.map(line => line.workTypeId));
  const off = new Set(open.filter(({on}) => !on).map(({key}) => key));
  const asked = proposal.asked.filter(({workId}) => works.has(workId));
  // Counting ticks every line, so the user's unticked ones have to be put back by key.
  const changes = countedLines(rows, asked).map(line => ({...line, on: !off.has(line.key)}));
  if (changes.length === 0) {
    throw new DomainError('Менять нечего: цены уже такие, или этих работ больше нет в прайсе');
  }
  // The asked operations stay whole, so a later recount starts from the same request.
  return {...proposal, changes};
}
