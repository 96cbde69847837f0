import {and, between, eq, isNull, max} from 'drizzle-orm';
import type {Href} from 'expo-router';
import type {Database} from '#/db/database';
import {outputs} from '#/db/schema/ledger';
import type {Period} from '#/domain';
import {formatRub, isWorthReminding} from '#/domain';
import {lyingStock} from '#/ledger/stock/lying-stock';
import {objectStockValue} from '#/ledger/stock/warehouse';

/** Material that may have been used up without a word, and where that is said. */
export interface LyingMaterial {
  text: string;
  way: {label: string; route: Href};
}

/** Few works have norms that write their material off by themselves. */
export function lyingMaterial(
  db: Database,
  objectId: string,
  period: Period,
): LyingMaterial | null {
  const value = objectStockValue(db, objectId, lyingStock(db, objectId));
  if (!isWorthReminding(value)) return null;
  const params = {lying: objectId, date: lastWorkDay(db, objectId, period) ?? period.to};
  return {
    text:
      `На объекте лежит материал на ${formatRub(value)}: он не вошёл ни в маржу, ни в отчёт. ` +
      'Если он израсходован и ещё не списан, спишите его.',
    way: {label: 'Списать израсходованное', route: {pathname: '/writeoff/new', params}},
  };
}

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
