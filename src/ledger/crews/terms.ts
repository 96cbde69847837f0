import type {SQL, SQLWrapper} from 'drizzle-orm';
import {and, between, eq, sql, sum} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {jsonList} from '#/db/json-list';
import {isOneOf} from '#/db/one-of';
import {brigadeLabor, brigadeLinks, brigadeReports, teamDrafts, teamInbox} from '#/db/schema/team';
import type {Money, Period} from '#/domain';
import {kopecks, sumKopecks} from '#/domain';
import type {CrewEntity} from './links';
import {recordOrigins} from './origins';
import {LATEST_FIRST} from './revisions';

/** Who bears the cost of material a crew buys. */
export const MATERIAL_TERMS = ['compensate', 'member', 'given_only'] as const;
export type MaterialTerms = (typeof MATERIAL_TERMS)[number];

export function materialTerms(value: unknown): MaterialTerms {
  return MATERIAL_TERMS.find(terms => terms === value) ?? 'compensate';
}

/**
 * The spaces of owners who repay what is bought, by object: it stays with theirs. What a crew brings itself is its
 * own anywhere.
 */
export function repaidObjects(db: Database): Map<string | null | undefined, string> {
  const links = db.select().from(brigadeLinks).all();
  const repaid = links.filter(link => materialTerms(link.material_terms) !== 'member');
  return new Map(repaid.map(({object_id, space}) => [object_id, space]));
}

/** For queries: the terms that the server fixed for the record's request. */
export const fixedTerms = (entity: SQLWrapper | CrewEntity, recordId: SQLWrapper) => sql<
  string | null
>`(
  select case when json_valid(${teamDrafts.body})
    then json_extract(${teamDrafts.body}, '$.srv.material_terms') end
  from ${teamDrafts}
  where ${teamDrafts.record_entity} = ${entity} and ${teamDrafts.local_id} = ${recordId}
  order by ${LATEST_FIRST} limit 1)`;

/** Those of the owner's records that came of work for which the crew brings its own material. */
export function withCrewsMaterial(db: Database, recordIds: readonly string[]): Set<string> {
  const origins = recordOrigins(db, recordIds);
  const {request_id, view} = teamInbox;
  const requests = db
    .select({id: request_id, terms: sql<unknown>`${view} ->> 'material_terms'`})
    .from(teamInbox)
    .where(
      and(
        isOneOf(
          request_id,
          Array.from(origins.values(), origin => origin.request_id),
        ),
        sql`json_valid(${view})`,
      ),
    )
    .all();
  const ofMember = new Set(
    requests.flatMap(({id, terms}) => (materialTerms(terms) === 'member' ? id : [])),
  );
  return new Set(
    [...origins].flatMap(([id, origin]) => (ofMember.has(origin.request_id) ? id : [])),
  );
}

/**
 * Purchases that the owner pays back with the accepted crew reports behind these customer reports,
 * by customer report.
 */
export function reportTransits(db: Database, reportIds: readonly string[]): Map<string, Money> {
  const accepted = db
    .select({id: brigadeReports.report_id, lines: brigadeReports.lines})
    .from(brigadeReports)
    .where(and(isOneOf(brigadeReports.report_id, reportIds), eq(brigadeReports.status, 'accepted')))
    .all();
  return new Map(accepted.map(({id, lines}) => [id, transitOf(lines)]));
}

export function reportTransit(db: Database, reportId: string): Money {
  return reportTransits(db, [reportId]).get(reportId) ?? 0;
}

interface ReportLine {
  kind?: unknown;
  counted?: unknown;
  total?: unknown;
  material_terms?: unknown;
}

function transitOf(lines: string | null): Money {
  const repaid = (jsonList(lines) as (ReportLine | null)[]).filter(
    line =>
      line?.kind === 'purchase' &&
      line.counted === true &&
      materialTerms(line.material_terms) === 'compensate',
  );
  return sumKopecks(repaid.map(line => (typeof line?.total === 'number' ? line.total : 0)));
}

/** Labour owed to crews for accepted work on the object. */
export function laborOfObject(db: Database, objectId: string): Money {
  return laborOfObjects(db, [objectId]).get(objectId) ?? 0;
}

/** `laborOfObject` of many objects; those without any are absent. */
export const laborOfObjects = (db: Database, objectIds: readonly string[]): Map<string, Money> =>
  summedLabor(db, isOneOf(brigadeLabor.object_id, objectIds));

export const laborByObject = (db: Database, {from, to}: Period): Map<string, Money> =>
  summedLabor(db, between(brigadeLabor.labor_date, from, to));

function summedLabor(db: Database, which: SQL): Map<string, Money> {
  const owed = db
    .select({object: brigadeLabor.object_id, labor: sum(brigadeLabor.labor).mapWith(Number)})
    .from(brigadeLabor)
    .where(which)
    .groupBy(brigadeLabor.object_id)
    .all();
  return new Map(owed.map(({object, labor}) => [object, kopecks(labor)]));
}

export function laborOfPeriod(db: Database, period: Period): Money {
  return sumKopecks([...laborByObject(db, period).values()]);
}
