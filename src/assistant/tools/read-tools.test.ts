/*
 * Runs the read tools on books with known sums and checks the answers down to names, order and
 * rounding. Sums enter the books as whole kopecks and leave the tools as rubles, so 330 000 put in
 * is 3300 read out. Nearly every case starts from openSite, which builds new books and returns a
 * read helper that passes TODAY as the current day; the case then adds its own rows and reads
 * again. The rest check which refusal comes first for a bad period, that a deleted object is
 * unknown, and that no tool, proposals included, changes a row.
 */
import {eq} from 'drizzle-orm';
import {describe, expect, it} from 'vitest';
import {auditFindings} from '#/assistant/audit/audit-data';
import {PROPOSE_TOOLS} from '#/assistant/proposals/builders';
import {stamp} from '#/db/deps';
import {materialUses, objects, outputs, writeoffs} from '#/db/schema/ledger';
import {brigadeLabor} from '#/db/schema/team';
import {setSetting} from '#/db/settings';
import {createCashOp} from '#/ledger/money/cash';
import {getHomeMoney, periodMoney} from '#/ledger/money/home-money';
import {periodOf} from '#/ledger/money/margin';
import {createOutput} from '#/ledger/output/outputs';
import {addObjectWork} from '#/ledger/prices/object-price-list';
import {createWorkType, listWorkTypes} from '#/ledger/prices/work-types';
import {listMaterials} from '#/ledger/stock/materials';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import type {AssistantToolName, ToolArgs} from '#/server/formats/assistant';
import {ASSISTANT_TOOL_NAMES} from '#/server/formats/assistant';
import {openBilledBooks} from '../../../tests/books/billed-books';
import {everything, expectRefused} from '../../../tests/books/books';
import type {ReadToolName} from './read-tools';
import {READ_TOOLS} from './read-tools';

/**
 * The tools take the day as an argument, so it may differ from the time at which openSite opens
 * the books, ten days earlier.
 */
const TODAY = '2026-03-20';
/**
 * Ends at TODAY and not on the 31st, because the period tools refuse a day that is still to come.
 */
const MARCH = {from: '2026-03-01', to: TODAY};

/**
 * On the house: work for 3 000 ₽ billed at 3 300 ₽, more for 1 000,50 ₽ after the report, 12 m of own
 * cable at 50 ₽ and 3 m of the customer's used, 2 000 ₽ received. The finished dacha paid 500 ₽ for nothing.
 */
function openSite() {
  const books = openBilledBooks('2026-03-10T09:00:00.000Z');
  const {db, deps, object, material, buy, report, payment} = books;
  const dacha = object('Дача', {status: 'done', created_at: '2026-01-01T00:00:00.000Z'});
  const house = object('Дом');
  const cable = material();
  // The price is per metre in kopecks: 100 m and later 20 m at 50 ₽ make the 6000 ₽ of cash_out,
  // and the customer's 3 m cost nothing.
  buy(cable, 100, 5000);
  // The customer's cable is used up first: the 15 m written off below are these 3 m and 12 m of
  // own at 50 ₽, so the cost is 600 ₽ and 8 m of own stay on the house.
  buy(cable, 3, 0, house, {is_customer_supplied: true});
  buy(cable, 20, 5000, house);
  const line = (name: string, price: number) =>
    addObjectWork(db, house, {name, unit: 'м', price}, deps);
  // Штроба is added first although the lists return it second, so a list in order of creation
  // would fail. The price of 10 005 kopecks leaves half a ruble in the sums: 10 m make 1000.5 ₽.
  const [chase, laying] = [line('Штроба', 15_000), line('Прокладка', 10_005)];
  // An item may carry its own price as the third number; without one it is counted at the price of
  // the object's line.
  const record = (work_date: string, items: [string, number, number?][], used = 0) =>
    createOutput(
      db,
      {
        object_id: house,
        work_date,
        items: items.map(([object_work_id, qty, price]) => ({object_work_id, qty, price})),
        writeoffs: [{material_id: cable, qty: used}],
      },
      deps,
    );
  const billed = record('2026-03-02', [[chase, 20]], 15);
  // Dated after the sent report's last day, 5 March, so it counts as work without a sent report.
  record('2026-03-09', [[laying, 10]]);
  // The work of that period is recorded at 300 000 kopecks; the 30 000 on top become the 300 ₽ of
  // reports_markup_and_edits.
  const sent = {sent_at: '2026-03-11T00:00:00.000Z', total_billed: 330_000};
  report(house, ['2026-03-01', '2026-03-05'], sent);
  // Without sent_at the report is a draft: it is listed for the object but adds nothing to revenue
  // or debt.
  report(house, ['2026-02-01', '2026-02-28']);
  payment(house, 200_000);
  // No work stands against this payment, so it shows up as an advance of 500 ₽, a debt of -500 and
  // the one audit finding.
  payment(dacha, 50_000);
  // The type parameter ties the arguments to the tool's name, so a case can not pass one tool the
  // arguments of another.
  const read = <Name extends ReadToolName>(name: Name, args: ToolArgs<Name>) =>
    READ_TOOLS[name](db, args, TODAY);
  return {...books, house, dacha, cable, chase, laying, billed, record, read};
}

/** The model reads the members in the order in which they stand. */
function expectWritten(value: unknown, expected: unknown): void {
  // An equality check on objects would ignore the order of members; comparing JSON text does not.
  // The indent of 1 puts each member on its own line, so a failure points at the one that differs.
  expect(JSON.stringify(value, null, 1)).toBe(JSON.stringify(expected, null, 1));
}

/**
 * Revenue is 3300 billed plus 1000.5 not yet reported, and margin is that less 600 of material.
 * Debt leaves the unreported work out: 3300 - 2000 = 1300.
 */
const HOUSE_MONEY = {
  revenue: 4300.5,
  billed_work: 3300,
  billed_material_sold: 0,
  work_without_sent_report: 1000.5,
  reports_accepted_by_customer: 0,
  reports_sent_not_accepted: 3300,
  material_cost: 600,
  crew_labor: 0,
  margin: 3700.5,
  received: 2000,
  debt: 1300,
};

describe('the model is told, in rubles,', () => {
  it('the month at a glance, and the one before', () => {
    const {db, read, dacha, report} = openSite();
    const money_month = {
      revenue: 4300.5,
      work_fact: 4000.5,
      reports_markup_and_edits: 300,
      material_sold_by_reports: 0,
      work_without_sent_report: 1000.5,
      material_cost: 600,
      consumables: 0,
      crew_labor: 0,
      margin: 3700.5,
      cash_in: 2500,
      cash_out: 6000,
    };
    // Seen from 1 April, the same sums must have moved from the current month to the last one.
    const inApril = READ_TOOLS.get_overview(db, {}, '2026-04-01');
    expect(inApril).toMatchObject({money_last_month: money_month});
    // The dacha has neither revenue nor cost and gets no line in margin_by_object. Its advance is
    // not set off against the house: 1300 owed and 500 in advances stand side by side.
    expectWritten(read('get_overview', {}), {
      month: MARCH,
      money_month,
      money_last_month: Object.fromEntries(Object.keys(money_month).map(key => [key, 0])),
      margin_by_object: [
        {name: 'Дом', revenue: 4300.5, material_cost: 600, crew_labor: 0, margin: 3700.5},
      ],
      material_cost_without_object: 0,
      customers_owe_total: 1300,
      objects_that_owe: ['Дом'],
      objects_with_unpaid_work_without_report: ['Дом'],
      advances_total: 500,
      objects: {active: 1, done: 1, archived: 0},
      audit_findings: {error: 0, warn: 1, info: 0},
    });
    // It is finished, and owes more.
    const sent = {sent_at: '2026-03-11T00:00:00.000Z', total_billed: 300_000};
    // The dacha now owes 3000 - 500 = 2500 ₽ against 1300 for the house. It comes first by debt,
    // although list_objects puts the house first, and its status does not keep it out.
    report(dacha, ['2026-03-01', '2026-03-05'], sent);
    expect(read('get_overview', {})).toMatchObject({objects_that_owe: ['Дача', 'Дом']});
  });

  it('the objects in work, or those asked for', () => {
    const {read, house, dacha, object, deps} = openSite();
    // Must appear neither in the default list nor under the status "all".
    object('Снесённый', {deleted_at: deps.now()});
    expectWritten(read('list_objects', {}), [
      {id: house, name: 'Дом', status: 'active', ...HOUSE_MONEY},
    ]);
    expect(read('list_objects', {status: 'done'})).toMatchObject([{id: dacha, debt: -500}]);
    expect(read('list_objects', {status: 'all'})).toMatchObject([{id: house}, {id: dacha}]);
    const whose = {customer_name: 'Сергей Климов', address: 'Лесная, 5'};
    const flat = object('Кв. 15', {...whose, status: 'done'});
    // The flat is finished and no status is given, so a search has to cover every status.
    // Inflected forms of the surname and the street must match as well.
    for (const called of ['Сергей Климов', 'у Климова', 'на Лесной']) {
      const found = read('list_objects', {called});
      expect(found).toMatchObject([{id: flat}]);
      // The customer's name and address help to find the object but must not be in the answer.
      expect(JSON.stringify(found)).not.toMatch(/Климов|Лесная/);
    }
    // No match is an empty list, not a refusal.
    expect(read('list_objects', {called: 'Жукова'})).toEqual([]);
  });

  it('what the customer has accepted, apart from what was only sent', () => {
    const {read, house, report} = openSite();
    const accepted = {sent_at: '2026-03-11T00:00:00.000Z', accepted_at: '2026-03-12T00:00:00.000Z'};
    // Covers the work of 9 March, so 1000.5 ₽ is accepted while the first report's 3300 ₽ stays
    // unanswered. The two sums must not run together.
    report(house, ['2026-03-06', '2026-03-10'], {...accepted, total_billed: 100_050});
    const bills = {reports_accepted_by_customer: 1000.5, reports_sent_not_accepted: 3300};
    expect(read('list_objects', {})).toMatchObject([bills]);
    expect(read('get_object', {object_id: house})).toMatchObject({finance: bills});
  });

  it('one object in detail', () => {
    const {read, house, cable} = openSite();
    // Reports and outputs both stand with the latest first. The stock is what the write-off left:
    // 20 - 12 = 8 m of own and 3 - 3 = 0 of the customer's.
    expectWritten(read('get_object', {object_id: house}), {
      id: house,
      name: 'Дом',
      status: 'active',
      finance: HOUSE_MONEY,
      reports: [
        {period: '2026-03-01..2026-03-05', status: 'sent', billed: 3300},
        {period: '2026-02-01..2026-02-28', status: 'draft', billed: 0},
      ],
      stock_on_object: [{material_id: cable, name: 'Кабель', unit: 'м', own: 8, customer: 0}],
      recent_outputs: [
        {date: '2026-03-09', total: 1000.5},
        {date: '2026-03-02', total: 3000},
      ],
    });
  });

  it('the prices, by the ids of the works on an object too', () => {
    const {db, read, house} = openSite();
    // The ids are those of the work types, not of the object's lines that openSite returns as
    // chase and laying. Both answers must use them, so that a work keeps one id wherever its price
    // is read.
    const [laying, chase] = listWorkTypes(db).map(({id, name}) => ({work_id: id, name, unit: 'м'}));
    const works = [
      {...laying, price: 100.05},
      {...chase, price: 150},
    ];
    expectWritten(read('get_price', {}), {scope: 'прайс по умолчанию', works});
    expectWritten(read('get_price', {object_id: house}), {
      scope: 'объект «Дом»',
      works: works.map(work => ({...work, default_price: work.price})),
    });
  });

  it('the stock by place', () => {
    const {read, house, cable} = openSite();
    const card = {material_id: cable, name: 'Кабель', unit: 'м'};
    const places = [
      {place: 'склад', qty: 100},
      {place: 'Дом', qty: 8},
    ];
    // A null object_id means the same as none: the stock everywhere, 100 m in the warehouse plus 8
    // m on the house. The customer's free metres do not lower the average price of 50 ₽.
    expectWritten(read('get_stock', {object_id: null}), {
      scope: 'всё',
      materials: [{...card, total: 108, from_customer: 0, avg_price: 50, reusable: false, places}],
    });
    expectWritten(read('get_stock', {object_id: house}), {
      scope: 'объект «Дом»',
      materials: [{...card, own: 8, customer: 0}],
    });
  });

  it('the work of a period, equal amounts by name', () => {
    const {read, record, laying, dacha} = openSite();
    // Brings about a tie: 0.5 m at 3999 ₽ is 1999.5 ₽, and with the 1000.5 ₽ already there
    // Прокладка reaches 3000 ₽, the same as Штроба. The name then decides the order.
    record('2026-03-09', [[laying, 0.5, 399_900]]);
    // One day before the period, so it must be missing from the total and from both lists.
    record('2026-02-28', [[laying, 1]]);
    expectWritten(read('get_outputs', MARCH), {
      period: MARCH,
      total: 6000,
      by_work: [
        {name: 'Прокладка', unit: 'м', qty: 10.5, amount: 3000},
        {name: 'Штроба', unit: 'м', qty: 20, amount: 3000},
      ],
      by_day: [
        {date: '2026-03-02', total: 3000},
        {date: '2026-03-09', total: 3000},
      ],
    });
    expect(read('get_outputs', {...MARCH, object_id: dacha})).toMatchObject({total: 0});
  });

  it('the last 62 days of work, and the total of all', () => {
    const {read, work, dacha} = openSite();
    // Day numbers past the end of January roll over into the next months, so the 70 days run from
    // 1 January to 11 March, all before TODAY.
    const days = Array.from({length: 70}, (_, i) =>
      new Date(Date.UTC(2026, 0, 1 + i)).toISOString().slice(0, 10),
    );
    for (const day of days) work(dacha, day, 1);
    // Each day has one kopeck of work. The total keeps all 70 of them, 0.7 ₽, while by_day drops
    // the first 8 and shows 62.
    expect(read('get_outputs', {from: '2026-01-01', to: TODAY, object_id: dacha})).toMatchObject({
      total: 0.7,
      by_day: days.slice(8).map(date => ({date, total: 0.01})),
    });
  });

  it('the material used, on the days on which the margin counts it', () => {
    const {db, deps, read, cable, house, billed} = openSite();
    // Clears the write-off's own date, so that only the moment of its creation can tell the day.
    // That moment is built in local time and stored in UTC.
    const spendAt = (moment: Date) => {
      const id = createManualWriteoff(db, {material_id: cable, qty: 1}, deps);
      const undated = {for_date: null, created_at: moment.toISOString()};
      db.update(writeoffs).set(undated).where(eq(writeoffs.id, id)).run();
    };
    // Half past one on 1 March local time is still February in UTC for zones well to the east, and
    // the next line is already March for zones to the west. The local day must decide: this metre
    // counts, the other does not.
    spendAt(new Date(2026, 2, 1, 1, 30));
    spendAt(new Date(2026, 1, 28, 23, 30));
    // 15 m from the output and 1 m written off by hand make 16 m; 13 of them are own, 650 ₽ at 50
    // ₽. The total is taken from getHomeMoney, so that tool and margin can not drift apart.
    expectWritten(read('get_material_usage', MARCH), {
      period: MARCH,
      total_cost: getHomeMoney(db, MARCH).material / 100,
      materials: [{name: 'Кабель', unit: 'м', qty: 16, from_customer: 3, cost: 650}],
      tool_shares: [],
    });
    // The metre written off by hand belongs to no object, so the house alone stays at 600 ₽.
    const onHouse = () => read('get_material_usage', {...MARCH, object_id: house});
    expect(onHouse()).toMatchObject({total_cost: 600});
    // Only the output is marked as deleted, yet the material written off with it must no longer
    // count.
    db.update(outputs).set({deleted_at: deps.now()}).where(eq(outputs.id, billed)).run();
    expect(onHouse()).toMatchObject({total_cost: 0, materials: []});
  });

  it('all that the margin is made of, and it adds up', () => {
    const {db, deps, read, cable, house, material, report} = openSite();
    // On no object: this becomes the 50 ₽ of material_cost_without_object.
    createManualWriteoff(db, {material_id: cable, qty: 1}, deps);
    const drill = {...stamp(deps), material_id: material({name: 'Бур'}), object_id: house};
    db.insert(materialUses)
      .values({...drill, use_date: '2026-03-12', cost: 12_345})
      .run();
    const {id: request_id, created_at} = stamp(deps);
    db.insert(brigadeLabor)
      .values({request_id, created_at, object_id: house, labor_date: '2026-03-12', labor: 100_001})
      .run();
    // In this mode the cash spent on consumables counts in the margin as a sum for the month, here
    // 7.77 ₽.
    setSetting(db, 'consumables_mode', 'monthly_sum', deps);
    const glue = {
      kind: 'out',
      category: 'consumables',
      amount: 777,
      op_date: '2026-03-12',
    } as const;
    createCashOp(db, glue, deps);
    // It counts on its last day, which is still to come.
    report(house, ['2026-03-06', '2026-03-31'], {sent_at: deps.now(), total_billed: 150_050});

    // The sum that the overview must agree with. The 77 345 kopecks of material are 60 000 used on
    // the house, 5000 on no object and 12 345 as the drill's share.
    const shown = periodMoney(db, periodOf('month', new Date(`${TODAY}T12:00`)));
    expect(shown).toMatchObject({material: 77_345, labor: 100_001, consumables: 777});
    expect(read('get_overview', {})).toMatchObject({
      money_month: {
        revenue: shown.revenue / 100,
        material_cost: 773.45,
        consumables: 7.77,
        crew_labor: 1000.01,
        margin: (shown.revenue - 77_345 - 777 - 100_001) / 100,
      },
      margin_by_object: [{name: 'Дом', material_cost: 723.45, crew_labor: 1000.01}],
      material_cost_without_object: 50,
    });
    // Materials and tool shares together give the total: 650 + 123.45 = 773.45.
    expect(read('get_material_usage', MARCH)).toMatchObject({
      total_cost: 773.45,
      materials: [{cost: 650}],
      tool_shares: [{name: 'Бур', cost: 123.45}],
    });
  });

  it('first of what is in stock, however long the list', () => {
    const {db, read, material, buy} = openSite();
    // These names sort before Кабель and none of them is in stock, so by name alone they would
    // fill the top of the list. Ящик, last by name but in stock, must pass them all, and no row
    // may be dropped.
    for (let count = 0; count < 300; count++) material({name: `А${count}`});
    buy(material({name: 'Ящик'}), 1, 100);
    const {materials} = read('get_stock', {}) as {materials: {name: string}[]};
    expect(materials.slice(0, 3)).toMatchObject([{name: 'Кабель'}, {name: 'Ящик'}, {name: 'А0'}]);
    expect(materials).toHaveLength(listMaterials(db).length);
  });

  it('the cash, with the names of deleted objects too', () => {
    const {db, deps, read, dacha} = openSite();
    const fuel = {kind: 'out', category: 'fuel', amount: 250} as const;
    for (const op_date of ['2026-03-11', '2026-03-13']) createCashOp(db, {...fuel, op_date}, deps);
    createCashOp(db, {...fuel, op_date: '2026-03-12', object_id: dacha}, deps);
    // With an object given, the payment and the expense of that object remain and the general fuel
    // costs fall away.
    expect(read('get_cash', {...MARCH, object_id: dacha})).toMatchObject({
      cash_in: 500,
      cash_out: 2.5,
      operations: [{amount: 2.5}, {amount: 500}],
    });
    // Deleted after its expense was booked: the operation must stay in the cash and still name the
    // object.
    db.update(objects).set({deleted_at: deps.now()}).where(eq(objects.id, dacha)).run();
    const period = {from: '2026-03-11', to: '2026-03-12'};
    // The expense of 13 March lies outside the period, which leaves 2 × 2.5 = 5 ₽. Overriding
    // amount after the spread keeps its place behind category, which matters because the order is
    // compared.
    expectWritten(read('get_cash', period), {
      period,
      cash_in: 0,
      cash_out: 5,
      by_category: [{...fuel, amount: 5}],
      operations: [
        {date: '2026-03-12', ...fuel, amount: 2.5, object: 'Дача'},
        {date: '2026-03-11', ...fuel, amount: 2.5, object: null},
      ],
    });
  });

  it('the findings', () => {
    const {db, read, dacha} = openSite();
    const {title, detail} = auditFindings(db)[0]!;
    // The id names the rule and the object, so it can be foretold here; title and detail are taken
    // from the audit itself.
    const finding = {finding_id: `overpaid:${dacha}`, kind: 'customer_overpaid', severity: 'warn'};
    expectWritten(read('run_audit', {}), {findings: [{...finding, title, detail, can_fix: false}]});
  });
});

describe.each(['get_outputs', 'get_material_usage', 'get_cash'] as const)('%s', name => {
  it('takes a period of real days, in the past and 400 days long at most', () => {
    const {db, read} = openSite();
    // Several rows break more than one rule, which fixes the order of the checks: real dates, then
    // start before end, then no future, then length, and last the object, which never exists here.
    // The last two rows mark the limit: 4 February 2025 is 400 days after 1 January 2024 and
    // passes, the next day does not.
    const refusals = [
      ['2026-00-00', TODAY, 'Такой даты нет: 2026-00-00'],
      ['2026-03-10', '2026-02-31', 'Такой даты нет: 2026-02-31'],
      ['2026-04-02', '2026-04-01', 'Начало периода позже конца'],
      ['2020-01-01', '2026-03-21', 'Будущих дат нет: сегодня 2026-03-20'],
      ['2024-01-01', '2025-02-05', 'Период длиннее 400 дней — разбейте'],
      ['2024-01-01', '2025-02-04', 'Объекта gone нет — возьмите id из list_objects'],
    ] as const;
    for (const [from, to, message] of refusals) {
      expectRefused(db, () => read(name, {from, to, object_id: 'gone'}), message);
    }
  });
});

it.each(['get_object', 'get_price', 'get_stock'] as const)('%s knows no deleted object', name => {
  const {db, deps, read, object} = openSite();
  // The id is a real one, so the refusal must come from the deletion and not from an unknown id.
  const object_id = object('Снесённый', {deleted_at: deps.now()});
  const message = `Объекта ${object_id} нет — возьмите id из list_objects`;
  expectRefused(db, () => read(name, {object_id}), message);
});

it('changes no row by any of the tools', () => {
  const {db, deps, material, house: object_id, cable} = openSite();
  const twin = material();
  // The second work type by name is Штроба. It is looked up before its twin is created below,
  // since that could shift the order.
  const chase = listWorkTypes(db)[1]!.id;
  const twinWork = createWorkType(db, {name: 'штроба', unit: 'м', default_price: 100}, deps);
  const lines = [
    {name: 'Кабель', qty: 1, unit: 'м'},
    {name: 'Гофра', qty: 1, unit: ''},
  ];
  const reason = '';
  // The mapped type wants arguments for every tool name, so a new tool does not compile here until
  // it is given a call.
  const calls: {[Name in AssistantToolName]: ToolArgs<Name>} = {
    get_overview: {},
    list_objects: {},
    get_object: {object_id},
    get_price: {object_id},
    get_stock: {},
    get_outputs: MARCH,
    get_material_usage: MARCH,
    get_cash: MARCH,
    run_audit: {},
    propose_merge_materials: {keep_id: cable, drop_id: twin, reason},
    propose_merge_works: {keep_id: chase, drop_id: twinWork, reason},
    propose_set_prices: {object_id, changes: [{work_id: chase, price_rub: 1}], reason},
    propose_raise_prices: {object_id: null, percent: 10, reason},
    propose_price_pull: {object_id},
    propose_receipt: {object_id, lines},
    propose_writeoff: {object_id, lines},
    propose_buy_add: {lines},
    propose_audit_fix: {finding_id: auditFindings(db)[0]!.id},
  };
  // Taken after the twins and lines are set up, so that only what the tools do can make a
  // difference.
  const before = everything(db);
  const tools = {...READ_TOOLS, ...PROPOSE_TOOLS};
  for (const name of ASSISTANT_TOOL_NAMES) {
    // Inside the loop the compiler can not pair a name with its own arguments, hence the cast.
    // Read tools take three arguments and ignore the last.
    expect(tools[name](db, calls[name] as never, TODAY, TODAY)).toBeDefined();
  }
  expect(everything(db)).toEqual(before);
});
