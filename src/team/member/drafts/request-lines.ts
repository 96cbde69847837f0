import type {Quantity} from '#/domain';
import {roundQty} from '#/domain';
import {TEXT_MAX} from '#/server/formats/team/requests';
import type {DraftBody, DraftMaterial, DraftProposal} from './draft-format';

function named(name: string, unit: string, nameless: string) {
  return {
    name: name.trim().slice(0, TEXT_MAX.name) || nameless,
    unit: unit.trim().slice(0, TEXT_MAX.unit) || 'шт',
  };
}

export function namedMaterial({name, unit}: {name: string; unit: string}) {
  return named(name, unit, 'Материал');
}

export function proposalLine(
  objectWorkId: string,
  name: string,
  unit: string,
  qty: Quantity,
  price: number,
): DraftProposal {
  return {id: objectWorkId, ...named(name, unit, 'Работа'), qty, ...(price > 0 && {price})};
}

interface WrittenOff {
  name: string;
  unit: string;
  qty: Quantity;
  customer_qty: Quantity;
  /** The owner's id of the material, where he has handed it over. */
  ref: string | null;
}

/** The part that the owner handed over, then the member's own. */
export function splitGiven({name, unit, qty, customer_qty, ref}: WrittenOff): DraftMaterial[] {
  const given = ref ? roundQty(Math.max(0, Math.min(qty, customer_qty))) : 0;
  const own = roundQty(qty - given);
  return [
    ...(ref && given > 0 ? [{name, unit, qty: given, ref}] : []),
    ...(own > 0 ? [{name, unit, qty: own}] : []),
  ];
}

export function materialLines(lines: readonly DraftMaterial[]): DraftMaterial[] {
  return summed(
    lines.map(line => ({...line, ...namedMaterial(line)})),
    ({ref, name, unit}) => (ref ? `ref:${ref}` : `${name}|${unit}`),
  );
}

type Used = Pick<DraftMaterial, 'name' | 'unit' | 'qty'>;

/** Whether two lists name the same material, however much of it is the owner's. */
export function usesTheSame(a: readonly Used[], b: readonly Used[]): boolean {
  const text = (lines: readonly Used[]) =>
    summed(
      lines.map(({name, unit, qty}) => ({...namedMaterial({name, unit}), qty: roundQty(qty)})),
      ({name, unit}) => `${name}|${unit}`,
    )
      .map(({name, unit, qty}) => JSON.stringify([name, unit, qty]))
      .sort()
      .join();
  return text(a) === text(b);
}

/** One line for each key, where it first appeared. */
export function summed<Line extends {qty: Quantity}>(
  lines: readonly Line[],
  keyOf: (line: Line) => string,
): Line[] {
  const merged = new Map<string, Line>();
  for (const line of lines) {
    const first = merged.get(keyOf(line));
    merged.set(keyOf(line), first ? {...first, qty: roundQty(first.qty + line.qty)} : line);
  }
  return [...merged.values()];
}

type Text = string | null;

interface Said {
  date: Text;
  note?: Text;
  items: readonly {ref?: Text; name?: Text; qty: Quantity; price?: number | null}[];
  proposals?: readonly {id: string; qty: Quantity}[];
}

/** Whether two versions of a request have the same day, note and lines. */
export function saysTheSame(a: Said, b: Said): boolean {
  const text = ({date, note, items, proposals = []}: Said) =>
    JSON.stringify([
      date,
      note ?? '',
      items.map(({ref, name, qty, price}) => [ref ?? name, roundQty(qty), price ?? 0]),
      proposals.map(({id, qty}) => [id, roundQty(qty)]),
    ]);
  return text(a) === text(b);
}

type Sent = Pick<
  DraftBody,
  'date' | 'note' | 'items' | 'proposals' | 'materials' | 'customer' | 'files'
>;

/** Whether the owner would learn nothing new, as of a record that went to the trash and came back. */
export function isRepeated(body: Sent, sent: Sent): boolean {
  const units = ({items}: Sent) => items.map(({unit}) => unit).join();
  const photos = ({files}: Sent) => files.map(({uri}) => uri).join();
  return (
    saysTheSame(body, sent) &&
    units(body) === units(sent) &&
    usesTheSame(body.materials ?? [], sent.materials ?? []) &&
    body.customer === sent.customer &&
    photos(body) === photos(sent)
  );
}
