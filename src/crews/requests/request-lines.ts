/*
 * Builds the Russian texts for a request and its lines: a title from kind and date, and for a line
 * its quantity with the money that applies. Work lines carry two amounts, one for the owner and
 * one for the crew, while other lines carry a price and a sum, so the line functions branch on
 * that first.
 */
import {formatDate, formatRub, inLine, qtyWithUnit, timesPrice} from '#/domain';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {isUnsupportedRequest} from '#/server/formats/team/requests';
import type {RequestLine} from '#/team/owner/apply/request-terms';
import {isWorkLine, lineName} from '#/team/owner/apply/request-terms';

export const lineQty = ({qty, unit}: RequestLine) => qtyWithUnit(qty, unit);

export const requestDate = ({date}: OwnerRequest) => (date ? formatDate(date) : '');

function kindTitle(req: OwnerRequest): string {
  // Comes before the kinds, since whatever matches none of them ends up titled as material below.
  if (isUnsupportedRequest(req)) return 'Запись нового вида';
  if (req.kind === 'work') return 'Работы';
  if (req.kind === 'writeoff') return 'Списание';
  return req.customer ? 'Материал заказчика' : 'Закупка';
}

export function requestTitle(req: OwnerRequest): string {
  return inLine(kindTitle(req), requestDate(req));
}

/** A line with its money, for the list of an object's requests. */
export function lineText({kind}: OwnerRequest, line: RequestLine): string {
  const text = `${lineName(line)}: ${lineQty(line)}`;
  if (isWorkLine(line)) {
    const {owner_amount: owner, brigade_amount: crew} = line;
    // The owner's price may be missing, and then its part is left out rather than shown as zero.
    const forOwner = typeof owner === 'number' ? ` · по вашей цене ${formatRub(owner)}` : '';
    return text + forOwner + (crew === null ? '' : ` · бригаде ${formatRub(crew)}`);
  }
  if (kind === 'writeoff') return text;
  // The no-break space keeps the equals sign and the sum on one line.
  return `${text}${timesPrice(line.price)} =\u00a0${formatRub(line.amount)}`;
}

/** What a work brings the owner and the crew, where the server names the owner's price. */
export function workAmounts(line: RequestLine): string | null {
  if (!isWorkLine(line) || typeof line.owner_amount !== 'number') return null;
  const crew = formatRub(line.brigade_amount ?? 0);
  return `по вашей цене ${formatRub(line.owner_amount)} · бригаде ${crew}`;
}
