import {and, isNotNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import {outputs, purchases} from '#/db/schema/ledger';
import {teamApplied, teamInbox} from '#/db/schema/team';
import type {Money, Quantity} from '#/domain';
import {formatRub, qtyWithUnit, sumKopecks, summedQty} from '#/domain';
import {crewsOfPerson} from '#/ledger/crews/former-crews';
import type {RecordRef} from '#/ledger/crews/origins';
import {recordRefs} from '#/ledger/crews/origins';
import type {WorkVolume} from '#/ledger/output/norm-material';
import {workTypes} from '#/ledger/output/norm-material';
import {getOutputForEdit} from '#/ledger/output/output-edits';
import type {MemberReportLine} from '#/server/formats/team/crew-reports';
import {workLines} from '#/team/owner/apply/request-terms';
import {standingRecords} from '#/team/owner/apply/standing-records';
import {IS_BILLED, viewsWhere} from './stored-requests';

const GONE = 'У вас этой записи уже нет: она удалена';

/** By request. */
type Billed = ReadonlyMap<string, Pick<MemberReportLine, 'kind' | 'total' | 'lines'>>;

type Volumes = ReadonlyMap<string, Quantity>;

/** What has become of the records that the owner has corrected or deleted, by request. */
type Corrected = ReadonlyMap<string, readonly string[]>;

/** By request: what the owner's books say of the work by now, where that isn't what the crew bills. */
export function correctedSince(
  db: Database,
  lines: readonly MemberReportLine[],
): ReadonlyMap<string, string> {
  const billed = new Map(lines.flatMap(line => (line.counted ? [[line.request_id, line]] : [])));
  const corrected = correctedAmong(db, [...billed.keys()]);
  if (corrected.size === 0) return new Map();
  const unpaid = unpaidWork(db, billed, corrected);
  return new Map(
    [...corrected].flatMap(([id, ids]) => {
      const text = difference(db, billed.get(id)!, ids, unpaid);
      return text ? [[id, text] as const] : [];
    }),
  );
}

function correctedAmong(db: Database, requests: readonly string[]): Corrected {
  const {request_id, records, gen} = teamApplied;
  const journal = db
    .select({request_id, records, gen})
    .from(teamApplied)
    .where(isOneOf(request_id, requests))
    .all()
    .map(row => ({...row, records: recordRefs(row.records)}));
  const gone = goneAmong(
    db,
    journal.flatMap(row => row.records),
  );
  return new Map(
    journal
      .filter(row => row.records.some(({id}) => gone.has(id)))
      .map(row => {
        const next = {id: row.request_id, gen: row.gen + 1};
        return [row.request_id, standingRecords(db, row.records, next).map(({id}) => id)];
      }),
  );
}

/**
 * By work, how much more was done than the crew bills over all its reports: what one that is accepted has too much
 * of is taken off later records, and the owner's books then have them all as they were done.
 */
function unpaidWork(db: Database, billed: Billed, corrected: Corrected): Volumes {
  const [request] = viewsWhere(db, isOneOf(teamInbox.request_id, [...corrected.keys()]));
  if (!request) return new Map();
  const ofCrew = isOneOf(teamInbox.member_id, crewsOfPerson(db, request.member_id));
  const earlier = viewsWhere(db, and(ofCrew, IS_BILLED)).filter(
    ({id, kind}) => kind === 'work' && !billed.has(id),
  );
  const before = new Map(
    earlier.map(({id, kind, lines}) => [id, {kind, total: 0, lines}] as const),
  );
  const unpaid = summedQty([
    ...gapsIn(db, billed, corrected),
    ...gapsIn(db, before, correctedAmong(db, [...before.keys()])),
  ]);
  // What was accepted without a rate is paid once it is sent again, and the owner's books need it only once.
  const unrated = earlier.flatMap(workLines).filter(line => line.brigade_amount === null);
  for (const {work, sent} of volumes(db, unrated, [])) {
    if (unpaid.get(work) === -sent) unpaid.set(work, 0);
  }
  return unpaid;
}

function gapsIn(db: Database, billed: Billed, corrected: Corrected) {
  return [...corrected].flatMap(([id, ids]) => {
    const {kind, lines} = billed.get(id)!;
    if (kind !== 'work') return [];
    return volumes(db, lines, ids).map(({work, sent, done}) => [work, done - sent] as const);
  });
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

function difference(
  db: Database,
  {kind, total, lines}: Pick<MemberReportLine, 'kind' | 'total' | 'lines'>,
  ids: readonly string[],
  unpaid: Volumes,
): string | null {
  if (kind !== 'work') return ids.length === 0 ? GONE : otherTotal(db, total, ids);
  const isEvened = (work: string, gap: Quantity) => {
    const left = unpaid.get(work) ?? gap;
    return left === 0 || (gap > 0 && left < 0);
  };
  const others = volumes(db, lines, ids).filter(
    ({work, sent, done}) => done !== sent && !isEvened(work, done - sent),
  );
  if (others.length === 0) return null;
  if (ids.length === 0) return GONE;
  const texts = others.map(
    ({name, unit, done}) => `${name ?? 'работа'} - ${qtyWithUnit(done, unit)}`,
  );
  return `У вас в этой записи: ${texts.join(', ')}`;
}

function otherTotal(db: Database, total: Money, ids: readonly string[]) {
  const rows = db
    .select({total: purchases.total})
    .from(purchases)
    .where(isOneOf(purchases.id, ids));
  const now = sumKopecks(rows.all().map(purchase => purchase.total));
  return now === total ? null : `У вас эта закупка на ${formatRub(now)}`;
}

/** How much of each billed work the crew has sent, and how much the owner's records have. */
function volumes(db: Database, lines: MemberReportLine['lines'], ids: readonly string[]) {
  const items = ids.flatMap(id => getOutputForEdit(db, id)?.items ?? []);
  const billed = lines.map(({ref, qty}) => ({object_work_id: ref ?? '', qty: Number(qty)}));
  const typeOf = workTypes(db, [...items, ...billed]);
  const byWork = (all: readonly WorkVolume[]) =>
    summedQty(all.map(line => [typeOf.get(line.object_work_id) ?? '', line.qty]));
  const now = byWork(items);
  return [...byWork(billed)].flatMap(([work, sent]) => {
    const line = lines.find(({ref}) => ref && typeOf.get(ref) === work);
    return line ? {work, sent, done: now.get(work) ?? 0, name: line.name, unit: line.unit} : [];
  });
}
