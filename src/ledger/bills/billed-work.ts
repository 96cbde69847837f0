import {and, between, desc, eq, isNull, not, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {jsonList} from '#/db/json-list';
import {isNonzero} from '#/db/nonzero';
import {isOneOf} from '#/db/one-of';
import {packed} from '#/db/packed';
import {outputs} from '#/db/schema/ledger';
import {brigadeReports, teamDrafts} from '#/db/schema/team';
import type {BilledReport, Money, Period, ReportedWork} from '#/domain';
import {groupBy, isWithin, isWorthReminding, kopecks, sumKopecks, workBeyond} from '#/domain';
import {brigadeObjectIds} from '#/ledger/crews/links';
import {isListed} from '#/ledger/crews/revisions';
import type {CountedReport} from './billing';
import {liveObjectIds, readReportsInForce} from './billing';
import {reportContents} from './billing-amounts';
import {changedWork} from './held-work';
import {workAtRoomPrices} from './room-prices';

const isAcceptedByOwner = eq(brigadeReports.status, 'accepted');

/**
 * A report to an owner covers just what it lists: late work of earlier periods too, but nothing that he
 * has refused. Books without such a report are spared the look-up for each output.
 */
const isBilledToOwner = sql`(
  exists (select 1 from ${brigadeReports} where ${isAcceptedByOwner})
  and ${isListed('outputs', outputs.id, isAcceptedByOwner)})`;

/** Work that no owner has accepted in a report. Sums want it without zeros. */
const isOpenWork = and(isNull(outputs.deleted_at), isNonzero(outputs.total), not(isBilledToOwner));

type Contents = ReadonlyMap<string, Pick<BilledReport, 'work'>>;

const contentsOf = (db: Database, reports: readonly CountedReport[]): Contents =>
  reportContents(
    db,
    reports.map(report => report.id),
  );

/** Days of one object from the first to before the last. */
type Days = [object: string, first: string, last: string];

/** Comes between the day and the next one. */
const after = (day: string) => `${day}~`;

/** The open work of each of these days. A join would take three times as long. */
function workOfDays(db: Database, days: readonly Days[]): Money[] {
  const part = (i: number) => sql.raw(`json_extract(days.value, '$[${i}]')`);
  const work = sql`(
    select coalesce(sum(${outputs.total}), 0) from ${outputs}
    where ${outputs.object_id} = ${part(0)}
      and ${outputs.work_date} >= ${part(1)} and ${outputs.work_date} < ${part(2)}
      and ${isOpenWork})`;
  const [sums] = db
    .select({all: packed<Money>(work)})
    .from(sql`json_each(${JSON.stringify(days)}) as days`)
    .all();
  return sums!.all;
}

/**
 * The recorded work of each report's days, the part that its lines don't hold, and what they bill beyond it;
 * not of those to owners.
 */
function workOfReports(db: Database, reports: readonly CountedReport[], contents: Contents) {
  const toOwners = brigadeObjectIds(db);
  const own = reports.filter(report => !toOwners.has(report.objectId));
  const work = workOfDays(
    db,
    own.map(({objectId, from, to}) => [objectId, from, after(to)]),
  );
  const counted = own.map(({id, objectId, from, to}, i) => {
    return {id, objectId, from, to, recorded: work[i]!, held: contents.get(id)!.work};
  });
  // The work of few bills has changed since, and it takes long to tell how.
  const isOther = ({recorded, held}: (typeof counted)[number]) =>
    workBeyond(recorded, held) + lostOf(recorded, held) > 0;
  const changed = changedWork(db, counted.filter(isOther));
  return counted.map(({id, objectId, from, to, recorded, held: {amount, lines}}) => {
    const {unrecorded, covered} = changed.get(id) ?? {unrecorded: 0, covered: 0};
    const held = {amount: kopecks(amount + covered), lines};
    const lost = lostOf(recorded, held) > 0 ? unrecorded : 0;
    return {id, objectId, from, to, recorded, beyond: workBeyond(recorded, held), unrecorded: lost};
  });
}

/** What the lines hold beyond the recorded work. */
const lostOf = (recorded: Money, {amount, lines}: ReportedWork): Money =>
  workBeyond(amount, {amount: recorded, lines});

/** The work that each of the given reports covers, recorded or not by now, by report id. */
export function workInReports(
  db: Database,
  reports: readonly CountedReport[],
  contents: Contents = contentsOf(db, reports),
): Map<string, Money> {
  const covered = new Map<string, Money>();
  const add = (id: string, work: Money) => covered.set(id, kopecks((covered.get(id) ?? 0) + work));
  for (const {id, recorded, beyond, unrecorded} of workOfReports(db, reports, contents)) {
    add(id, recorded - beyond + unrecorded);
  }
  const ids = reports.map(report => report.id);
  for (const {id, work} of workBilledToOwners(db, ids)) add(id, work);
  return covered;
}

/** Each output that one of the given reports lists, as the owner has accepted it. */
function workBilledToOwners(db: Database, reportIds: readonly string[]) {
  const accepted = db
    .select({id: brigadeReports.report_id, requests: brigadeReports.request_ids})
    .from(brigadeReports)
    .where(and(isAcceptedByOwner, isOneOf(brigadeReports.report_id, reportIds)))
    .all();
  if (accepted.length === 0) return [];
  const reportOf = new Map(
    accepted.flatMap(({id, requests}) => jsonList(requests).map(request => [String(request), id])),
  );
  return db
    .select({request: teamDrafts.request_id, work: outputs.total})
    .from(teamDrafts)
    .innerJoin(outputs, and(eq(outputs.id, teamDrafts.local_id), isNull(outputs.deleted_at)))
    .where(isOneOf(teamDrafts.request_id, [...reportOf.keys()]))
    .all()
    .map(({request, work}) => ({id: reportOf.get(request)!, work}));
}

interface ObjectWork {
  /** On an owner's object only what he hasn't accepted in a report. */
  recorded: Money;
  /** What none of the reports covers. */
  unbilled: Money;
  /** Billed, and no longer among the recorded. */
  unrecorded: Money;
}

/**
 * The recorded work by object, and what the reports in force make of it: of these objects, or of all live ones.
 * As no two reports share a day, each output is added up once.
 */
export function workByObject(
  db: Database,
  inForce: readonly CountedReport[],
  objectIds: readonly string[] = liveObjectIds(db),
  contents: Contents = contentsOf(db, inForce),
): Map<string, ObjectWork> {
  const reported = workOfReports(db, inForce, contents);
  const ofObject = groupBy(reported, report => report.objectId);
  const openDays = objectIds.flatMap((id): Days[] => {
    const periods = ofObject.get(id) ?? [];
    const ends = ['', ...periods.map(({to}) => after(to)).sort()];
    const starts = [...periods.map(({from}) => from).sort(), '~'];
    return ends.map((end, i) => [id, end, starts[i]!]);
  });
  const byObject = new Map(objectIds.map(id => [id, {recorded: 0, unbilled: 0, unrecorded: 0}]));
  const add = (id: string, recorded: Money, unbilled: Money, unrecorded = 0) => {
    const work = byObject.get(id)!;
    work.recorded += recorded;
    work.unbilled += unbilled;
    work.unrecorded += unrecorded;
  };
  for (const [i, work] of workOfDays(db, openDays).entries()) add(openDays[i]![0], work, work);
  for (const {objectId, recorded, beyond, unrecorded} of reported) {
    add(objectId, recorded, beyond, unrecorded);
  }
  const unbilledOn = objectIds.filter(id => byObject.get(id)!.unbilled > 0);
  for (const {object, work} of workAtRoomPrices(db, inForce, {objectIds: unbilledOn})) {
    add(object, 0, -work);
  }
  return byObject;
}

interface UnbilledDay {
  object: string;
  date: string;
  work: Money;
}

/** The work of the reports, or of those that share days with this period. */
function reportedWork(db: Database, inForce: readonly CountedReport[], period?: Period) {
  const reports = inForce.filter(
    ({from, to}) => !period || (from <= period.to && period.from <= to),
  );
  return groupBy(workOfReports(db, reports, contentsOf(db, reports)), report => report.objectId);
}

/**
 * The days of that work, on these objects or in this period. Where the lines of a report hold only a part
 * of its days' work, they hold what was recorded first.
 */
function unbilledDays(
  db: Database,
  inForce: readonly CountedReport[],
  {objectIds, period}: {objectIds?: readonly string[]; period?: Period},
  reported = reportedWork(db, inForce, period),
): UnbilledDay[] {
  const day = {
    object: outputs.object_id,
    date: outputs.work_date,
    work: sql<Money>`sum(${outputs.total})`,
  };
  const dayKey = ({object, date}: {object: string; date: string}) => [object, date].join();
  const priced = groupBy(workAtRoomPrices(db, inForce, {objectIds, period}), dayKey);
  const isWanted = and(
    isOpenWork,
    objectIds && isOneOf(outputs.object_id, objectIds),
    period && between(outputs.work_date, period.from, period.to),
  );
  const days = db
    .select(day)
    .from(outputs)
    .where(isWanted)
    .groupBy(outputs.object_id, outputs.work_date)
    .all()
    .flatMap(done => {
      const atPrices = sumKopecks((priced.get(dayKey(done)) ?? []).map(({work}) => work));
      return done.work > atPrices ? {...done, work: kopecks(done.work - atPrices)} : [];
    });
  const onOpenDays = days.filter(
    ({object, date}) => !reported.get(object)?.some(report => isWithin(date, report)),
  );
  const beyond = [...reported.values()].flat().flatMap(report => lastRecorded(db, report));
  return [...onOpenDays, ...beyond.filter(({date}) => !period || isWithin(date, period))];
}

/** The work of a report's days that it takes, from the last recorded on, to make up what is beyond it. */
function lastRecorded(
  db: Database,
  {objectId: object, from, to, beyond}: ReturnType<typeof workOfReports>[number],
): UnbilledDay[] {
  if (beyond === 0) return [];
  let left = beyond;
  return db
    .select({date: outputs.work_date, total: outputs.total})
    .from(outputs)
    .where(and(isOpenWork, eq(outputs.object_id, object), between(outputs.work_date, from, to)))
    .orderBy(desc(outputs.created_at), desc(outputs.id))
    .all()
    .flatMap(({date, total}) => {
      const work = Math.min(left, total);
      left = kopecks(left - work);
      return work > 0 ? [{object, date, work}] : [];
    });
}

/** The work of the period that no report in force covers. */
export function workOutsideReportsIn(
  db: Database,
  inForce: readonly CountedReport[],
  period: Period,
): Money {
  return sumKopecks(unbilledDays(db, inForce, {period}).map(day => day.work));
}

export interface UnbilledPart {
  /** The sent report of these days, of which a new version would bill it; null where a new report would. */
  report: CountedReport | null;
  since: string;
  work: Money;
}

/** The days that the money doesn't pay for, the oldest being paid first. */
function unpaidDays(days: readonly UnbilledDay[], money: Money): readonly UnbilledDay[] {
  if (money === 0) return days;
  let left = money;
  return [...days]
    .sort((a, b) => (a.date < b.date ? -1 : 1))
    .flatMap(day => {
      const paid = Math.min(left, day.work);
      left -= paid;
      const work = kopecks(day.work - paid);
      // The rest of a round sum is no debt, and would make one of later days as old as itself.
      return paid === 0 || isWorthReminding(work) ? {...day, work} : [];
    });
}

/**
 * To which bills the unbilled work of the user's own objects belongs, by object. What customers have paid ahead, as
 * on the doorstep, is left out, and what a bill still charges from the day on which it stood before.
 */
export function unbilledParts(
  db: Database,
  objectIds: readonly string[],
  paidAhead: (objectId: string) => Money = () => 0,
): Map<string, UnbilledPart[]> {
  const inForce = readReportsInForce(db, objectIds);
  const ofObject = groupBy(inForce, report => report.objectId);
  const reportOf = ({object, date}: UnbilledDay) =>
    ofObject.get(object)?.find(report => isWithin(date, report)) ?? null;
  const reported = reportedWork(db, inForce);
  const days = groupBy(unbilledDays(db, inForce, {objectIds}, reported), day => day.object);
  const partsOf = (own: readonly UnbilledDay[]) =>
    Array.from(groupBy(own, reportOf), ([report, part]) => ({
      report,
      since: part.map(day => day.date).sort()[0]!,
      work: sumKopecks(part.map(day => day.work)),
    }));
  const stillCharged = (id: string) =>
    sumKopecks((reported.get(id) ?? []).map(report => report.unrecorded));
  return new Map(
    Array.from(days, ([id, own]) => [
      id,
      partsOf(unpaidDays(own, paidAhead(id) + stillCharged(id))),
    ]),
  );
}
