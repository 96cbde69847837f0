/*
 * Turns the form state of an edited record into one for another object, and back, and words the
 * Russian texts that go with such a move. Everything about works and prices rests on one plan,
 * whose lines pair a work of the old object with its price line on the new one, if it has any. The
 * question and the note sort that plan through the same helper, so they agree on which prices
 * differ. States are returned anew and nothing is stored here; the database is read only for an
 * object's name.
 */
import type {Database} from '#/db/database';
import {formatRub, pricePerUnit, qtyWithUnit} from '#/domain';
import {getObject} from '#/ledger/objects/objects';
import type {OutputForEdit, OutputMoveLine} from '#/ledger/output/output-edits';
import type {OutputState} from './output-state';
import {CLOSED_LIST} from './output-state';
import type {OutputWriteoffs} from './useOutputWriteoffs';

/** With the volumes and prices as they stand on the other object; works without a volume stay behind. */
export function movedOutput(
  state: OutputState,
  object: {id: string; name: string},
  plan: readonly OutputMoveLine[],
): OutputState {
  // A line that leads from cable to cable2 gives the key cable2; one without a target keeps its
  // old id.
  const works = plan.map(line => line.to_object_work_id ?? line.from_object_work_id);
  // Values are matched to keys by position, so `works` must keep the order of the plan.
  const onWorks = <Value>(valueOf: (line: OutputMoveLine) => Value) =>
    Object.fromEntries(plan.map((line, i) => [works[i]!, valueOf(line)]));
  const qty = onWorks(line => state.entry.qty[line.from_object_work_id] ?? '');
  // Picked ids belong to the old object's price lines and are dropped, while date, note and
  // write-offs pass through as typed.
  return {
    ...state,
    objectId: object.id,
    entry: {...state.entry, qty, picked: []},
    prices: onWorks(line => line.new_price ?? line.old_price),
    move: {plan, works, note: moveNote(object.name, plan)},
    list: {...CLOSED_LIST, added: state.list.added},
  };
}

/** Back on the object with which the form began, with the works as they were. */
export function unmoved(state: OutputState, start: OutputState): OutputState {
  const {objectId, entry, prices, move} = start;
  // Volumes are keyed by the object's price lines, so they return with it; date, note and
  // write-offs typed since then stay.
  return {...state, objectId, prices, move, entry: {...state.entry, qty: entry.qty}};
}

/**
 * A null price counts as missing and an equal one lands in neither list: 9000 → 10000 is changed,
 * 70000 → null is missing.
 */
function pricesOfMove(plan: readonly OutputMoveLine[]) {
  return {
    missing: plan.filter(line => line.new_price === null),
    changed: plan.flatMap(({new_price, ...line}) =>
      new_price !== null && new_price !== line.old_price ? [{...line, new_price}] : [],
    ),
  };
}

export function moveQuestion(
  name: string,
  plan: readonly OutputMoveLine[],
  ...warnings: (string | null)[]
): string {
  const {missing, changed} = pricesOfMove(plan);
  const paragraphs = [
    [
      `Выработка уйдёт на «${name}» тем же числом, материал спишется с него и склада. Что взято на прежнем объекте, уйдёт вместе с ней, если там нет своего.`,
    ],
    changed.length > 0 && [
      `Цены по прайсу «${name}»:`,
      ...changed.map(
        line => `• ${line.name}: ${formatRub(line.old_price)} → ${formatRub(line.new_price)}`,
      ),
    ],
    missing.length > 0 && [
      `Нет в прайсе «${name}» - добавлю по старой цене:`,
      ...missing.map(
        ({name: work, old_price: price, unit}) => `• ${work} - ${pricePerUnit({price, unit})}`,
      ),
    ],
    ...warnings.map(text => text && [text]),
  ];
  // A part that is false, null or an empty text adds no paragraph, so callers can pass warnings
  // that don't apply.
  return paragraphs.flatMap(lines => (lines ? lines.join('\n') : [])).join('\n\n');
}

/** Who has told one work at the wrong customer takes the rest of the record along, though it is right there. */
export function takenAlong(
  plan: readonly OutputMoveLine[],
  wrongLine: string | undefined,
  materials: readonly string[] = [],
): string | null {
  const wrong = plan.find(line => line.from_object_work_id === wrongLine);
  const others = plan.filter(line => line !== wrong).map(({name}) => `«${name}»`);
  const all = [...others, ...materials].join(', ');
  // There is nothing to tell when no work of the plan was named as wrong, or when it goes alone.
  if (!wrong || !all) return null;
  return others.length > 0
    ? `Вместе с «${wrong.name}» уйдёт и остальное: ${all}. Если оно отсюда, отмените и уберите из записи только «${wrong.name}».`
    : `Вместе с «${wrong.name}» уйдёт и материал: ${all}. Если он потрачен на прежнем объекте, после переноса выключите его в записи и спишите там: «Склад → Списать».`;
}

/** What the customer has brought for the old object is no part of the work. */
export function customersStay(
  db: Database,
  {output, writeoffs}: Pick<OutputForEdit, 'output' | 'writeoffs'>,
): string | null {
  if (!writeoffs.some(line => line.customer_qty > 0)) return null;
  const from = getObject(db, output.object_id)?.name ?? 'прежнем объекте';
  return `Материал заказчика останется на «${from}». Если он был для этой работы, исправьте объект и в его закупке, иначе спишется ваш.`;
}

/** Of a whole day he tells it beside whatever he did last. */
export function withoutNorm(norms: OutputWriteoffs['norms']): string[] {
  // Lines that are switched off, have no material, or have a quantity of null or zero are left out
  // too.
  return norms.flatMap(({normId, off, material, qty}) =>
    material && !normId && !off && qty
      ? `«${material.name}» ${qtyWithUnit(qty, material.unit)}`
      : [],
  );
}

function moveNote(name: string, plan: readonly OutputMoveLine[]): string {
  const {missing, changed} = pricesOfMove(plan);
  return missing.length + changed.length > 0
    ? `Перенесено на «${name}». Цен по прайсу объекта: ${changed.length}, добавлено в его прайс: ${missing.length}. Проверьте суммы и сохраните.`
    : `Перенесено на «${name}», цены те же. Сохраните изменения.`;
}
