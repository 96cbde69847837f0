/*
 * Turns proposed works into the text that people read, and finds the price line a proposal may
 * already match. Names are tidied here before they are stored or compared, so that spacing makes
 * no second work.
 */
import type {Database} from '#/db/database';
import {DomainError} from '#/db/domain-error';
import {formatRub, kopecks, lineAmount, matchWork, qtyWithUnit, roundQty} from '#/domain';
import type {RefusedWork} from '#/ledger/crews/record-status';
import {listObjectPrice} from '#/ledger/prices/object-price-list';
import type {OwnerRequest, ProposalLine} from '#/server/formats/team/requests';

export const PROPOSED_MARK = 'предложено';

/**
 * A request that carries no proposals counts as having none open.
 */
export function openProposals({proposals = []}: Pick<OwnerRequest, 'proposals'>): ProposalLine[] {
  return proposals.filter(({status}) => status === 'open');
}

export function proposalText({
  name,
  unit,
  qty,
  price,
}: Pick<ProposalLine, 'name' | 'unit' | 'qty' | 'price'>): string {
  // Tests the type and not the truth of the value, as a price of 0 is still a price.
  const wish =
    typeof price === 'number'
      ? `цена бригады ${formatRub(kopecks(price))} (${PROPOSED_MARK})`
      : 'цену бригада не указала';
  return `«${name}» ${unit}, ${String(roundQty(qty)).replace('.', ',')} - ${wish}`;
}

export function refusalText({name, unit, qty, price, reason}: RefusedWork): string {
  const worth = price === null ? '' : ` на ${formatRub(lineAmount(qty, kopecks(price)))}`;
  return `«${name}» не добавлена: ${qtyWithUnit(qty, unit)}${worth}${reason ? `. Причина: ${reason}` : ''}`;
}

export function proposedName(typed: string): string {
  // Inner runs of spaces shrink to one: " Люстра   большая" becomes "Люстра большая".
  const name = typed.trim().replace(/\s+/g, ' ');
  if (!name) throw new DomainError('Впишите название работы');
  return name;
}

/** The id of a match is that of its price line. */
export function matchOnObject(
  db: Database,
  objectId: string,
  {name, unit}: {name: string; unit: string},
) {
  // `id` comes after the spread, so it wins over any `id` of the line.
  const lines = listObjectPrice(db, objectId).map(line => ({...line, id: line.object_work_id}));
  return matchWork({name, unit}, lines);
}
