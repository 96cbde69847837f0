/*
 * Extends a working crew member with purchases and with reports that pass between him and the
 * owner. A report begins as a local record for a period, is queued for sending, and is then
 * accepted or returned by the owner through the team's side of the server. Queueing sends nothing
 * by itself.
 */
import type {Period} from '#/domain';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {getObjectFinance} from '#/ledger/objects/object-finance';
import {createMaterial} from '#/ledger/stock/materials';
import {getReportHead, reportForPeriod} from '#/reports/records/records';
import {brigadeReportWriter} from '#/reports/sending/sent-reports';
import {queueBrigadeReport, withdrawBrigadeReport} from '#/team/member/reports/queue';
import {currentBrigadeReport} from '#/team/member/reports/report-rows';
import {workingMember} from './member-books';

/** Days of March 2026. */
export function march(from: number, to: number): Period {
  // Padded to two digits: `march(1, 10)` runs from 2026-03-01 to 2026-03-10.
  const day = (n: number) => `2026-03-${String(n).padStart(2, '0')}`;
  return {from: day(from), to: day(to)};
}

export type BillingMember = Awaited<ReturnType<typeof billingMember>>;

/** `workingMember`, who also buys conduit and reports to the owner. */
export async function billingMember() {
  const crew = await workingMember();
  const {db, deps, site, owner, space} = crew;
  const material_id = createMaterial(db, {name: 'Гофра', unit: 'м', is_consumable: false}, deps);

  function buy(price: number): void {
    // Always 3 units, so `buy(100)` costs 300. The date, 9 March, falls within a draft's default
    // period.
    const items = [{material_id, qty: 3, price}];
    createManualPurchase(db, {doc_date: '2026-03-09', object_id: site, items}, deps);
  }

  /** A local report, with what either side can do with it. */
  function draft(period = march(1, 10)) {
    const id = reportForPeriod(db, site, period, deps);
    // Read afresh at each call. The owner's side goes by this row's id, not by the local `id`, so
    // a report must be queued before it can be accepted or returned.
    const row = () => currentBrigadeReport(db, id)!;
    return {
      id,
      row,
      head: () => getReportHead(db, id)!,
      queue: () => queueBrigadeReport(db, id, brigadeReportWriter, deps),
      withdraw: () => withdrawBrigadeReport(db, id, deps),
      accept: () => owner.team.acceptReport(space, row().id),
      sendBack: (reason: string) => owner.team.returnReport(space, row().id, reason),
    };
  }

  /** All that is entered reaches the owner, and a report of it is queued. */
  async function queued(period?: Period) {
    // The pass comes first, so the entries are with the owner before a report of them is drawn up.
    await crew.pass();
    const report = draft(period);
    report.queue();
    return report;
  }

  return {...crew, material_id, buy, draft, queued, finance: () => getObjectFinance(db, site)};
}
