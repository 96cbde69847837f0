import type {Money} from '#/domain';
import {roundQty} from '#/domain';
import type {OwnerEdit} from '#/server/client/team/request-calls';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {FormError} from '#/ui/errors/form-error';
import {qtyToInput, readAmount, readQty} from '#/ui/numbers/typed-numbers';
import type {RequestLine} from './request-lines';
import {isWorkLine} from './request-lines';

export interface LineTexts {
  qty: string;
  price: string;
}

/** The owner's correction of a request, as typed. */
export interface EditForm {
  date: string | null;
  note: string;
  lines: readonly LineTexts[];
}

export const hasPrices = ({kind, customer}: OwnerRequest) => kind === 'purchase' && !customer;

/** A price or a rate; a negative one is none. */
export function readPrice(text: string): Money | null {
  const {value} = readAmount(text);
  return value !== null && value >= 0 ? value : null;
}

export function startTexts({lines}: OwnerRequest): LineTexts[] {
  return lines.map(line => ({
    qty: qtyToInput(roundQty(line.qty)),
    price: isWorkLine(line) ? '' : String(line.price / 100),
  }));
}

export function isChanged(req: OwnerRequest, {date, note, lines}: EditForm): boolean {
  const differs = (start: LineTexts, index: number) =>
    lines[index]?.qty !== start.qty || (hasPrices(req) && lines[index].price !== start.price);
  return date !== req.date || note !== (req.note ?? '') || startTexts(req).some(differs);
}

export function editBody(req: OwnerRequest, {date, note, lines}: EditForm): OwnerEdit {
  if (date === null) throw new FormError('Укажите дату');
  return {
    owner_rev: req.owner_rev ?? 0,
    date,
    note: note.trim(),
    items: req.lines.map((line, index) => editedItem(req, line, lines[index]!)),
    materials: (req.materials ?? []).map(({ref, ...material}) =>
      ref ? {...material, ref} : material,
    ),
  };
}

function editedItem(req: OwnerRequest, line: RequestLine, texts: LineTexts) {
  const name = line.name || 'позиция';
  const qty = roundQty(readQty(texts.qty).value ?? 0);
  if (qty <= 0) throw new FormError(`Укажите количество: ${name}`);
  const item = {...subjectOf(line), qty};
  if (!hasPrices(req)) return item;
  const price = readPrice(texts.price);
  if (price === null) throw new FormError(`Укажите цену: ${name}`);
  return {...item, price};
}

function subjectOf(line: RequestLine) {
  const {ref, name, unit} = line;
  if (ref === null) return {name: name || 'Материал', unit: unit || 'шт'};
  return !isWorkLine(line) && line.given ? {ref, given: true as const} : {ref};
}
