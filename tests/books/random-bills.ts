import {and, isNull, notInArray} from 'drizzle-orm';
import {expect} from 'vitest';
import {objects} from '#/db/schema/ledger';
import {brigadeLinks} from '#/db/schema/team';
import type {Money, Quantity, ReportLine} from '#/domain';
import {groupBy, linesToStore, markAdjusted, overrideLinePrice, roundQty} from '#/domain';
import {reportDraft} from '#/reports/lines/draft-lines';
import {getReportModel} from '#/reports/lines/period-model';
import {getReportHead, reportForPeriod, saveDraft} from '#/reports/records/records';
import type {openBooks} from './books';
import type {Dice} from './random-bookkeeping';

const PERIOD = {from: '2026-02-01', to: '2026-03-02'};

interface Look {
  /** How much of what is recorded isn't billed. */
  left: Quantity;
  recorded: Quantity;
}

/** What was typed alike on all lines of a work or a material. */
interface Typed {
  price: Money | null;
  /** When the bill was stored; what is done beyond that is billed. */
  stored: Look;
  /** Only where less is recorded after all, less is left out. */
  last: Look;
  /** Work at a list price that is new since starts at that. */
  known: Money[];
}

const lookAt = (lines: readonly ReportLine[]): Look => ({
  left: roundQty(lines.reduce((sum, line) => sum + line.qty_fact - line.qty_billed, 0)),
  recorded: roundQty(lines.reduce((sum, line) => sum + line.qty_fact, 0)),
});

/** How much is still left out if all that went from the record since had been. */
const leastLeft = ({left, recorded}: Look, now: Quantity): Quantity =>
  roundQty(left - Math.max(0, recorded - now));

const subjectOf = ({stock = false, source_id}: ReportLine) => `${stock} ${source_id}`;

/** Drafts on which the user types prices and takes lines out, while the books go on. */
export function bills({db, deps}: ReturnType<typeof openBooks>, dice: Dice) {
  const typed = new Map<string, Map<string, Typed>>();

  function draftOf(site: string, id: string) {
    const {rows} = getReportModel(db, site, PERIOD, deps.now());
    return reportDraft(db, site, PERIOD, rows, id);
  }

  function type(): void {
    const owners = db.select({id: brigadeLinks.object_id}).from(brigadeLinks);
    const isOwn = and(isNull(objects.deleted_at), notInArray(objects.id, owners));
    const sites = db.select({id: objects.id}).from(objects).where(isOwn).all();
    const site = dice.pick(sites).id;
    const id = reportForPeriod(db, site, PERIOD, deps);
    const {lines, includeMaterials} = draftOf(site, id);
    if (lines.length === 0) return;
    const subject = subjectOf(dice.pick(lines));
    const own = lines.filter(line => subjectOf(line) === subject);
    const price = dice.chance(0.5) ? dice.upTo(20_000) : null;
    const part = dice.pick([0, 0.5]);
    const changed = lines.map(line => {
      if (!own.includes(line)) return line;
      return price === null
        ? markAdjusted({...line, qty_billed: roundQty(line.qty_fact * part)})
        : overrideLinePrice(line, price);
    });
    saveDraft(db, id, {period: PERIOD, lines: linesToStore(changed, includeMaterials)}, deps);

    const ofReport = typed.get(id) ?? new Map<string, Typed>();
    typed.set(id, ofReport);
    const before = ofReport.get(subject);
    const known = own.map(line => line.price_fact);
    ofReport.set(subject, {
      price: price ?? before?.price ?? null,
      stored: lookAt([]),
      last: lookAt([]),
      known,
    });
    // What is typed for work that is not there goes with the next saving.
    const stored = groupBy(changed, subjectOf);
    for (const [key, one] of ofReport) {
      const there = stored.get(key);
      if (!there) ofReport.delete(key);
      else one.stored = one.last = lookAt(there);
    }
  }

  function expectTyped(): void {
    for (const [id, ofReport] of typed) {
      const head = getReportHead(db, id);
      if (!head) continue;
      const {lines} = draftOf(head.object_id, id);
      for (const [subject, one] of ofReport) {
        const {price, stored, known, last} = one;
        const own = lines.filter(line => subjectOf(line) === subject);
        const {left, recorded} = (one.last = lookAt(own));
        expect(left).toBeLessThanOrEqual(stored.left);
        // Work can move to a room where it was not left out.
        if (own[0]?.kind === 'material') {
          // New material counted as left out while it stood in one line with what was deleted.
          const least = Math.min(leastLeft(last, recorded), leastLeft(stored, recorded));
          expect(left).toBeGreaterThanOrEqual(least);
        }
        for (const line of own) {
          const holds = line.kind === 'material' || known.includes(line.price_fact);
          if (price !== null && holds) expect(line).toMatchObject({price_billed: price});
        }
      }
    }
  }

  return {type, expectTyped, forget: () => typed.clear()};
}
