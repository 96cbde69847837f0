import {and, isNotNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import {outputs, purchases} from '#/db/schema/ledger';
import {teamApplied} from '#/db/schema/team';
import {formatRub, qtyWithUnit, sumKopecks} from '#/domain';
import type {RecordRef} from '#/ledger/crews/origins';
import {recordRefs} from '#/ledger/crews/origins';
import {summedQty} from '#/ledger/output/corrected-material';
import type {WorkVolume} from '#/ledger/output/norm-material';
import {workTypes} from '#/ledger/output/norm-material';
import {getOutputForEdit} from '#/ledger/output/output-edits';
import type {MemberReportLine} from '#/server/formats/team/crew-reports';
import {standingRecords} from '#/team/owner/apply/standing-records';

const GONE = 'У вас этой записи уже нет: она удалена';

/** By request: what the owner's books say of the work by now, where that isn't what the crew bills. */
export function correctedSince(
  db: Database,
  lines: readonly MemberReportLine[],
): ReadonlyMap<string, string> {
  const billed = new Map(lines.flatMap(line => (line.counted ? [[line.request_id, line]] : [])));
  const {request_id, records, gen} = teamApplied;
  const journal = db
    .select({request_id, records, gen})
    .from(teamApplied)
    .where(isOneOf(request_id, [...billed.keys()]))
    .all()
    .map(row => ({...row, records: recordRefs(row.records)}));
  const gone = goneAmong(
    db,
    journal.flatMap(row => row.records),
  );
  return new Map(
    journal.flatMap(row => {
      if (!row.records.some(({id}) => gone.has(id))) return [];
      const next = {id: row.request_id, gen: row.gen + 1};
      const text = difference(
        db,
        billed.get(row.request_id)!,
        standingRecords(db, row.records, next),
      );
      return text ? [[row.request_id, text] as const] : [];
    }),
  );
}

/** An edit makes a new record of the old one, so that one which stands is as the crew has sent it. */
function goneAmong(db: Database, records: readonly RecordRef[]): Set<string> {
  const ids = records.map(({id}) => id);
  const of = (table: typeof outputs | typeof purchases) =>
    db
      .select({id: table.id})
      .from(table)
      .where(and(isOneOf(table.id, ids), isNotNull(table.deleted_at)))
      .all();
  return new Set([...of(outputs), ...of(purchases)].map(({id}) => id));
}

function difference(db: Database, billed: MemberReportLine, now: readonly RecordRef[]) {
  const ids = now.map(({id}) => id);
  if (ids.length === 0) return GONE;
  return billed.kind === 'work' ? otherWork(db, billed, ids) : otherTotal(db, billed, ids);
}

function otherTotal(db: Database, {total}: MemberReportLine, ids: readonly string[]) {
  const rows = db
    .select({total: purchases.total})
    .from(purchases)
    .where(isOneOf(purchases.id, ids));
  const now = sumKopecks(rows.all().map(purchase => purchase.total));
  return now === total ? null : `У вас эта закупка на ${formatRub(now)}`;
}

function otherWork(db: Database, {lines}: MemberReportLine, ids: readonly string[]) {
  const items = ids.flatMap(id => getOutputForEdit(db, id)?.items ?? []);
  const sent = lines.map(({ref, qty}) => ({object_work_id: ref ?? '', qty: Number(qty)}));
  const typeOf = workTypes(db, [...items, ...sent]);
  const byWork = (volumes: readonly WorkVolume[]) =>
    summedQty(volumes.map(line => [typeOf.get(line.object_work_id) ?? '', line.qty]));
  const [billed, now] = [byWork(sent), byWork(items)];
  const others = [...billed].flatMap(([work, qty]) => {
    const done = now.get(work) ?? 0;
    const line = lines.find(({ref}) => ref && typeOf.get(ref) === work);
    return line && done !== qty ? `${line.name ?? 'работа'} - ${qtyWithUnit(done, line.unit)}` : [];
  });
  return others.length > 0 ? `У вас в этой записи: ${others.join(', ')}` : null;
}
