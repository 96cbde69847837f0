import {and, between, eq, isNotNull, isNull, notInArray, sql} from 'drizzle-orm';
import {expect} from 'vitest';
import type {Database} from '#/db/database';
import {objects, outputs} from '#/db/schema/ledger';
import {reportLines, reports} from '#/db/schema/records';
import {brigadeLinks} from '#/db/schema/team';
import type {Money, ReportLine} from '#/domain';
import {lineAmount, linesToStore, markAdjusted, overrideLinePrice, sumKopecks} from '#/domain';
import {createOutput} from '#/ledger/output/outputs';
import {listObjectPrice} from '#/ledger/prices/object-price-list';
import {getObjectFinance} from '#/ledger/objects/object-finance';
import {storedLines} from '#/ledger/bills/stored-lines';
import {reportDraft, startLines} from '#/reports/lines/draft-lines';
import {workRows} from '#/reports/lines/period-model';
import {changedReports} from '#/reports/lines/report-changes';
import type {Report} from '#/reports/records/records';
import {
  createReport,
  liveReport,
  reportSplitZones,
  saveDraft,
  saveSentEdits,
} from '#/reports/records/records';
import {acceptReport, sendReport, withdrawReport} from '#/reports/sending/sent-reports';
import type {openBooks} from './books';
import type {Dice} from './random-bookkeeping';

/** More than rounding makes of all lines of a report. */
const NOTICEABLE: Money = 200;

function undone<T>(db: Database, act: (tx: Database) => T): T {
  let result: T;
  const stop = new Error();
  try {
    db.transaction(tx => {
      result = act(tx);
      throw stop;
    });
  } catch (error) {
    if (error !== stop) throw error;
  }
  return result!;
}

/** Bills go out at any moment, as the books have them or with figures of the user's own. */
export function billing({db, deps}: ReturnType<typeof openBooks>, dice: Dice) {
  const ownSites = () => {
    const owners = db.select({id: brigadeLinks.object_id}).from(brigadeLinks);
    const isOwn = and(isNull(objects.deleted_at), notInArray(objects.id, owners));
    return db.select({id: objects.id}).from(objects).where(isOwn).all();
  };
  const reportsOf = (site: string) =>
    db
      .select()
      .from(reports)
      .where(and(eq(reports.object_id, site), isNull(reports.deleted_at)))
      .all();
  const begin = (site: string) =>
    createReport(db, site, period => startLines(db, site, period), deps);
  const periodOf = ({period_from: from, period_to: to}: Report) => ({from, to});

  /** As its screen would store it. */
  function linesOf(report: Report, change = (line: ReportLine) => line): ReportLine[] {
    const {id, object_id} = report;
    const rows = workRows(db, object_id, periodOf(report), {zones: reportSplitZones(report)});
    const draft = reportDraft(db, object_id, periodOf(report), rows, id);
    return linesToStore(draft.lines.map(change), draft.includeMaterials && dice.chance(0.9));
  }

  function typed(line: ReportLine): ReportLine {
    if (dice.chance(0.7)) return line;
    return dice.chance(0.5)
      ? markAdjusted({...line, qty_billed: dice.chance(0.3) ? 0 : dice.upTo(20)})
      : overrideLinePrice(line, dice.upTo(20_000));
  }

  function send(id: string): void {
    const report = liveReport(db, id);
    const content = {period: periodOf(report), lines: linesOf(report, typed)};
    sendReport(db, id, {...content, format: 'pdf', keepAccepted: dice.chance(0.5)}, deps);
    expect(changedReports(db, report.object_id, id)).toEqual([]);
  }

  /** The bills that the books would make otherwise, whether or not the customer has their last version. */
  const outdated = (site: string) => changedReports(db, site).filter(({isSaved}) => !isSaved);

  function saveByBooks({id, object_id}: Report): void {
    saveSentEdits(db, id, linesOf(liveReport(db, id)), deps);
    expect(outdated(object_id).map(change => change.id)).not.toContain(id);
  }

  /** The next thing done about a bill. */
  function next(): void {
    const site = dice.pick(ownSites()).id;
    const all = reportsOf(site);
    const draft = all.find(report => report.sent_at === null);
    if (draft) {
      const lines = linesOf(draft, typed);
      return dice.chance(0.5)
        ? saveDraft(db, draft.id, {period: periodOf(draft), lines}, deps)
        : send(draft.id);
    }
    if (all.length === 0 || dice.chance(0.4)) return void begin(site);
    const sent = dice.pick(all);
    dice.pick([
      () => send(sent.id),
      () => saveByBooks(sent),
      () => acceptReport(db, sent.id, deps),
      () => void withdrawReport(db, sent.id, deps),
    ])();
  }

  const workBetween = (site: string, from: string, to: string): Money =>
    db
      .select({work: sql<Money>`coalesce(sum(${outputs.total}), 0)`})
      .from(outputs)
      .where(
        and(
          eq(outputs.object_id, site),
          isNull(outputs.deleted_at),
          between(outputs.work_date, from, to),
        ),
      )
      .get()!.work;

  /** The recorded work that stands in the lines of each sent report. */
  const billedWork = (site: string) =>
    db
      .select({report: reports, line: reportLines})
      .from(reports)
      .innerJoin(reportLines, eq(reportLines.report_id, reports.id))
      .where(
        and(
          ...[eq(reports.object_id, site), isNull(reports.deleted_at), isNotNull(reports.sent_at)],
          ...[eq(reportLines.kind, 'work'), isNull(reportLines.deleted_at)],
        ),
      )
      .all()
      .map(({report, line: {qty_fact, qty_billed, price_fact}}) => ({
        report,
        amount: lineAmount(qty_fact, price_fact),
        charged: lineAmount(Math.min(qty_fact, qty_billed), price_fact),
      }));

  /** All work stands in one bill or is named as unbilled, and a bill that holds other work is, too. */
  function expectNamed(): void {
    for (const {id: site} of ownSites()) {
      const sent = reportsOf(site).filter(report => report.sent_at !== null);
      const changed = new Set(outdated(site).map(change => change.id));
      const billed = billedWork(site);
      const covered = sent.map(({id, period_from, period_to}) => {
        const lines = billed.filter(({report}) => report.id === id);
        const held = sumKopecks(lines.map(({amount}) => amount));
        const recorded = workBetween(site, period_from, period_to);
        if (!changed.has(id)) {
          expect(recorded - held).toBeLessThan(NOTICEABLE);
          // A part that was left out of the bill may go from the records unnoticed.
          const charged = sumKopecks(lines.map(line => line.charged));
          expect(charged - recorded).toBeLessThan(NOTICEABLE);
        }
        return Math.min(recorded, held);
      });
      const {earned, unbilled} = getObjectFinance(db, site);
      const apart = Math.abs(earned - sumKopecks(covered) - unbilled);
      expect(apart).toBeLessThan(NOTICEABLE * (1 + sent.length));
    }
  }

  /** Work that was taken off may be corrected or entered again later, and stays off. */
  const isBilledWhole = ({id}: Report) =>
    storedLines(db, id).every(line => line.kind !== 'work' || line.qty_billed > 0);

  /** Whatever is done on its days after a bill went out asks for a new version of it. */
  function expectLaterWorkNamed(): void {
    for (const {id: site} of ownSites()) {
      const changed = new Set(changedReports(db, site).map(change => change.id));
      const upToDate = reportsOf(site).filter(({id, sent_at}) => sent_at && !changed.has(id));
      for (const report of upToDate.filter(isBilledWhole)) {
        for (const {object_work_id} of listObjectPrice(db, site)) {
          const later = {object_id: site, work_date: report.period_to, writeoffs: []};
          const items = [{object_work_id, qty: 3, price: 100_00}];
          deps.at(new Date(Date.parse(deps.now()) + 1).toISOString());
          const named = undone(db, tx => {
            createOutput(tx, {...later, items}, deps);
            return changedReports(tx, site, report.id).length;
          });
          expect(named).toBe(1);
        }
      }
    }
  }

  /** Nothing is left to say once each reminder is followed. */
  function expectSettled(): void {
    for (const {id: site} of ownSites()) {
      // A bill that has risen may take the payment of a later one, whose prices then follow the books again.
      for (const _ of reportsOf(site)) for (const {id} of changedReports(db, site)) send(id);
      expect(changedReports(db, site)).toEqual([]);
    }
    expectNamed();
    expectLaterWorkNamed();
  }

  return {next, expectNamed, expectLaterWorkNamed, expectSettled};
}
