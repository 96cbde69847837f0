/*
 * Builds a member's books with a long row of accepted reports and then times the reads that have
 * to look past them. Every past report goes through the same path of work, report, queue and
 * acceptance, on days 30 apart. The last batch of work stays without a report, and its day is the
 * period that the composed report and the home figures ask for.
 */
import {eq} from 'drizzle-orm';
import {brigadeReports, teamDrafts} from '#/db/schema/team';
import {brigadePotential} from '#/ledger/crews/potential';
import {getHomeMoney} from '#/ledger/money/home-money';
import {getObjectFinance} from '#/ledger/objects/object-finance';
import {reportForPeriod, saveReport} from '#/reports/records/records';
import {brigadeReportWriter} from '#/reports/sending/sent-reports';
import {readHomeFigures} from '#/shell/home/home-figures';
import {composeBrigadeReport} from '#/team/member/reports/compose';
import {queueBrigadeReport} from '#/team/member/reports/queue';
import {openMemberBooks} from '../team/member-books';
import {quickest, timed} from './ledger/timing';

const ACCEPTED_REPORTS = 100;
const IN_EACH = 200;
const IN_THE_NEXT = 500;
const TODAY = '2026-03-10';

/** Times a member's next report on an object that he has billed for years. */
export function crewReport(): void {
  const {db, deps, site, work} = openMemberBooks();
  // Records the work on a single day, marks every draft as applied and returns that day as a
  // period, ready for a report.
  function workedOn(day: string, records: number) {
    for (let n = 0; n < records; n++) work(1, {work_date: day});
    db.update(teamDrafts).set({status: 'applied'}).where(eq(teamDrafts.status, 'draft')).run();
    return {from: day, to: day};
  }
  for (let ago = ACCEPTED_REPORTS; ago > 0; ago--) {
    // One step back from 2026-03-10 is 2026-02-08; a hundred steps are 3000 days, a little over
    // eight years. Going from the oldest to the newest creates the reports in the order of their
    // days.
    const day = new Date(Date.parse(TODAY) - ago * 30 * 86_400_000).toISOString().slice(0, 10);
    const id = reportForPeriod(db, site, workedOn(day, IN_EACH), deps);
    queueBrigadeReport(db, id, brigadeReportWriter, deps);
    saveReport(db, id, {accepted_at: deps.now()}, deps);
  }
  // Runs before the new work is recorded and takes in every report there is, so the reads meet
  // only accepted ones.
  db.update(brigadeReports).set({status: 'accepted'}).run();
  const period = workedOn(TODAY, IN_THE_NEXT);

  console.log(`after ${ACCEPTED_REPORTS} accepted reports of ${IN_EACH} records`);
  for (const [name, read] of Object.entries({
    [`a report of ${IN_THE_NEXT} (aim: 200)`]: () => composeBrigadeReport(db, site, period),
    potential: () => brigadePotential(db, site),
    'finance of the object': () => getObjectFinance(db, site),
    'money at home': () => getHomeMoney(db, period),
    'all figures at home': () => readHomeFigures(db, new Date(TODAY)),
  })) {
    const ms = quickest(() => timed(read));
    console.log(name.padEnd(32), `${ms.toFixed(1)} ms`.padStart(10));
  }
}
