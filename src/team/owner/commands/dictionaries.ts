import {sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import type {WorkUnit} from '#/domain';
import {normalizeUnit, WORK_UNITS} from '#/domain';
import {ACTIVE, BUMP, literal, putRows} from '#/sync/capture/statements';

type Dictionary = 'work_types' | 'materials';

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
