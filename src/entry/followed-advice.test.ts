/*
 * Checks that the app's advice can be followed to its end. A case sets up a site in fresh books,
 * picks one piece of advice by its title, does what the screen behind it would do, then compares
 * stock and money and expects the advice to be gone. openSite provides the books with short
 * actions on them, and follow plays the user. Further cases hold situations in which the app must
 * stay silent, and some trace a longer chain of events.
 */
import {expect, it, test} from 'vitest';
import {auditFindings} from '#/assistant/audit/audit-data';
import {splitFindings, targetRoute} from '#/assistant/audit/findings';
import type {Period} from '#/domain';
import {formatDate, linesToStore, parseRubles, parseRuDate, reportTotals, roundQty} from '#/domain';
import {addBuyItem, listOpenBuy} from '#/ledger/buying/buy-list';
import {readDismissed} from '#/ledger/dismissed-findings';
import {createCashOp, updateCashOp} from '#/ledger/money/cash';
import {getObjectFinance} from '#/ledger/objects/object-finance';
import {setObjectStatus} from '#/ledger/objects/objects';
import {saveManualDraft} from '#/ledger/output/output-drafts';
import {deleteOutput} from '#/ledger/output/output-edits';
import {upsertNorm} from '#/ledger/prices/norms';
import {objectWorksByIds} from '#/ledger/prices/object-price-list';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {collectInsights} from '#/notify/insights';
import {startLines} from '#/reports/lines/draft-lines';
import {createReport, getReportHead} from '#/reports/records/records';
import {sendReport} from '#/reports/sending/sent-reports';
import {filledOutput} from '../../tests/books/filled-output';
import {openReportBooks} from '../../tests/books/report-books';
import {openCash} from './cash/open-cash';
import {leftBehind, whatWaits} from './object/what-waits';
import {openOutput} from './output/open-output';
import type {OutputEntry} from './output/output-state';
import {draftOf, emptyEntry} from './output/output-state';
import {postOutput} from './output/post-output';
import {purchaseInput, purchaseLines} from './purchase/purchase-form';
import {openPurchase, savePurchase} from './purchase/purchase-record';
import {bookLying, readLying} from './writeoff/open-writeoff';
import {allUsed, readWriteoff, usedLines} from './writeoff/writeoff-form';

/**
 * Work is done on DAY unless a case says otherwise, and the books open on TODAY, 26 days later.
 * BILLED spans both, so figures sees what was booked on either.
 */
const [DAY, TODAY] = ['2026-03-10', '2026-04-05'];
const BILLED = {from: '2026-03-01', to: TODAY};

/** Laying pipe costs 200 ₽ a metre and takes a metre of it, of which 100 m at 60 ₽ lie in the warehouse. */
function openSite() {
  const books = openReportBooks(`${TODAY}T09:00:00.000Z`);
  const {db, deps, site, material, buy, priced, work} = books;
  const pipe = material({name: 'Труба'});
  buy(pipe, 100, 60_00);
  const line = priced('Прокладка трубы', 200_00, 'м');
  // The norm is set by the cases that need it and not by openSite, since with one the app begins
  // to miss material in work. It belongs to the work type, so the price-list line is first
  // resolved to its type.
  const setNorm = () => {
    const {work_type_id} = objectWorksByIds(db, [line])[0]!;
    upsertNorm(db, {work_type_id, material_id: pipe, qty_per_unit: 1}, deps);
  };
  // Goes the way of the output form: opens it, lays the typed values over the starting ones and
  // posts. The merge is shallow, so a typed qty replaces the whole table of quantities and must
  // carry along those to be kept.
  const post = (params: Record<string, string>, typed: Partial<OutputEntry>) => {
    const opened = openOutput(db, params, TODAY)!;
    const state = {...opened.start, entry: {...opened.start.entry, ...typed}};
    if (opened.mode === 'new') saveManualDraft(db, site, draftOf(state.entry), deps);
    postOutput(db, opened, filledOutput(db, opened, state), deps);
  };
  const bill = () => {
    // No period is given, so it is read back from the stored report. The lines are then worked out
    // for that same period before sending.
    const id = createReport(db, site, period => startLines(db, site, period), deps);
    const {period_from: from, period_to: to} = getReportHead(db, id)!;
    const lines = startLines(db, site, {from, to});
    sendReport(db, id, {period: {from, to}, lines, format: 'pdf'}, deps);
  };
  // Unlike bill, this fixes the period and may leave the material out of what the customer is
  // asked to pay.
  const send = (period: Period, withMaterial = true) => {
    const lines = linesToStore(startLines(db, site, period), withMaterial);
    const id = createReport(db, site, () => lines, deps, period);
    sendReport(db, id, {period, lines, format: 'pdf'}, deps);
  };
  const pay = (amount: number) => {
    const payment = {kind: 'in', category: 'customer_payment', op_date: TODAY} as const;
    createCashOp(db, {...payment, amount, object_id: site}, deps);
  };
  return {
    ...books,
    ...{pipe, line, setNorm, post, bill, send, pay},
    lay: (qty: number, input = {}) => work(line, qty, DAY, input),
    spend: (qty: number, for_date = DAY) =>
      createManualWriteoff(db, {material_id: pipe, qty, object_id: site, for_date}, deps),
    wish: (qty: number) =>
      addBuyItem(db, {name: '', material_id: pipe, qty, object_id: site, who: 'self'}, deps),
    close: () => setObjectStatus(db, site, 'done', deps),
    /** All that the app advises, with the way it leads; what is said before closing stands there afterwards. */
    advice: () =>
      distinct([
        ...splitFindings(auditFindings(db), readDismissed(db)).visible.map(({finding}) => ({
          title: finding.title,
          way: finding.target && targetRoute(finding.target),
        })),
        ...whatWaits(db, site, TODAY).map(({text, way}) => ({title: text, way: way.route})),
        ...leftBehind(db, TODAY).map(({note, route}) => ({title: note, way: route})),
        ...collectInsights(db, new Date(`${TODAY}T09:00:00Z`)).map(({title}) => ({
          title,
          way: null,
        })),
      ]),
    /** In metres and roubles. */
    figures: () => {
      // The finance's billed sum serves as revenue because it counts posted work before any
      // report: 24 m at 200 ₽ give 4800 with nothing sent.
      const {billed, debt} = getObjectFinance(db, site);
      // Works out a report over the whole of BILLED, whether or not one was sent before. It shows
      // what such a bill would come to, not what remains to be billed.
      const next = reportTotals(startLines(db, site, BILLED)).billed;
      return {
        stock: books.card(pipe)[0],
        revenue: billed / 100,
        bill: next / 100,
        debt: debt / 100,
      };
    },
  };
}

function distinct<Advice extends {title: string}>(advice: readonly Advice[]): Advice[] {
  // The same title from two sources counts once. A Map keeps the first position but the last
  // value, so the way of the later source wins.
  return [...new Map(advice.map(given => [given.title, given])).values()];
}

type Site = ReturnType<typeof openSite>;
type Way = {pathname: string; params: Record<string, string>};

/** Does on the screen what it is there for. */
function follow(site: Site, {pathname, params}: Way): void {
  const {db, deps} = site;
  // A route without a case throws, so advice that leads to an unexpected screen fails instead of
  // passing with nothing done.
  switch (pathname) {
    case '/output/new': {
      // Whoever is told that a material is missing switches its line on.
      const missed = params.editId ? {woOff: {[site.pipe]: false}} : {};
      // Quantities already in the form win over the default 24 because they are spread last: a
      // draft of 39 m is posted as 39.
      const {qty} = openOutput(db, params, TODAY)!.start.entry;
      return site.post(params, {...missed, qty: {[site.line]: '24', ...qty}});
    }
    case '/cash/new': {
      const opened = openCash(db, params.editId!);
      if ('refusal' in opened) throw new Error(opened.refusal);
      const {edited, start} = opened;
      const {billed, received} = getObjectFinance(db, site.site);
      // Lowers the payment by what was overpaid: 13 400 ₽ received against 2000 ₽ billed leaves 13
      // 400 − 11 400 = 2000 ₽, and the debt becomes zero.
      const amount = parseRubles(start.amount)! - (received - billed);
      updateCashOp(db, edited!.id, {...edited!, amount}, deps);
      return;
    }
    case '/buy/edit': {
      const opened = openPurchase(db, {buyId: params.id}, TODAY)!;
      // A wish carries no price, so one is typed as the user would type it, in roubles and as
      // text.
      const entry = {...opened.start, lines: opened.start.lines.map(it => ({...it, price: '60'}))};
      const items = purchaseLines(entry.lines, false)!;
      const input = purchaseInput(entry, {items, docDate: TODAY, fromCustomer: false});
      savePurchase(db, opened, input, deps);
      return;
    }
    case '/writeoff/new': {
      const {place, date, lines} = readLying(db, params.lying!, params.date)(TODAY)!.start;
      // The form must open with nothing marked as used; marking is the user's decision, and
      // allUsed then makes it for all the lines.
      expect(usedLines(lines)).toEqual([]);
      const writeoffs = usedLines(allUsed(lines)).map(line =>
        readWriteoff({...line, place: place!}, parseRuDate(date))!,
      );
      bookLying(db, writeoffs, deps);
      return;
    }
    case '/report/[objectId]':
      return site.bill();
    default:
      throw new Error(`Nothing is done on ${pathname}`);
  }
}

interface Case {
  /**
   * Brings the site into the state that calls for the advice; the order of its steps is part of
   * the case.
   */
  happens: (site: Site) => void;
  advice: RegExp;
  /** Before, where following it changes anything, and after. */
  before: Partial<ReturnType<Site['figures']>>;
  /**
   * Figures left out are not compared, since toMatchObject looks at the listed ones alone.
   */
  after: Partial<ReturnType<Site['figures']>>;
}

test.each<[string, Case]>([
  [
    'material written off by hand, its work forgotten',
    {
      // 24 m at 60 ₽ make a bill of 1440. Posting the work adds 24 × 200 = 4800, while the stock
      // stays at 76: despite the norm, the pipe is not taken a second time.
      happens: site => (site.setNorm(), site.spend(24)),
      advice: /^Списание без выработки/,
      before: {stock: 76, revenue: 0, bill: 1440},
      after: {stock: 76, revenue: 4800, bill: 6240},
    },
  ],
  [
    'work forgotten between two days that have theirs',
    {
      // The neighbouring days each use their own 10 m, so 44 m are gone and 56 remain. The bill is
      // 20 × 200 + 44 × 60 = 6640, and the forgotten 24 m of work raise it by 4800.
      happens: site => {
        const writeoffs = [{material_id: site.pipe, qty: 10}];
        for (const work_date of ['2026-03-09', '2026-03-11']) site.lay(10, {work_date, writeoffs});
        site.spend(24);
      },
      advice: /^Списание без выработки/,
      before: {stock: 56, revenue: 4000, bill: 6640},
      after: {stock: 56, revenue: 8800, bill: 11_440},
    },
  ],
  [
    'work whose material was left out',
    {
      // Switching the material on takes 42 m from the stock and adds 42 × 60 = 2520 to the bill of
      // 8400.
      happens: site => (site.setNorm(), site.lay(42)),
      advice: /^Выработка без списания/,
      before: {stock: 100, revenue: 8400, bill: 8400},
      after: {stock: 58, revenue: 8400, bill: 10_920},
    },
  ],
  [
    'a customer who has paid more than he was billed',
    {
      happens: site => (site.lay(10), site.bill(), site.pay(13_400_00), site.close()),
      advice: /заказчик переплатил/,
      before: {revenue: 2000, debt: -11_400},
      after: {revenue: 2000, debt: 0},
    },
  ],
  [
    'an advance that covers the work, and only some of the material',
    {
      // Nothing has been billed, so the debt is 0 despite the advance. The report asks for 2000 +
      // 1440 = 3440, of which 2500 are paid and 940 remain. The pattern also matches overpayment,
      // so that advice must not appear beside this one.
      happens: site => (site.lay(10), site.spend(24), site.pay(2500_00), site.close()),
      advice: /^Заказчику не выставлено: работы на 2\s000\s₽, материал на 1\s440\s₽|переплатил/,
      before: {debt: 0},
      after: {debt: 940},
    },
  ],
  [
    'material bought for the object and used up by work without a norm',
    {
      // The 20 m bought for the object are not billed until they are written off: stock falls from
      // 120 to 100 and the bill grows by 20 × 60 = 1200.
      happens: site => (site.buy(site.pipe, 20, 60_00, site.site), site.lay(20)),
      advice: /^На объекте лежит материал на 1\s200\s₽/,
      before: {stock: 120, revenue: 4000, bill: 4000},
      after: {stock: 100, revenue: 4000, bill: 5200},
    },
  ],
  [
    'material that lies on after the work is billed',
    {
      happens: site => {
        site.buy(site.pipe, 20, 60_00, site.site);
        site.lay(20);
        site.send({from: DAY, to: DAY});
      },
      // Its day has no work, and none was forgotten.
      advice: /^На объекте лежит материал на 1\s200\s₽|^Списание без выработки/,
      before: {stock: 120, revenue: 4000, bill: 4000},
      after: {stock: 100, revenue: 4000, bill: 5200},
    },
  ],
  [
    'material that lies on after a bill that asks for none',
    {
      // Of the 40 m bought, 20 are written off with the work and 20 lie on. The bill stays at 20 ×
      // 200 = 4000 before and after, so a report that asked for no material is not followed by one
      // that does.
      happens: site => {
        site.buy(site.pipe, 40, 60_00, site.site);
        site.lay(20, {writeoffs: [{material_id: site.pipe, qty: 20}]});
        site.send(BILLED, false);
        // Moves the clock on an hour, so that what follows is booked later than the report.
        site.deps.at(`${TODAY}T10:00:00.000Z`);
      },
      advice: /^На объекте лежит материал на 1\s200\s₽|^Списание без|^Заказчику не выставлено/,
      before: {stock: 120, bill: 4000, debt: 4000},
      after: {stock: 100, bill: 4000, debt: 4000},
    },
  ],
  [
    'a wish for an object that is done',
    {
      // Buying adds 20 m to the stock but neither revenue nor a bill, since nothing has been used.
      happens: site => (site.wish(20), site.close()),
      advice: /^Купить: Труба 20/,
      before: {stock: 100},
      after: {stock: 120, revenue: 0, bill: 0},
    },
  ],
  [
    'a day that was typed and not posted on an object that is done',
    {
      // The draft is saved before the object is closed and must still be postable afterwards: 39 ×
      // 200 = 7800. Without a norm it takes no pipe, so the stock stays at 100.
      happens: site => {
        const entry = {...emptyEntry(formatDate(DAY)), qty: {[site.line]: '39'}};
        saveManualDraft(site.db, site.site, draftOf(entry), site.deps);
        site.close();
      },
      advice: /^Есть непроведённая выработка \(1\) на 7\s800\s₽/,
      before: {revenue: 0},
      after: {revenue: 7800, bill: 7800, stock: 100},
    },
  ],
  [
    'work that was never billed on an object that is done',
    {
      // Work counts as revenue at once, but becomes a debt when the report is sent.
      happens: site => (site.lay(10), site.close()),
      advice: /^Заказчику не выставлено: работы на 2\s000\s₽/,
      before: {revenue: 2000, debt: 0},
      after: {revenue: 2000, debt: 2000},
    },
  ],
])('who follows the advice on %s has it done', (_, {happens, advice, before, after}) => {
  const site = openSite();
  happens(site);
  expect(site.figures()).toMatchObject(before);
  const [given, ...others] = site.advice().filter(({title}) => advice.test(title));
  // One problem must give one piece of advice; if two matched, a user who followed both might book
  // the same thing twice.
  expect(others).toEqual([]);
  follow(site, given!.way as Way);
  expect(site.figures()).toMatchObject(after);
  // The advice is gathered anew from the changed books, so it has to vanish through what was done.
  expect(site.advice().filter(({title}) => advice.test(title))).toEqual([]);
});

// The payments match the bills to the kopeck where a debt would otherwise be advised: 42 m of work
// and pipe come to 8400 + 2520 = 10 920 ₽. The last case leaves 40 kopecks open, as 10.002 m cost
// 2000.40 ₽, and that must not count as a debt.
test.each<[string, (site: Site) => void]>([
  [
    'the material of work was written off by hand',
    s => (s.setNorm(), s.lay(42), s.spend(42), s.bill(), s.pay(10_920_00)),
  ],
  ...['2026-03-09', '2026-03-11'].map((day): [string, (site: Site) => void] => [
    `the material of work was written off by hand on ${day}, beside its day`,
    s => (s.setNorm(), s.lay(42), s.spend(42, day), s.bill(), s.pay(10_920_00)),
  ]),
  [
    'a norm is newer than the work',
    s => {
      s.lay(42);
      s.bill();
      s.pay(8400_00);
      // The norm has to be later than the work, so the clock moves before it is set; otherwise
      // both would bear the same moment.
      s.deps.at('2026-04-05T10:00:00.000Z');
      s.setNorm();
    },
  ],
  [
    'the form of the work was saved without the material that its norm asks for',
    s => {
      s.setNorm();
      // Here true leaves the pipe out on purpose. The work goes through the form instead of lay,
      // so that this choice is recorded and the missing material is no longer asked for.
      const typed = {qty: {[s.line]: '42'}, woOff: {[s.pipe]: true}};
      s.post({objectId: s.site, workDate: DAY}, typed);
      s.bill();
      s.pay(8400_00);
    },
  ],
  ['a job was paid on the spot', s => (s.lay(10), s.pay(2000_00), s.close())],
  ['a bill was paid in whole roubles', s => (s.lay(10.002), s.bill(), s.pay(2000_00), s.close())],
])('nothing is advised where %s', (_, happens) => {
  const site = openSite();
  happens(site);
  expect(site.advice()).toEqual([]);
  // advice leaves out dismissed findings, so this makes sure that the silence does not come from a
  // dismissal.
  expect(readDismissed(site.db)).toEqual([]);
});

it('asks for no forgotten work once that of a day on which the app had material written off has moved', () => {
  const site = openSite();
  const {db, deps} = site;
  site.buy(site.pipe, 20, 60_00, site.site);
  const work = site.lay(20, {work_date: TODAY});
  follow(site, site.advice().find(({title}) => title.startsWith('На объекте лежит'))!.way as Way);
  // Deleting the work stands for moving it: the write-off of the lying material remains, on a day
  // without work. The whole list is compared below, so advice about forgotten work would fail the
  // test.
  deleteOutput(db, work, deps);
  const titles = site.advice().map(({title}) => title);
  expect(titles).toEqual([expect.stringMatching(/^Заказчику не выставлено/)]);
});

it('misses no material in earlier work once what lay there was written off, unless that was another', () => {
  const site = openSite();
  site.setNorm();
  site.buy(site.pipe, 20, 60_00, site.site);
  site.lay(20);
  site.lay(1, {work_date: TODAY, writeoffs: [{material_id: site.pipe, qty: 1}]});
  const missing = () => site.advice().filter(({title}) => title.startsWith('Выработка без списан'));
  expect(missing()).toHaveLength(1);
  // An ordinary write-off on a later day does not account for the earlier 20 m, so the advice
  // stays. It goes once the lying material is booked through its own form.
  site.spend(1, TODAY);
  expect(missing()).toHaveLength(1);
  follow(site, site.advice().find(({title}) => title.startsWith('На объекте лежит'))!.way as Way);
  expect(missing()).toEqual([]);
});

it('takes what was bought for a closed object to the warehouse, and says so', () => {
  const site = openSite();
  const id = site.wish(20);
  setObjectStatus(site.db, site.site, 'archived', site.deps);
  const {start, placeNote} = openPurchase(site.db, {buyId: id}, TODAY)!;
  // A null place means the warehouse, and the note has to say why the object was not taken.
  expect([start.place, placeNote]).toEqual([
    null,
    expect.stringContaining('«Дом» недоступен (в архиве)'),
  ]);
  follow(site, {pathname: '/buy/edit', params: {id}});
  // The 20 m join the 100 in the warehouse, and none reach the archived object.
  expect([site.at(site.pipe, null), site.at(site.pipe, site.site)]).toEqual([
    [120, 0],
    [0, 0],
  ]);
  // Saving the purchase also settles the wish it was opened from.
  expect(listOpenBuy(site.db)).toEqual([]);
  expect(roundQty(site.card(site.pipe)[0])).toBe(120);
});
