import type {SQL} from 'drizzle-orm';
import {and, gt, isNull, min, ne, sql} from 'drizzle-orm';
import type {SQLiteColumn, SQLiteTable} from 'drizzle-orm/sqlite-core';
import type {Database} from '#/db/database';
import type {RecordTable} from '#/db/has-rows';
import {hasAny, hasLive} from '#/db/has-rows';
import {
  buyItems,
  cashOps,
  consumptionNorms,
  materialStock,
  objects,
  purchases,
  workTypes,
} from '#/db/schema/ledger';
import {llmJobs, reportTemplates} from '#/db/schema/records';
import {brigadeLinks, teamDirty} from '#/db/schema/team';
import {formatMoment} from '#/domain';
import {HEARD} from '#/ledger/crews/heard';
import {teamHasOutgoing, teamSpace} from '#/sync/capture/state';
import {hasVersion, scope} from '#/sync/capture/statements';
import {UNSENT_WORK} from '#/team/member/membership';
import {booksAccount} from '#/team/passes/books-account';
import {BACKUP_STALE_DAYS, backupAgeDays, isCopied, lastDeliveryAt, staleBackupDays} from './due';
import {SHIPPED} from './entered-since';

/** What the user has entered himself and no object in the account has needed yet. */
const unneeded = (entity: 'work_types' | 'consumption_norms'): SQL =>
  sql.raw(`NOT (${SHIPPED[entity]}) AND NOT ${scope(entity, entity)}`);

/** A crew member's own record: the owner, in whose account the object is, gets only his work and material. */
const onOwnersObject = (object: SQLiteColumn): SQL =>
  sql`${object} IN (SELECT ${brigadeLinks.object_id} FROM ${brigadeLinks})`;

/** The server has never confirmed it, also where it was opened for the account of somebody else. */
const isNewObject = sql`NOT ${onOwnersObject(objects.id)}
  AND (${isNull(objects.shared_at)} OR NOT ${sql.raw(hasVersion('objects', 'objects.id'))})`;

const isOpenWish = isNull(buyItems.done_at);

/** The account holds the objects that it knows, with all that belongs to them; these are the other records. */
const OUTSIDE_ACCOUNT: [name: string, table: RecordTable, condition?: SQL][] = [
  ['новые объекты', objects, isNewObject],
  [
    'склад',
    materialStock,
    sql`${isNull(materialStock.object_id)} AND ${gt(materialStock.own_qty, 0)}`,
  ],
  ['склад', purchases, isNull(purchases.object_id)],
  ['прайс', workTypes, unneeded('work_types')],
  ['прайс', consumptionNorms, unneeded('consumption_norms')],
  [
    'общие доходы и расходы',
    cashOps,
    sql`${isNull(cashOps.object_id)} AND ${isNull(cashOps.purchase_id)}`,
  ],
  [
    'свои доходы и расходы на объектах бригад',
    cashOps,
    // Payments there come from the owner, and again with his account's answer.
    sql`${onOwnersObject(cashOps.object_id)} AND ${isNull(cashOps.purchase_id)}
      AND ${ne(cashOps.category, 'customer_payment')}`,
  ],
  ['список «Купить» без объекта', buyItems, sql`${isNull(buyItems.object_id)} AND ${isOpenWish}`],
  [
    'список «Купить» объектов бригад',
    buyItems,
    sql`${onOwnersObject(buyItems.object_id)} AND ${isOpenWish}`,
  ],
  ['бланки отчётов', reportTemplates],
  ['неразобранные чеки и диктовки', llmJobs],
];

export const ONLY_HERE_IS_LOST = 'пропадёт то, чего нет в аккаунте';

/** What would be lost with this phone, in the user's words; null for all of the books. */
export function onlyHere(db: Database): string[] | null {
  if (isCopied(db)) return [];
  if (teamSpace(db) === null) return null;
  const names = OUTSIDE_ACCOUNT.filter(([, ...rows]) => hasLive(db, ...rows)).map(([name]) => name);
  if (teamHasOutgoing(db) || UNSENT_WORK.some(rows => hasAny(db, ...rows))) {
    names.push('ещё не отправленные изменения');
  }
  return [...new Set(names)];
}

/** The same as a sentence; empty when nothing would be lost. */
export function onlyHereText(db: Database): string {
  const names = onlyHere(db);
  const copiedAt = lastDeliveryAt(db);
  if (!names) {
    return copiedAt
      ? `Что внесено после ${formatMoment(copiedAt)}, есть только на этом телефоне.`
      : 'Все данные хранятся только на этом телефоне.';
  }
  if (names.length === 0) return '';
  const {is, name} = booksAccount(db);
  const holder = is !== 'others' ? 'В аккаунте' : name ? `В аккаунте ${name}` : 'В другом аккаунте';
  const copied = copiedAt ? ` Что было до ${formatMoment(copiedAt)}, есть и в копии.` : '';
  return `${holder} - записи по объектам, только на этом телефоне - ${names.join(', ')}.${copied}`;
}

/** Since when something has stood neither in the account nor in the copy of that moment. */
function onlyHereSince(db: Database, copiedAt: string): string | null {
  const outside = OUTSIDE_ACCOUNT.map(([, table, condition]): [SQLiteTable, SQL?] => [
    table,
    and(condition, isNull(table.deleted_at)),
  ]);
  const at = sql<string>`iif(created_at > ${copiedAt}, created_at, updated_at)`;
  const times = [...outside, ...UNSENT_WORK].map(([table, condition]) =>
    db
      .select({at: min(at)})
      .from(table)
      .where(and(condition, sql`updated_at > ${copiedAt}`)),
  );
  const changedAt = sql<string>`iif(json_valid(body), body, NULL) ->> '$.updated_at'`;
  times.push(
    db
      .select({at: min(changedAt)})
      .from(teamDirty)
      // A customer's answer dates from its bill, and is heard again.
      .where(
        and(gt(changedAt, copiedAt), sql`iif(json_valid(body), body ->> ${HEARD}, 0) IS NULL`),
      ),
  );
  return times.flatMap(query => query.all()[0]?.at ?? []).sort()[0] ?? null;
}

/** What has been missing in all copies, and in the account, for days. */
export function uncopiedWarning(db: Database, now: string) {
  const copiedAt = lastDeliveryAt(db);
  const days = staleBackupDays(db, copiedAt, now);
  if (days === null) return null;
  const names = onlyHere(db);
  if (!names) return {days, names};
  const here = backupAgeDays(onlyHereSince(db, copiedAt ?? ''), now);
  return here !== null && here > BACKUP_STALE_DAYS ? {days: Math.min(days, here), names} : null;
}
