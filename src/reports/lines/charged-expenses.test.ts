/*
 * Plays out random days of spending, mistyping, correcting and billing, and checks that the bills
 * in the end charge exactly what was spent under each name. The true sums go into a map as soon as
 * money is spent, while the books may hold a wrong or doubled entry until its slip is put right.
 * Bills and new versions go out in between, so a correction may come before or after the bill that
 * it concerns. Once the days are over, the remaining slips are mended and the last bills sent, and
 * only then are the two totals compared.
 */
import {expect, it} from 'vitest';
import {dayFrom, extraLine, sumKopecks} from '#/domain';
import {createCashOp, deleteCashOp, getCashOp, updateCashOp} from '#/ledger/money/cash';
import {storedLines} from '#/ledger/bills/stored-lines';
import {liveReport, nextReportPeriod, saveSentEdits, sentPeriods} from '#/reports/records/records';
import {saveSentReport} from '#/reports/sending/sent-reports';
import {diceOf} from '../../../tests/books/random-bookkeeping';
import {openReportBooks} from '../../../tests/books/report-books';
import {unbilledExpenses} from './expenses';
import {changedReports, linesAnew} from './report-changes';

const DAYS = 12;

/** Two weeks in which he types what he spends with slips, and puts them right whichever bills have gone out by then. */
function liveThrough(seed: number) {
  const dice = diceOf(seed);
  const {db, deps, site} = openReportBooks();
  const story: string[] = [];
  const slips: (() => void)[] = [];
  const spent = new Map<string, number>(['Парковка', 'Доставка'].map(name => [name, 0]));
  let minutes = 0;
  let today = '2026-03-01';

  // Each step moves the clock on by a minute, because charges are matched to expenses by when
  // these were entered and deleted. It has to be called before the change that it tells of.
  function tell(what: string) {
    minutes += 1;
    deps.at(new Date(Date.parse(`${today}T09:00:00.000Z`) + minutes * 60_000).toISOString());
    story.push(`${today} ${what}`);
  }

  function spend() {
    const note = dice.pick([...spent.keys()]);
    const amount = (1 + dice.upTo(8)) * 1_000_00;
    const op_date = dayFrom(today, -dice.upTo(3));
    const op = {kind: 'out', category: 'other', note, amount, op_date, object_id: site} as const;
    // The right amount counts at once, even if another is typed below; the slip brings the books
    // in line later.
    spent.set(note, spent.get(note)! + amount);
    // Half of the picks are right, the others a digit off: 3 000 ₽ goes in as 30 000 ₽ or 300 ₽.
    const typed = dice.pick([amount, amount, amount * 10, amount / 10]);
    tell(`${note} ${typed / 100} of ${op_date}`);
    const id = createCashOp(db, {...op, amount: typed}, deps);
    if (typed !== amount) {
      slips.push(() => {
        tell(`${note} ${typed / 100} put right to ${amount / 100}`);
        updateCashOp(db, id, {...getCashOp(db, id), amount}, deps);
      });
    } else if (dice.chance(0.3)) {
      const twice = createCashOp(db, op, deps);
      // Either of the two may go, so the one deleted can be the one that a bill already stands
      // for, and the other has to take its place.
      slips.push(() => {
        tell(`${note} ${typed / 100} was there twice`);
        deleteCashOp(db, dice.pick([id, twice]), deps);
      });
    }
  }

  function sendNewVersions() {
    for (const {id, inReport, now} of changedReports(db, site)) {
      if (inReport === now) continue;
      tell(`new version: ${inReport / 100}, now ${now / 100}`);
      saveSentEdits(db, id, linesAnew(db, liveReport(db, id)), deps);
    }
  }

  function bill() {
    const period = nextReportPeriod(db, site, today);
    if (!period) return;
    const offered = unbilledExpenses(db, site, period, []).flat();
    tell(`bill: ${offered.map(({name, amount}) => `${name} ${amount / 100}`).join(', ')}`);
    const charges = offered.map(({name, amount}) => extraLine(name, 'усл', 1, amount));
    // The fixed line keeps a bill from being empty when no expense is offered. Its name isn't
    // among those spent on, so it stays out of the comparison.
    const lines = [extraLine('Выезд', 'усл', 1, 100_00), ...charges];
    saveSentReport(db, {objectId: site, period, lines, format: 'pdf'}, deps);
  }

  // Taking the slip out of the list keeps it from being run twice; with none left, nothing is
  // called.
  const mend = () => slips.splice(dice.upTo(slips.length), 1)[0]?.();
  for (let day = 0; day < DAYS; day++) {
    for (const act of [spend, spend, mend, sendNewVersions, bill]) if (dice.chance(0.5)) act();
    today = dayFrom(today, 1);
    minutes = 0;
  }
  for (const slip of slips) slip();
  // Sent bills are first brought up to date, then the rest is billed, and whatever that changed in
  // the earlier ones is sent once more.
  for (const act of [sendNewVersions, bill, sendNewVersions]) act();
  const lines = sentPeriods(db, site).flatMap(({id}) => storedLines(db, id));
  const billed = (name: string) =>
    sumKopecks(lines.flatMap(line => (line.name === name ? line.price_billed : [])));
  return {story, spent: [...spent], billed: [...spent.keys()].map(name => [name, billed(name)])};
}

it.each([1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15])(
  'charges what was spent, no more and no less: seed %i',
  seed => {
    const {story, spent, billed} = liveThrough(seed);
    expect(billed, story.join('\n')).toEqual(spent);
  },
);
