/*
 * Follows a supply charge of ten percent from its form into a draft, a sent report and the list of
 * reports. The helpers share one report id, which `begin` sets, so it has to run before a desk is
 * opened or a report is sent. Each `open` starts a new desk on the database, and `bills` does so
 * too, so edits must be saved before it can see them.
 */
import {expect, it} from 'vitest';
import {seedShippedContent} from '#/content/shipped';
import {overrideLinePrice, percentOfMaterial} from '#/domain';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {startLines} from '#/reports/lines/draft-lines';
import {billedLines, materialsBilled} from '#/reports/lines/edited-lines';
import {listObjectReports} from '#/reports/list/object-reports';
import {createReport, getReportHead} from '#/reports/records/records';
import {sendReport} from '#/reports/sending/sent-reports';
import {openReportDesk} from '#/reports/session/task-runner';
import {openReportBooks} from '../../../tests/books/report-books';
import {quietScreen} from '../../../tests/books/report-screen';
import {extraForm, readExtra} from './extra-form';
import {listExtraChoices, rememberExtra} from './extras';
import {addLine, replaceLine} from './line-changes';

/**
 * Has to equal the name in the shipped content, because the choice is looked up by it.
 */
const SUPPLY = 'Закупка и доставка материалов';

/** Reports on material alone, whose supply the customer pays with a tenth of it. */
function openBills() {
  const {db, deps, site, material, buy} = openReportBooks('2026-03-10T09:00:00.000Z');
  seedShippedContent(db, deps);
  const cable = material();
  // 1000 units at 1000 ₽ each, so every unit used adds 1000 ₽ of material and 100 ₽ of supply.
  buy(cable, 1_000, 1_000_00);
  let id = '';
  const open = () => openReportDesk(db, {objectId: site, id}, deps, quietScreen());
  return {
    open,
    use: (qty: number, for_date: string) =>
      createManualWriteoff(db, {material_id: cable, qty, object_id: site, for_date}, deps),
    begin: (day: string) => {
      deps.at(`${day}T09:00:00.000Z`);
      id = createReport(db, site, period => startLines(db, site, period), deps);
    },
    // Without a price the form keeps its percent; a typed price turns the charge into a fixed sum.
    addSupply: (price?: string) => {
      const desk = open();
      const choice = listExtraChoices(db).find(({name}) => name === SUPPLY)!;
      const form = extraForm(choice, materialsBilled(desk.session()));
      const line = readExtra(price === undefined ? form : {...form, price})!;
      const {name, unit, price_billed} = line;
      const percent = percentOfMaterial(line);
      rememberExtra(db, {name, unit, price: price_billed, percent}, deps);
      desk.tell({type: 'linesEdited', lines: addLine(desk.session().lines, line)});
      // The edit lives only in this desk's session until it is saved, and the desk is dropped
      // here.
      desk.saveNow();
    },
    send: () => {
      const {period_from: from, period_to: to} = getReportHead(db, id)!;
      const lines = billedLines(open().session());
      sendReport(db, id, {period: {from, to}, lines, format: 'pdf'}, deps);
    },
    /** What the supply costs on the report's screen, and the whole bill in the list. */
    bills: () => {
      // The price comes from the lines as billed, where the percent is already worked out on the
      // current material.
      const supply = billedLines(open().session()).find(({name}) => name === SUPPLY);
      return [supply?.price_billed, listObjectReports(db, site).find(own => own.id === id)?.billed];
    },
  };
}

it('a charge in percent follows the material, in a draft and from one report to the next', () => {
  const {use, begin, addSupply, send, bills} = openBills();
  use(5, '2026-03-09');
  begin('2026-03-10');
  addSupply();
  expect(bills()).toEqual([500_00, 5_500_00]);
  use(1, '2026-03-10');
  // One more unit in the report's days makes 6000 ₽ of material, so the supply rises to 600 ₽
  // without the charge being touched.
  expect(bills()).toEqual([600_00, 6_600_00]);
  send();

  use(100, '2026-04-09');
  begin('2026-04-10');
  addSupply();
  // The new report takes the percent and not the last sum: a tenth of 100000 ₽ is 10000 ₽.
  expect(bills()).toEqual([10_000_00, 110_000_00]);
});

it('a charge in percent follows what is edited on the screen, until its own price is typed', () => {
  const {use, begin, addSupply, open, bills} = openBills();
  use(5, '2026-03-09');
  begin('2026-03-10');
  addSupply();
  // One desk stays open through the edits, so the charge has to follow the session before anything
  // is saved.
  const desk = open();
  const now = () => billedLines(desk.session());
  const edit = (name: string, price: number) => {
    const line = now().find(own => own.name === name)!;
    const lines = replaceLine(desk.session().lines, overrideLinePrice(line, price));
    desk.tell({type: 'linesEdited', lines});
  };
  edit('Кабель', 2_000_00);
  // 5 units at 2000 ₽ are 10000 ₽, and a tenth of that is 1000 ₽.
  expect(now().map(line => line.price_billed)).toEqual([2_000_00, 1_000_00]);
  desk.tell({type: 'materialsSwitched', on: false});
  // With materials switched off only the supply is left, and a tenth of nothing is 0.
  expect(now().map(line => line.price_billed)).toEqual([0]);
  desk.tell({type: 'materialsSwitched', on: true});
  edit(SUPPLY, 700_00);
  desk.saveNow();
  use(5, '2026-03-10');
  // The typed 700 ₽ no longer moves, while the cable's own price applies to the new units too: 10
  // at 2000 ₽ and 700 ₽ make 20700 ₽.
  expect(bills()).toEqual([700_00, 20_700_00]);
});

it('a sum typed in place of the percent stays, and the percent is offered again', () => {
  const {use, begin, addSupply, bills} = openBills();
  use(5, '2026-03-09');
  begin('2026-03-10');
  addSupply('700');
  use(5, '2026-03-10');
  // The material grows to 10000 ₽, where a percent would give 1000 ₽, but the typed 700 ₽ stays.
  expect(bills()).toEqual([700_00, 10_700_00]);
});
