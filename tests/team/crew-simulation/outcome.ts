import {and, eq, inArray, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {trash} from '#/db/schema/records';
import {brigadeReports, teamDrafts} from '#/db/schema/team';
import {brigadePotential} from '#/ledger/crews/potential';
import {reserveOf} from '#/ledger/crews/reserve';
import {ACTIVE_REPORT_STATUSES, isAccepted, latestDraft} from '#/ledger/crews/revisions';
import {getObjectFinance} from '#/ledger/objects/object-finance';
import {placeQty} from '#/ledger/stock/places';
import {teamHasOutgoing} from '#/sync/capture/state';
import {correctedSince} from '#/team/owner/inbox/corrected-since';
import {brigadeMaterialId} from '#/team/member/handovers/given-materials';
import {brigadeObjectId} from '#/team/member/mirror/materialize';
import type {MemberReportLine} from '#/server/formats/team/crew-reports';
import type {OwnerRequest} from '#/server/formats/team/requests';
import type {ControlledStandIn} from '../../server/controls';
import type {Crew, Firm} from './actors';
import {OWN_DAY} from './actors';
import {recordsOf} from './member';

// What each side says in the end, in forms that can be laid beside each other.

export type Request = ReturnType<ControlledStandIn['crews']['requests']>[number];

export const sum = (values: readonly number[]) => values.reduce((a, b) => a + b, 0);

export const counts = (request: Request) => request.status === 'pending' || isAccepted(request);

const ENTITY = {work: 'outputs', purchase: 'purchases', writeoff: 'writeoffs'} as const;

export interface Content {
  entity: string;
  day: string;
  qty: number;
  /** What it uses of the material that the owner has given. */
  cable: number;
}

export function contentOf({kind, date, items, materials = []}: Request): Content {
  const cable = sum((kind === 'writeoff' ? items : materials).map(({qty}) => qty));
  return {entity: ENTITY[kind], day: date, qty: items[0]!.qty, cable};
}

/** A request as a report lists it. */
export function asBilled(
  request: Pick<OwnerRequest, 'id' | 'kind' | 'status' | 'date' | 'total'> & {
    lines: readonly {qty?: unknown}[];
  },
): MemberReportLine {
  const {id: request_id, kind, status, date, total} = request;
  const lines = request.lines.map(line => ({...line, qty: Number(line.qty)}));
  return {request_id, kind, status, date, lines, total: total ?? 0, counted: kind === 'work'};
}

/** Each crew's by itself, as the app asks: what one was paid too much evens out no work of another. */
export function correctedAmong(
  db: Database,
  requests: readonly (Parameters<typeof asBilled>[0] & {member_id: string})[],
): Set<string> {
  const crews = new Set(requests.map(request => request.member_id));
  const ofCrew = (id: string) => requests.filter(request => request.member_id === id);
  return new Set(
    [...crews].flatMap(id => [...correctedSince(db, ofCrew(id).map(asBilled)).keys()]),
  );
}

/** No crew sends half a metre of work, but the owner corrects it to one. */
export const isCorrected = ({entity, qty}: Content) =>
  entity === 'outputs' && !Number.isInteger(qty);

/** What `crewOwner` has bought before the story begins. */
const FIRST_CABLE = 4700_00;

/** Without the owner's own. */
export function standingRecords(db: Database, object: string): (Content & {id: string})[] {
  const live = sql`r.deleted_at IS NULL AND r.object_id = ${object}`;
  const qtyIn = (table: string, link: string) =>
    sql.raw(`(SELECT total(qty) FROM ${table} WHERE ${link} = r.id AND deleted_at IS NULL)`);
  return db
    .values<[string, string, string, number, number]>(
      sql`SELECT id, 'outputs', work_date, ${qtyIn('output_items', 'output_id')},
          ${qtyIn('writeoffs', 'output_id')} FROM outputs r WHERE ${live}
        UNION ALL SELECT id, 'purchases', doc_date, ${qtyIn('purchase_items', 'purchase_id')}, 0
          FROM purchases r WHERE ${live} AND doc_date <> ${OWN_DAY} AND total <> ${FIRST_CABLE}
        UNION ALL SELECT id, 'writeoffs', for_date, qty, qty
          FROM writeoffs r WHERE ${live} AND output_id IS NULL AND for_date <> ${OWN_DAY}`,
    )
    .map(([id, entity, day, qty, cable]) => ({id, entity, day, qty, cable}));
}

/** What the owner's cable on an object comes to by his records, and by his stock. */
export function ownersCable(db: Database, {materials: {cable}}: Firm, object: string) {
  const [[byRecords]] = db.values<[number]>(sql`SELECT
    (SELECT total(qty) FROM purchase_items i JOIN purchases p ON p.id = purchase_id
      WHERE material_id = ${cable} AND object_id = ${object})
    + (SELECT total(iif(to_object_id = ${object}, qty, -qty)) FROM stock_moves
      WHERE deleted_at IS NULL AND ${object} IN (from_object_id, to_object_id))
    - (SELECT total(qty) FROM writeoffs WHERE deleted_at IS NULL AND object_id = ${object}
      AND material_id = ${cable})`) as [[number]];
  return {byRecords, inStock: placeQty(db, cable, object).own};
}

/** The expenses in the owner's cash. */
export function paidByOwner(db: Database, {name}: Crew): number[] {
  const paid = db.values<[number]>(sql`SELECT amount FROM cash_ops
    WHERE deleted_at IS NULL AND category = 'brigade_payout' AND note = ${`Бригада «${name}»`}`);
  return paid.flat();
}

export function heldByOwnersBooks(db: Database, firm: Firm, crew: Crew, object: string): number {
  return reserveOf(db, object, firm.materials.cable, crew.id).own;
}

const WAITING = {
  _team_quarantine: '1',
  _team_applied: 'reported_at IS NULL',
  _team_handovers: `status IN ('queued', 'cancel_queued', 'failed') OR error IS NOT NULL`,
  _team_payouts: `status IN ('queued', 'cancel_queued') OR edit_pending`,
  // An edit that came after the acceptance stays on the phone as long as that stands, and says so.
  _team_drafts: `status = 'cancelling' OR (status = 'draft' AND NOT (
    coalesce(error, '') LIKE 'Заказчик уже принял прежнюю версию%' AND EXISTS (
      SELECT 1 FROM _team_drafts other WHERE other.record_id = _team_drafts.record_id
        AND other.status IN ('approved', 'applied'))))`,
  brigade_reports: `status IN ('queued', 'withdrawing')`,
  brigade_returns: `status = 'queued'`,
};

export function stuckRows(db: Database): unknown[] {
  const rows = Object.entries(WAITING).flatMap(([table, waits]) =>
    db.all<object>(sql.raw(`SELECT '${table}' AS queue, * FROM ${table} WHERE ${waits}`)),
  );
  return teamHasOutgoing(db) ? [...rows, 'the outbox'] : rows;
}

/** A member's books on one of the owner's objects. */
export function membersBooks(db: Database, firm: Firm, crew: Crew, object: string) {
  const {space, materials} = firm;
  const site = brigadeObjectId(space, object);
  const standing = standingRecords(db, site);
  const records = recordsOf(db, space, {...crew, objects: [object]}).map(({entity, id}) => {
    const {record_id, status} = latestDraft(db, entity, id)!;
    return {...standing.find(record => record.id === id)!, record_id, status};
  });
  const cable = placeQty(db, brigadeMaterialId(space, materials.cable), site);
  return {
    records,
    drafts: db.select().from(teamDrafts).all(),
    trash: db.select().from(trash).all(),
    finance: getObjectFinance(db, site),
    // A record that was rewritten beyond his stock of the owner's cable overdraws his own.
    cable: cable.customer + cable.own,
  };
}

/** What the member has earned on the object and with which records, and his reports that stand. */
export function membersAccount(db: Database, firm: Firm, crew: Crew, object: string) {
  const site = brigadeObjectId(firm.space, object);
  const {records, cable, finance} = membersBooks(db, firm, crew, object);
  return {
    records: records
      .map(({id: _, ...record}) => record)
      .sort((a, b) => (a.record_id! < b.record_id! ? -1 : 1)),
    reports: db
      .select()
      .from(brigadeReports)
      .where(
        and(
          eq(brigadeReports.object_id, site),
          inArray(brigadeReports.status, ACTIVE_REPORT_STATUSES),
        ),
      )
      .orderBy(brigadeReports.id)
      .all()
      .map(({id, status, total, period_from}) => ({id, status, total, period_from})),
    money: {...finance, potential: brigadePotential(db, site), cable},
  };
}
