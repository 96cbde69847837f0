import type {SQL} from 'drizzle-orm';
import {and, between, eq, isNull, sql, sum} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {jsonList} from '#/db/json-list';
import {isOneOf} from '#/db/one-of';
import {outputs, writeoffs} from '#/db/schema/ledger';
import {brigadeLabor, brigadeLinks, brigadeReports, teamDrafts, teamInbox} from '#/db/schema/team';
import {storedJson} from '#/db/stored-json';
import type {Money, Period} from '#/domain';
import {kopecks, sumKopecks} from '#/domain';
import {brigadeLink} from './links';
import {recordOrigins} from './origins';
import {LATEST_FIRST, latestDraft} from './revisions';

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

/** The terms the server fixed for the record's request, else those of the object. */
export function recordTerms(
  db: Database,
  entity: 'outputs' | 'writeoffs',
  recordId: string,
  objectId: string,
): MaterialTerms {
  const fixed = fixedTerms(latestDraft(db, entity, recordId)?.body);
  return materialTerms(fixed ?? brigadeLink(db, objectId)?.material_terms);
}

function fixedTerms(body: string | undefined): string | null {
  const draft = storedJson(body) as {srv?: {material_terms?: unknown} | null} | null;
  const terms = draft?.srv?.material_terms;
  return typeof terms === 'string' && terms !== '' ? terms : null;
}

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

/** What a write-off on an owner's object costs the crew member himself. */
export function writeoffOwnCost(
  db: Database,
  writeoff: {id: string; output_id: string | null; cost: number},
  objectId: string,
): number {
  const terms = writeoff.output_id
    ? recordTerms(db, 'outputs', writeoff.output_id, objectId)
    : recordTerms(db, 'writeoffs', writeoff.id, objectId);
  return terms === 'compensate' ? 0 : writeoff.cost;
}

/** `fixedTerms` of the request behind a write-off or its output, read by the database. */
const fixedTermsOfWriteoff = sql<string | null>`(
  select case when json_valid(${teamDrafts.body})
    then json_extract(${teamDrafts.body}, '$.srv.material_terms') end
  from ${teamDrafts}
  where ${teamDrafts.record_entity} = iif(${writeoffs.output_id} is null, 'writeoffs', 'outputs')
    and ${teamDrafts.local_id} = coalesce(${writeoffs.output_id}, ${writeoffs.id})
  order by ${LATEST_FIRST} limit 1)`;

/** The sum of `writeoffOwnCost` on each of these objects that is an owner's. */
export function writeoffOwnCosts(
  db: Database,
  objectIds: readonly string[],
  which?: SQL,
): Map<string, Money> {
  const costs = db
    .select({
      object: brigadeLinks.object_id,
      terms: brigadeLinks.material_terms,
      fixed: fixedTermsOfWriteoff,
      cost: sum(writeoffs.cost).mapWith(Number),
    })
    .from(writeoffs)
    .innerJoin(brigadeLinks, eq(brigadeLinks.object_id, writeoffs.object_id))
    .leftJoin(outputs, eq(outputs.id, writeoffs.output_id))
    .where(
      and(
        isOneOf(writeoffs.object_id, objectIds),
        isNull(writeoffs.deleted_at),
        isNull(outputs.deleted_at),
        which,
      ),
    )
    .groupBy(brigadeLinks.object_id, fixedTermsOfWriteoff)
    .all();
  const own = new Map<string, Money>();
  for (const {object, terms, fixed, cost} of costs) {
    if (materialTerms(fixed || terms) === 'compensate') continue;
    own.set(object, kopecks((own.get(object) ?? 0) + cost));
  }
  return own;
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
