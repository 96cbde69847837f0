import type {MatchedLine} from '#/assistant/proposals/proposal';
import type {Quantity} from '#/domain';
import {
  countsAs,
  formatRub,
  LOW_CONFIDENCE,
  qtyWithUnit,
  roundQty,
  similarInAnySize,
} from '#/domain';
import type {NormMaterials} from '#/ledger/output/norm-material';
import type {Material} from '#/ledger/stock/materials';
import type {ReusableState, UseInput, UseResult} from '#/ledger/stock/reusable';
import type {StockLine} from '#/ledger/stock/warehouse';
import type {ManualWriteoffInput} from '#/ledger/stock/writeoff-booking';
import {countDoubt} from '#/recognition/jobs/typed-lines';
import {newLineKey} from '#/ui/kit/line-key';
import {qtyToInput, typedQty} from '#/ui/numbers/typed-numbers';
import type {ChosenPlace} from '#/widgets/places/place-options';

/** A tool serves many objects before it is worn out. */
export type ReusableMode = 'use' | 'wear';

export interface WriteoffEntry {
  material_id: string | null;
  /** The object, null to correct the warehouse. */
  place: ChosenPlace;
  /** As typed. */
  qty: string;
  reusableMode: ReusableMode;
}

/** Null while something is missing. */
export function readWriteoff(
  {material_id, place, qty: typed}: Omit<WriteoffEntry, 'reusableMode'>,
  for_date: string | null,
): ManualWriteoffInput | null {
  const qty = typedQty(typed);
  if (!material_id || place === undefined || qty <= 0 || !for_date) return null;
  return {material_id, qty, object_id: place, for_date};
}

/** Null while something is missing. */
export function readUse(
  {material_id, place}: Pick<WriteoffEntry, 'material_id' | 'place'>,
  use_date: string | null,
): UseInput | null {
  return material_id && place && use_date ? {material_id, object_id: place, use_date} : null;
}

export function reusableText({used, capacity, worn}: ReusableState): string {
  const state = worn ? ' - ресурс выбран' : '';
  return `Многоразовое: использовано на ${used} из ${capacity} объектов${state}.`;
}

/** `found` tells where else a tool without a price may have been bought. */
export function markedText(
  {created, cost}: UseResult,
  {worn}: Pick<ReusableState, 'worn'>,
  found: string | null,
): string {
  if (!created) {
    return 'На этом объекте уже отмечено - ресурс считается по объектам, второй раз не списывается.';
  }
  if (cost > 0) return `В себестоимость объекта - ${formatRub(cost)}.`;
  if (worn) return 'Ресурс выбран - себестоимость 0. Пора списать по износу или купить новую.';
  return `Цена здесь неизвестна - себестоимость пока 0.${found ? ` ${found}.` : ''}`;
}

/** A line that the app proposed, or that the user added to its lines. */
export interface ProposedLine {
  key: number;
  /** What was proposed; empty for a line of the user's. */
  wording: string;
  material_id: string | null;
  qty: string;
  /** All that lies there, of which the user says what was used. */
  lying?: string;
  /** So much of it the norms ask for, for work that has taken none. */
  byNorm?: string;
  /** In which the quantity was said, until it is typed anew. */
  unit?: string;
  confidence: number;
}

export function proposedLines(lines: readonly MatchedLine[]): ProposedLine[] {
  return lines.map(({name, qty, unit, materialId, confidence}, key) => ({
    key,
    wording: `${name}: ${qtyWithUnit(qty, unit)}`,
    material_id: materialId,
    qty: qtyToInput(qty),
    unit,
    confidence,
  }));
}

/** Only the user knows how much of it was used. Of another size the work has taken what lies there. */
export function lyingLines(stock: readonly StockLine[], norms: NormMaterials): ProposedLine[] {
  const asked = new Map<string, Quantity>();
  for (const {material, qty} of norms.values()) {
    const ofUnit = stock.filter(({unit}) => countsAs(unit, material.unit));
    const taken =
      ofUnit.find(line => line.material_id === material.id) ??
      similarInAnySize(material.name, ofUnit)[0];
    if (taken) asked.set(taken.material_id, (asked.get(taken.material_id) ?? 0) + qty);
  }
  return stock.map(({material_id, name, unit, own}, key) => {
    const norm = asked.get(material_id);
    return {
      key,
      wording: `${name}: ${qtyWithUnit(own, unit)}`,
      material_id,
      qty: '',
      lying: qtyToInput(own),
      ...(norm && {byNorm: qtyToInput(roundQty(Math.min(norm, own)))}),
      confidence: 1,
    };
  });
}

export const allUsed = (lines: readonly ProposedLine[]): ProposedLine[] =>
  lines.map(line => ({...line, qty: line.lying ?? line.qty}));

export const usedByNorm = (lines: readonly ProposedLine[]): ProposedLine[] =>
  lines.map(line => ({...line, qty: line.byNorm ?? line.qty}));

/** What lies there and has no quantity stays there. */
export const usedLines = (lines: readonly ProposedLine[]): ProposedLine[] =>
  lines.filter(({lying, qty}) => !lying || qty.trim() !== '');

export function withOwnLine(lines: readonly ProposedLine[]): ProposedLine[] {
  const key = newLineKey(lines);
  return [...lines, {key, wording: '', material_id: null, qty: '', confidence: 1}];
}

/** What the user should look at in a line of the assistant; null when it is sure of it. */
export function doubtAbout({wording, material_id, confidence}: ProposedLine): string | null {
  if (!wording) return null;
  if (!material_id) return 'Не нашёл на складе - выберите материал';
  return confidence < LOW_CONFIDENCE
    ? 'Похоже - проверьте материал и количество в единицах склада'
    : null;
}

/** What the user has chosen or typed himself needs no second look. */
export const settled = (changed: Partial<ProposedLine>): Partial<ProposedLine> => ({
  ...changed,
  ...(changed.material_id && {confidence: 1}),
  ...(changed.qty !== undefined && {unit: undefined}),
});

/** Names what was said in another unit than its card's. */
export function countDoubts(
  lines: readonly ProposedLine[],
  materials: readonly Pick<Material, 'id' | 'name' | 'unit'>[],
): string[] {
  return lines.flatMap(({material_id, qty, unit: written}) => {
    const card = materials.find(({id}) => id === material_id);
    if (!card || !written) return [];
    return countDoubt({name: card.name, qty, written, counted: card.unit}) ?? [];
  });
}
