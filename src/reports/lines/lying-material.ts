import {and, between, eq, isNull, max} from 'drizzle-orm';
import type {Href} from 'expo-router';
import type {Database} from '#/db/database';
import {outputs} from '#/db/schema/ledger';
import type {Period} from '#/domain';
import {formatDate, formatRub, isWorthReminding, qtyWithUnit, roundQty, unitsAgree} from '#/domain';
import {isBrigadeObject} from '#/ledger/crews/links';
import {movableStock} from '#/ledger/stock/moves';
import type {OwedUse} from '#/ledger/stock/owed-uses';
import {owedUses} from '#/ledger/stock/owed-uses';
import {objectNames, placeName} from '#/ledger/stock/place-names';
import {alikeMaterials} from '#/ledger/stock/similar-materials';
import type {StockLine} from '#/ledger/stock/warehouse';
import {objectStockValue} from '#/ledger/stock/warehouse';
import {qtyToInput} from '#/ui/numbers/typed-numbers';

interface Way {
  label: string;
  route: Href;
}

/** Material that may have been used up without a word, and where that is put right, the likeliest first. */
export interface LyingMaterial {
  text: string;
  ways: [Way, ...Way[]];
}

/**
 * The user's own on his object: few works have norms that write it off by themselves. Who asks about many objects
 * reads the uses that nothing covers once.
 */
export function lyingMaterial(
  db: Database,
  objectId: string,
  period: Period,
  owed?: readonly OwedUse[],
): LyingMaterial | null {
  const lines = isBrigadeObject(db, objectId) ? [] : movableStock(db, objectId);
  const value = objectStockValue(db, objectId, lines);
  if (!isWorthReminding(value)) return null;
  const params = {lying: objectId, date: lastWorkDay(db, objectId, period) ?? period.to};
  const lies = `На объекте лежит материал на ${formatRub(value)}: он не вошёл ни в маржу, ни в отчёт.`;
  const writeOff = {
    label: 'Списать израсходованное',
    route: {pathname: '/writeoff/new', params},
  } as const;
  const counted = countedAlready(db, objectId, lines, owed ?? owedUses(db));
  return counted
    ? {text: `${lies} ${counted.text}`, ways: [counted.way, writeOff]}
    : {text: `${lies} Если он израсходован, спишите его.`, ways: [writeOff]};
}

/** What lies here may be what was written off as something else, or elsewhere: once more would cost it twice. */
function countedAlready(
  db: Database,
  objectId: string,
  lines: readonly StockLine[],
  uses: readonly OwedUse[],
): {text: string; way: Way} | null {
  for (const use of uses) {
    const same = lines.find(line => line.material_id === use.material_id);
    if (use.object_id !== objectId) {
      if (same) return takenFromHere(db, objectId, same, uses, use);
      continue;
    }
    const alike = lines.filter(line => line !== same && unitsAgree(line.unit, use.unit));
    const [instead] = alikeMaterials(use.name, alike);
    if (instead) {
      return {
        text:
          `${formatDate(use.day)} уже списано: ${use.name} ${qtyWithUnit(use.qty, use.unit)}, ${NOWHERE} ` +
          `Если вместо этого пошло «${instead.name}», замените материал в той записи, а не списывайте второй раз.`,
        way: {label: 'Исправить списанное', route: recordOf(use)},
      };
    }
  }
  return null;
}

const NOWHERE = 'хотя ни там, ни на складе столько не было.';

/** One receipt may have been for two objects. */
function takenFromHere(
  db: Database,
  from: string,
  {own}: StockLine,
  uses: readonly OwedUse[],
  {object_id: to, material_id: materialId, name, unit}: OwedUse,
): {text: string; way: Way} {
  const there = uses.filter(use => use.object_id === to && use.material_id === materialId);
  const lacking = there.reduce((sum, use) => roundQty(sum + use.lacking), 0);
  const qty = qtyToInput(Math.min(lacking, own));
  return {
    text:
      `На объекте «${placeName(objectNames(db), to)}» уже списано: ${name} ${qtyWithUnit(lacking, unit)}, ${NOWHERE} ` +
      'Если это взяли отсюда, переместите его туда, а не списывайте здесь.',
    way: {
      label: 'Переместить',
      route: {pathname: '/move/new', params: {materialId, from, to, qty}},
    },
  };
}

const recordOf = ({id, output_id, object_id: objectId}: OwedUse): Href =>
  output_id
    ? {pathname: '/output/new', params: {editId: output_id, objectId}}
    : {pathname: '/writeoff/new', params: {editId: id}};

/** It was the work that used the material up. */
function lastWorkDay(db: Database, objectId: string, {from, to}: Period): string | null {
  const {object_id, work_date, deleted_at} = outputs;
  const isMeant = and(eq(object_id, objectId), isNull(deleted_at), between(work_date, from, to));
  return (
    db
      .select({day: max(work_date)})
      .from(outputs)
      .where(isMeant)
      .get()?.day ?? null
  );
}
