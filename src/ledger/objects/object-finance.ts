/*
 * Works out what objects have earned, cost, billed and are still owed. Sums are read for all
 * requested objects together, and then each object's figures are put together in memory from the
 * resulting maps. Owners' objects, found through brigadeObjectIds, take another path at the end:
 * only the material the crew member bears himself counts there, and the debt is worked out
 * differently. A single object goes through the same path as many, so both give the same figures.
 */
import {and, eq, isNotNull, isNull, sql} from 'drizzle-orm';
import type {SQLiteColumn} from 'drizzle-orm/sqlite-core';
import type {Database} from '#/db/database';
import {isNonzero} from '#/db/nonzero';
import {isOneOf} from '#/db/one-of';
import {materialUses, outputs, writeoffs} from '#/db/schema/ledger';
import {unindexed} from '#/db/unindexed';
import type {BilledObjectFinance, BilledReport, Money} from '#/domain';
import {
  billedBreakdown,
  brigadeObjectFinance,
  debtAfterWork,
  mayBeSpent,
  financeByReports,
  kopecks,
  mapById,
  objectFinance,
  reportsInForce,
  sentTotal,
  sumKopecks,
} from '#/domain';
import {workByObject} from '#/ledger/bills/billed-work';
import {billedReportsByObject, liveObjectIds} from '#/ledger/bills/billing';
import {addedByBills} from '#/ledger/bills/material-lines';
import {brigadeObjectIds} from '#/ledger/crews/links';
import {writeoffOwnCosts} from '#/ledger/crews/own-material';
import {debtAfterAccess} from '#/ledger/crews/potential';
import {laborOfObjects, reportTransits} from '#/ledger/crews/terms';
import {readSums} from '#/ledger/money/by-object';
import {receivedByObject} from '#/ledger/money/cash';

type ReportsByObject = ReadonlyMap<string, readonly BilledReport[]>;

/**
 * The result has an entry for every id asked for, even if nothing is booked on it, so the lookup
 * can't miss.
 */
export function getObjectFinance(db: Database, objectId: string): BilledObjectFinance {
  return getObjectsFinance(db, [objectId]).get(objectId)!;
}

/** From so many objects on, it is quicker to add up all there are than to look up each. */
const MANY_OBJECTS = 100;

/** `getObjectFinance` of these objects, or of all live ones, in a few queries altogether. */
export function getObjectsFinance(
  db: Database,
  objectIds: readonly string[] = liveObjectIds(db),
): Map<string, BilledObjectFinance> {
  // Undefined means no filter: with 100 ids or more the sums cover other objects too, and the map
  // built at the end picks out those asked for. An empty list stays a filter.
  const only = objectIds.length < MANY_OBJECTS ? objectIds : undefined;
  const reports = billedReportsByObject(db, only);
  const inForce = objectIds.flatMap(id => reportsInForce(reports.get(id) ?? []));
  const contents = mapById(inForce);
  const work = workByObject(db, inForce, objectIds, contents);
  const received = receivedByObject(db, only);
  const ofOwners = [...brigadeObjectIds(db)];
  const sumsOn = (
    ids: readonly string[] | undefined,
    table: typeof outputs | typeof writeoffs | typeof materialUses,
    amount: SQLiteColumn,
  ) => readSums(db, table, amount, and(ids && isOneOf(table.object_id, ids), isNonzero(amount)));
  // On owners' objects the earnings are the plain sum of outputs, which takes the place of the
  // recorded work below.
  const earnedThere = sumsOn(ofOwners, outputs, outputs.total);
  const writtenOff = sumsOn(only, writeoffs, writeoffs.cost);
  // The sum of write-offs still includes those of deleted outputs, so they are taken off again.
  // With 9,000 and a cancelled 100 live, 9,100 less 100 leaves 9,000.
  const cancelled = writeoffsOfDeletedOutputs(db, only);
  const used = sumsOn(only, materialUses, materialUses.cost);
  const labor = laborOfObjects(db, objectIds);
  const crewMaterial = ownMaterialOnCrewObjects(db, objectIds, reports);

  const financeOf = (id: string): BilledObjectFinance => {
    // Relies on workByObject returning an entry for every id in objectIds.
    const {recorded, unbilled: notReported, unrecorded} = work.get(id)!;
    const useCost = used.get(id) ?? 0;
    const laborCost = labor.get(id) ?? 0;
    // Each list holds one ready sum instead of single rows. The breakdown gets no outputs for the
    // same reason: notReported and unrecorded come from the work already read.
    const finance = financeByReports(
      objectFinance(
        [earnedThere.get(id) ?? recorded],
        [(writtenOff.get(id) ?? 0) - (cancelled.get(id) ?? 0), useCost],
        [{kind: 'in', category: 'customer_payment', amount: received.get(id) ?? 0}],
        laborCost,
      ),
      {...billedBreakdown([], reports.get(id) ?? []), notReported, unrecorded},
    );
    const ownMaterial = crewMaterial.get(id);
    // Undefined means the object is not an owner's. A crew object without costs has 0, so testing
    // for a falsy value would send it down the wrong path.
    if (ownMaterial === undefined) {
      if (!mayBeSpent(finance.debt, finance.unbilled)) return finance;
      const added = addedByBills(db, id, reportsInForce(reports.get(id) ?? []), finance.unbilled);
      return {...finance, debt: debtAfterWork(finance.debt, added), addedByBills: added};
    }
    // The write-offs already in the finance are replaced by what the crew member bears, with the
    // uses added here because ownMaterial leaves them out.
    const ofCrew = brigadeObjectFinance(finance, sumKopecks([ownMaterial, useCost]), laborCost);
    const owed = kopecks(sentTotal(finance.billedParts) - finance.received);
    return {...ofCrew, debt: debtAfterAccess(db, id, owed)};
  };
  return new Map(objectIds.map(id => [id, financeOf(id)]));
}

/**
 * Live write-offs whose output is deleted cost the object nothing. Few outputs are, so it is
 * cheaper to start from them than to look up the output of every write-off.
 */
function writeoffsOfDeletedOutputs(db: Database, only?: readonly string[]): Map<string, Money> {
  // In SQLite a cross join keeps the order of its tables, so the deleted outputs are read first
  // and their write-offs looked up from them. Objects without any are absent from the result, and
  // the caller takes them as 0.
  const sums = db
    .select({object: outputs.object_id, total: sql<Money>`sum(${writeoffs.cost})`})
    .from(outputs)
    .crossJoin(writeoffs)
    .where(
      and(
        only && isOneOf(outputs.object_id, only),
        isNotNull(outputs.deleted_at),
        eq(writeoffs.output_id, outputs.id),
        isNull(writeoffs.deleted_at),
      ),
    )
    .groupBy(unindexed(outputs.object_id))
    .all();
  return new Map(sums.map(sum => [sum.object, sum.total]));
}

/** What a crew member bears himself on owners' objects, uses of reusable material aside. */
function ownMaterialOnCrewObjects(
  db: Database,
  objectIds: readonly string[],
  reports: ReportsByObject,
): Map<string, Money> {
  const links = brigadeObjectIds(db);
  const crewObjects = objectIds.filter(id => links.has(id));
  if (crewObjects.length === 0) return new Map();
  const reportsOf = (id: string) => (reports.get(id) ?? []).map(report => report.id);
  const writtenOff = writeoffOwnCosts(db, crewObjects);
  const transits = reportTransits(db, crewObjects.flatMap(reportsOf));
  // Adds to the member's own write-offs what passes through him in the object's reports: 1,030 and
  // 60,000 make 61,030.
  const ownMaterial = (id: string) =>
    sumKopecks([
      writtenOff.get(id) ?? 0,
      ...reportsOf(id).map(report => transits.get(report) ?? 0),
    ]);
  // Every crew object gets an entry, even one of 0, since its presence is what marks the object as
  // an owner's.
  return new Map(crewObjects.map(id => [id, ownMaterial(id)]));
}
