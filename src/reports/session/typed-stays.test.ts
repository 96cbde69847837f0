/*
 * Checks that prices and quantities typed on a report survive later changes to the records beneath
 * it. Each story works on its own set of books through a small bill helper, which makes the report
 * at the first visit and opens a new desk for every later one. Edits go through the desk, while
 * purchases, outputs and write-offs are changed in the ledger behind its back. A last visit then
 * shows what the lines became and which typed values were dropped with a note. The later tests
 * look at totals, line identity and the life of those notes.
 */
import {expect, test} from 'vitest';
import {reportLines} from '#/db/schema/records';
import type {ReportLine} from '#/domain';
import {markAdjusted, overrideLinePrice} from '#/domain';
import {getPurchaseForEdit, updatePurchase} from '#/ledger/buying/purchase-edits';
import {getOutputForEdit, updateOutput} from '#/ledger/output/output-edits';
import {setObjectWorkPrice} from '#/ledger/prices/object-price-list';
import {getMaterialOrThrow, updateMaterial} from '#/ledger/stock/materials';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {addWork} from '#/reports/editor/line-changes';
import {addPeriodWork} from '#/reports/lines/additions';
import {startLines} from '#/reports/lines/draft-lines';
import {droppedNotes} from '#/reports/lines/dropped-notes';
import {billedLines} from '#/reports/lines/edited-lines';
import {continueDraft, createReport, getReportHead, openDraft} from '#/reports/records/records';
import {sendAndAccept} from '#/reports/sending/sent-reports';
import {openReportBooks} from '../../../tests/books/report-books';
import {quietScreen} from '../../../tests/books/report-screen';
import type {ReportDesk} from './task-runner';
import {openReportDesk} from './task-runner';
import {billedModel} from './transitions';

/** 3 panels at 1 000 ₽, and whatever a story adds to them. */
function openBill() {
  // Amounts are in kopecks, so 1_000_00 is 1 000 ₽ and the panels alone come to 3_000_00.
  const books = openReportBooks();
  const {db, deps, site, material, buy, priced, work} = books;
  work(priced('Щит', 1_000_00), 3);
  let id = '';

  /** A visit to the screen of the report, which is made at the first. */
  function visit(act: (desk: ReportDesk) => void = () => {}): ReportDesk {
    // Made once and kept in id, so the order of calls in a story matters: records booked before
    // the first visit are there when the report starts, later ones have to be picked up by a
    // report that already exists.
    id ||= createReport(db, site, period => startLines(db, site, period), deps);
    const desk = openReportDesk(db, {objectId: site, id}, deps, quietScreen());
    act(desk);
    desk.tell({type: 'leaving'});
    return desk;
  }

  const edit = (name: string, change: (line: ReportLine) => ReportLine, zone?: string) =>
    visit(desk => {
      const {lines} = desk.session();
      // Without a zone the edit reaches every line of that name, in all rooms.
      const isMeant = (line: ReportLine) => line.name === name && (!zone || line.zone === zone);
      // A name that matches nothing would leave the lines as they were, and the story would go on
      // without its edit; this stops it there.
      expect(lines.some(isMeant)).toBe(true);
      const changed = lines.map(line => (isMeant(line) ? {...line, ...change(line)} : line));
      desk.tell({type: 'linesEdited', lines: changed});
    });

  return {
    ...books,
    visit,
    price: (name: string, price: number, zone?: string) =>
      edit(name, line => overrideLinePrice(line, price), zone),
    qty: (name: string, qty_billed: number, zone?: string) =>
      edit(name, line => markAdjusted({...line, qty_billed}), zone),
    /** Bought for the warehouse and used on the object. */
    used: (name: string, qty: number, price: number) => {
      const id = material({name});
      // Twice the used quantity is bought, so stock remains for a later writeOff. With 10 used of
      // 20 at 100 ₽, 10 are left; buying 10 more at 200 ₽ makes the cost (1 000 + 2 000) / 20 =
      // 150 ₽.
      const purchase = buy(id, qty * 2, price);
      const writeOff = (more: number) =>
        createManualWriteoff(
          db,
          {material_id: id, qty: more, object_id: site, for_date: '2026-03-10'},
          deps,
        );
      writeOff(qty);
      return {id, purchase, writeOff};
    },
    correct: (purchaseId: string, price: number) => {
      const {purchase, items, photos} = getPurchaseForEdit(db, purchaseId)!;
      // Every item of the purchase gets the same price; the other fields are handed back as they
      // were read, since the update takes the whole purchase.
      const corrected = items.map(item => ({...item, price}));
      updatePurchase(db, purchaseId, {...purchase, items: corrected, photo_uris: photos}, deps);
    },
    change: (outputId: string, change: {note?: string; price?: number}) => {
      const {output, items, writeoffs} = getOutputForEdit(db, outputId)!;
      // A price left out falls back to that of the first item, so a change of note alone keeps it.
      // The rest of the change, here the note, is laid over the output itself.
      const {price = items[0]!.price, ...place} = change;
      const priced = items.map(({object_work_id, qty}) => ({object_work_id, qty, price}));
      updateOutput(db, outputId, {...output, ...place, items: priced, writeoffs}, deps);
    },
    send: () => {
      // The visit comes first, so that the lines sent and the period read from the head belong to
      // a report that exists and has met the latest records.
      const desk = visit();
      const lines = billedLines(desk.session());
      const {period_from: from, period_to: to} = getReportHead(db, id)!;
      sendAndAccept(db, id, {period: {from, to}, lines, format: 'pdf'}, deps);
    },
    // Needs an earlier visit, because id is filled there.
    head: () => getReportHead(db, id)!,
  };
}

type Bill = ReturnType<typeof openBill>;

/**
 * Each story has the end of the test title, the steps, and what the last visit must show: the
 * lines in order, then the notes. Prices in these texts are in roubles.
 */
const STORIES: [string, (bill: Bill) => void, string[]][] = [
  [
    'receipts are corrected after a bill was accepted',
    ({used, price, send, correct}) => {
      const [cable, pipe] = [used('Кабель', 10, 100_00), used('Гофра', 20, 50_00)];
      price('Кабель', 80_00);
      price('Гофра', 60_00);
      send();
      // The costs move to 102 ₽ and 51 ₽ after acceptance, yet the bill must still show the typed
      // 80 and 60.
      correct(cable.purchase, 102_00);
      correct(pipe.purchase, 51_00);
    },
    ['Щит 3 × 1000', 'Кабель 10 × 80', 'Гофра 20 × 60'],
  ],
  [
    'the same material is bought dearer',
    ({used, price, buy}) => {
      const cable = used('Кабель', 10, 100_00);
      price('Кабель', 150_00);
      // The new purchase lifts the average cost to 150 ₽, so the 5 written off next get a line of
      // their own beside the 10 already billed.
      buy(cable.id, 10, 200_00);
      cable.writeOff(5);
    },
    ['Щит 3 × 1000', 'Кабель 10 × 150', 'Кабель 5 × 150'],
  ],
  [
    'material that was taken off is bought dearer and used again',
    ({used, qty, buy}) => {
      used('Гофра', 1, 50_00);
      const cable = used('Кабель', 10, 100_00);
      // Zero keeps the line on the report as taken off. The 5 used later must not revive it: they
      // come as a separate line, with a note.
      qty('Кабель', 0);
      buy(cable.id, 10, 200_00);
      cable.writeOff(5);
    },
    [
      ...['Щит 3 × 1000', 'Гофра 1 × 50', 'Кабель 0 × 100', 'Кабель 5 × 150'],
      '«Кабель»: строка была убрана из отчёта, но теперь за его дни записано ещё 5 м, и это в отчёт вошло. Проверьте объёмы.',
    ],
  ],
  [
    'work that was taken off is done in another room, too',
    ({priced, work, qty}) => {
      const socket = priced('Розетка', 350_00);
      work(socket, 10, '2026-03-10', {note: 'Кухня'});
      qty('Розетка', 0);
      work(socket, 5, '2026-03-11', {note: 'Зал'});
    },
    [
      ...['Кухня: Розетка 0 × 350', 'Зал: Розетка 5 × 350', 'Без зоны: Щит 3 × 1000'],
      '«Розетка»: строка была убрана из отчёта, но теперь за его дни записано ещё 5 шт, и это в отчёт вошло. Проверьте объёмы.',
    ],
  ],
  [
    'it was rounded up, and the draft goes on a week later',
    ({db, deps, site, priced, work, qty}) => {
      const laying = priced('Прокладка', 100_00, 'м');
      work(laying, 97);
      // 97 m were recorded and 100 typed. The 150 m added in April go on top of the typed figure,
      // giving 250 rather than the recorded 247, and the note names both amounts.
      qty('Прокладка', 100);
      deps.at('2026-04-12T09:00:00.000Z');
      work(laying, 150, '2026-04-12');
      continueDraft(db, openDraft(db, site, '2026-04-12')!.id, deps);
    },
    [
      ...['Щит 3 × 1000', 'Прокладка 250 × 100'],
      '«Прокладка»: в отчёте было 100 м, а теперь в нём 250 м. Проверьте объёмы.',
    ],
  ],
  [
    'a room is renamed',
    ({priced, work, price, change}) => {
      const socket = priced('Розетка', 350_00);
      const [kitchen] = ['Кухня', 'Зал'].map(note => work(socket, 10, '2026-03-10', {note}));
      price('Розетка', 500_00, 'Кухня');
      // Only the kitchen's output is renamed, so its typed 500 ₽ must move to the new room while
      // the other room stays at 350.
      change(kitchen!, {note: 'Столовая'});
    },
    ['Зал: Розетка 10 × 350', 'Столовая: Розетка 10 × 500', 'Без зоны: Щит 3 × 1000'],
  ],
  [
    'material is switched off, and on again on another day',
    ({used, price, qty, visit}) => {
      for (const name of ['Кабель', 'Гофра', 'Клипса']) used(name, 10, 100_00);
      price('Кабель', 80_00);
      qty('Гофра', 0);
      // Off and on happen in separate visits, so the typed 80 ₽ and the zero have to come back
      // through a newly opened desk.
      visit(desk => desk.tell({type: 'materialsSwitched', on: false}));
      visit(desk => desk.tell({type: 'materialsSwitched', on: true}));
    },
    ['Щит 3 × 1000', 'Кабель 10 × 80', 'Гофра 0 × 100', 'Клипса 10 × 100'],
  ],
  [
    'recorded work gets another price, though a typed quantity goes',
    ({priced, work, price, qty, change}) => {
      const outputs = ['Розетка', 'Лампа', 'Люстра'].map(name => work(priced(name, 350_00), 10));
      price('Розетка', 500_00);
      qty('Лампа', 8);
      qty('Люстра', 0);
      // All three outputs go from 350 to 400 ₽. The typed price of 500 stays and so does the zero,
      // but the typed 8 gives way to the recorded 10 and is reported in a note.
      for (const output of outputs) change(output, {price: 400_00});
    },
    [
      ...['Щит 3 × 1000', 'Розетка 10 × 500', 'Лампа 10 × 400', 'Люстра 0 × 400'],
      '«Лампа»: строки отчёта изменились, поэтому прежний объём 8 шт снят. Проверьте объёмы.',
    ],
  ],
  [
    'more work is done, which starts at a new list price',
    ({db, deps, priced, work, price}) => {
      const socket = priced('Розетка', 350_00);
      work(socket, 10);
      price('Розетка', 500_00);
      // The list price changes between the two bookings: the first 10 keep the typed 500 ₽, and
      // the next 5 start at 400 on their own line.
      setObjectWorkPrice(db, socket, 400_00, deps);
      work(socket, 5);
    },
    ['Щит 3 × 1000', 'Розетка 10 × 500', 'Розетка 5 × 400'],
  ],
  [
    'its draft was forgotten, and goes on a week later',
    ({db, deps, site, priced, work, price}) => {
      price('Щит', 900_00);
      deps.at('2026-04-12T09:00:00.000Z');
      work(priced('Розетка', 350_00), 2, '2026-04-12');
      continueDraft(db, openDraft(db, site, '2026-04-12')!.id, deps);
    },
    ['Щит 3 × 900', 'Розетка 2 × 350'],
  ],
  [
    'another card has the same name and price',
    ({used, qty}) => {
      used('Гофра', 1, 50_00);
      used('Кабель', 10, 100_00);
      qty('Кабель', 0);
      // This call makes a second material card with the same name. Its 5 stand apart from the line
      // taken off, and no note is expected, unlike when the same card is used again.
      used('Кабель', 5, 100_00);
    },
    ['Щит 3 × 1000', 'Гофра 1 × 50', 'Кабель 0 × 100', 'Кабель 5 × 100'],
  ],
  [
    'an older version has stored it, and the material gets another name and cost',
    ({db, deps, used, price, qty, correct}) => {
      const [cable, pipe] = [used('Кабель', 10, 100_00), used('Гофра', 10, 50_00)];
      price('Кабель', 150_00);
      qty('Гофра', 8);
      // Clears the source on every stored line, so typed values must find their records again
      // without it, even after the rename and the new costs below.
      db.update(reportLines).set({source_id: null}).run();
      const card = getMaterialOrThrow(db, cable.id);
      updateMaterial(db, cable.id, {...card, name: 'Провод'}, deps);
      for (const {purchase} of [cable, pipe]) correct(purchase, 102_00);
    },
    ['Щит 3 × 1000', 'Провод 10 × 150', 'Гофра 8 × 102'],
  ],
  [
    'the rooms are put together, or is named',
    ({priced, work, price, qty, visit}) => {
      const [socket, lamp, lustre] = ['Розетка', 'Лампа', 'Люстра'].map(name =>
        priced(name, 350_00),
      );
      for (const note of ['Кухня', 'Зал']) {
        for (const id of [socket!, lamp!, lustre!]) work(id, 5, '2026-03-10', {note});
      }
      // Joining the rooms sets 500 ₽ against 350 for one work, so the typed price is dropped with
      // a note. The 300 ₽ was typed in both rooms and stays, and quantities add up: 5 + 0 = 5.
      price('Розетка', 500_00, 'Кухня');
      price('Лампа', 300_00);
      qty('Люстра', 0, 'Зал');
      visit(desk => desk.tell({type: 'zonesSwitched', on: false}));
    },
    [
      ...['Щит 3 × 1000', 'Розетка 10 × 350', 'Лампа 10 × 300', 'Люстра 5 × 350'],
      '«Розетка»: строки отчёта изменились, поэтому своя цена 500 ₽ снята. Проверьте цены.',
    ],
  ],
];

const shown = ({zone, name, qty_billed, price_billed}: ReportLine) =>
  `${zone ? `${zone}: ` : ''}${name} ${qty_billed} × ${price_billed / 100}`;

test.each(STORIES)('what was typed on a bill holds when %s', (_, story, expected) => {
  const bill = openBill();
  story(bill);
  const {lines, dropped} = bill.visit().session();
  // Notes contain no-break spaces; they become plain ones so that the expected texts can be typed
  // normally.
  const notes = droppedNotes(dropped).map(note => note.replaceAll('\u00a0', ' '));
  expect([...lines.map(shown), ...notes]).toEqual(expected);
});

test.each<[string, string | undefined, string[], string[]]>([
  [
    'a second one',
    'Зал',
    ['Зал: Розетка 0 × 350', 'Кухня: Розетка 3 × 350'],
    ['Без зоны: Щит 3 × 1000'],
  ],
  [
    'the only one',
    undefined,
    ['Без зоны: Розетка 0 × 350', 'Кухня: Розетка 3 × 350'],
    ['Без зоны: Щит 3 × 1000'],
  ],
])(
  'work added for another room, %s, takes nothing with it that was taken off',
  (_, note, ...expected) => {
    const {site, priced, work, qty, visit, db, deps} = openBill();
    const socket = priced('Розетка', 350_00);
    work(socket, 4, '2026-03-10', {note});
    qty('Розетка', 0);
    const desk = visit(({session, tell}) => {
      const {basis} = session();
      const added = {
        objectId: site,
        period: basis!.period,
        objectWorkId: socket,
        qty: 3,
        markupPct: 0,
      };
      // The work is booked in the ledger first, and the line that comes back is then added to the
      // lines on screen, so the next merge meets it in both places.
      const line = addPeriodWork(db, {...added, note: 'Кухня', zones: basis!.zones}, deps);
      tell({type: 'linesEdited', lines: addWork(session().lines, line)});
    });
    // Compares the desk still in hand with one newly opened. Both must give 3 × 1 000 + 3 × 350 =
    // 4 050 ₽, before and after a reload, so the added work counts once and the line taken off
    // stays at zero.
    const bill = () => [billedModel(desk.session())!.total, billedModel(visit().session())!.total];
    expect(bill()).toEqual([4_050_00, 4_050_00]);
    desk.reload();
    expect(bill()).toEqual([4_050_00, 4_050_00]);
    // Sorted on both sides, so the order of lines plays no part here.
    expect(visit().session().lines.map(shown).sort()).toEqual(expected.flat().sort());
  },
);

test('hidden material is stored, and neither billed nor counted', () => {
  const {used, price, visit, head} = openBill();
  used('Кабель', 10, 100_00);
  price('Кабель', 150_00);
  // The cable adds 10 × 100 to the cost and 10 × 150 to the bill, on top of 3 000 ₽ for the
  // panels; once hidden it must leave both totals.
  expect(head()).toMatchObject({total_fact: 4_000_00, total_billed: 4_500_00});
  const {session} = visit(desk => desk.tell({type: 'materialsSwitched', on: false}));
  expect(head()).toMatchObject({total_fact: 3_000_00, total_billed: 3_000_00});
  expect(billedModel(session())).toMatchObject({rows: [{name: 'Щит'}], total: 3_000_00});
});

test('a line that is being typed in keeps its place when its cost changes meanwhile', () => {
  const {used, correct, visit} = openBill();
  const cable = used('Кабель', 10, 100_00);
  used('Гофра', 20, 50_00);
  visit(desk => {
    const [panel, line, pipe] = desk.session().lines;
    const typed = overrideLinePrice(line!, 80_00);
    desk.tell({type: 'linesEdited', lines: [panel!, typed, pipe!]});
    // The cost changes while the desk is open, and reload brings it in. The same uid must remain
    // in the same position, with the new cost beside the typed price.
    correct(cable.purchase, 102_00);
    desk.reload();
    expect(desk.session().lines).toMatchObject([
      {uid: panel!.uid},
      {uid: line!.uid, price_fact: 102_00, price_billed: 80_00},
      {uid: pipe!.uid},
    ]);
  });
});

test('what was said of a line is settled once the user changes that', () => {
  const {priced, work, qty, visit} = openBill();
  const socket = priced('Розетка', 350_00);
  work(socket, 10);
  qty('Розетка', 0);
  work(socket, 5);
  visit(desk => {
    const told = () => desk.session().dropped.length;
    expect(told()).toBe(1);
    const change = (name: string, qty_billed: number) =>
      desk.tell({
        type: 'linesEdited',
        lines: desk
          .session()
          .lines.map(line => (line.name === name ? markAdjusted({...line, qty_billed}) : line)),
      });
    // Editing another line leaves the note standing; only a change to the line it speaks of
    // settles it, even when the quantity typed is zero again.
    change('Щит', 2);
    expect(told()).toBe(1);
    change('Розетка', 0);
    expect(told()).toBe(0);
  });
});
