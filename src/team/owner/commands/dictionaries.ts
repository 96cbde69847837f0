import {asc, isNull, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {materials, workTypes} from '#/db/schema/ledger';
import type {WorkUnit} from '#/domain';
import {normalizeUnit, WORK_UNITS} from '#/domain';
import {ACTIVE, BUMP, literal, putRows} from '#/sync/capture/statements';
import {materialKey} from '#/team/owner/apply/material-choice';

const TABLES = {work_types: workTypes, materials};

type Dictionary = keyof typeof TABLES;

/** Letter case and blanks make no other work or material; a similar spelling does. */
export const normKey = (name: string, unit: string) => materialKey({name, unit});

/** The ids of the live rows; of namesakes, the oldest. */
export function existingByKey(db: Database, dictionary: Dictionary): Map<string, string> {
  const table = TABLES[dictionary];
  const rows = db
    .select({id: table.id, name: table.name, unit: table.unit})
    .from(table)
    .where(isNull(table.deleted_at))
    .orderBy(asc(table.created_at), asc(table.id))
    .all();
  return new Map(rows.reverse().map(({id, name, unit}) => [normKey(name, unit), id]));
}

/** Only for a service that makes a single row. */
export function fixedId(deps: ServiceDeps, id: string | undefined): ServiceDeps {
  return id ? {now: () => deps.now(), newId: () => id} : deps;
}

/** Sends the row to the cabinet, though no shared record may need it yet. */
export function shareDictionaryTx(tx: Database, dictionary: Dictionary, id: string): void {
  tx.run(sql.raw(`${BUMP} WHERE ${ACTIVE}`));
  tx.run(sql.raw(putRows(dictionary, `r.id = ${literal(id)} AND ${ACTIVE}`)));
}

/** Spellings that only the cabinet's tables bring. */
const HOUR = /^(чел-ч|нч)\.?$/i;

export function toWorkUnit(written: string): WorkUnit {
  const unit = HOUR.test(written.trim()) ? 'ч' : normalizeUnit(written, {extra: true});
  if (unit) return unit;
  throw new DomainError(
    `Единица «${written}» для работ не поддерживается: ${WORK_UNITS.join(', ')}`,
  );
}
