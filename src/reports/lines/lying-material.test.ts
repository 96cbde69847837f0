/*
 * Checks which questions are raised about material that may have been used on an object but is
 * missing from its records: stock lying there, stock that crews hold, and stock in the warehouse
 * that fits work recorded without material. A test sets up purchases, work and write-offs in test
 * books, calls the lookup for one object and period, and compares the wording, the label of the
 * proposed step and the route that it opens. Several cases repeat the call after one more booking
 * to see a question change or vanish. Dates carry much of the meaning, since the day on a document
 * and the moment of its entry are set apart. Texts are compared after non-breaking spaces have
 * been replaced by plain ones.
 */
import {expect, test} from 'vitest';
import {teamState} from '#/db/schema/team';
import {addBuyItem, setBuyDone} from '#/ledger/buying/buy-list';
import {readObjectCard} from '#/entry/object/object-card-data';
import {stockSummary} from '#/entry/object/object-card';
import {buildBrigadeMap, saveBrigadeMap} from '#/ledger/crews/brigade-map';
import {saveFormerCrews} from '#/ledger/crews/former-crews';
import {addGiven} from '#/ledger/crews/reserve';
import {setObjectStatus} from '#/ledger/objects/objects';
import {asSaved, deleteOutput, getOutputForEdit, updateOutput} from '#/ledger/output/output-edits';
import {upsertNorm} from '#/ledger/prices/norms';
import {objectWorksByIds} from '#/ledger/prices/object-price-list';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {MARCH, openReportBooks} from '../../../tests/books/report-books';
import {itemLine, openOwnerBooks} from '../../../tests/team/owner-books';
import {lyingMaterial} from './lying-material';

/** 100 m of cable for 92 ₽ lie on the object. */
function openSite() {
  // The closing is stamped 10:00 on 5 April, a late receipt 11:00 and a write-off 12:00. This
  // order lets the cases tell what came before the closing from what came after it.
  const books = openReportBooks();
  const {db, deps, site, material, object, buy} = books;
  const cable = material();
  buy(cable, 100, 92_00, site);
  // The write-off is for 12 March but is entered on 5 April. The object is a parameter so that the
  // cable can also be used up elsewhere.
  const spend = (qty: number, object_id: string) =>
    createManualWriteoff(
      db,
      {material_id: cable, qty, object_id, for_date: '2026-03-12'},
      {...deps, now: () => '2026-04-05T12:00:00.000Z'},
    );
  const close = () =>
    setObjectStatus(db, site, 'done', {...deps, now: () => '2026-04-05T10:00:00.000Z'});
  // Sets the shared clock, so what is booked later through the same dependencies is stamped no
  // earlier than this, unless it brings a time of its own.
  const buyLate = (qty: number) => {
    deps.at('2026-04-05T11:00:00.000Z');
    buy(cable, qty, 92_00, site);
  };
  return {...books, cable, dacha: object('Дача'), spend, close, buyLate};
}

type Site = ReturnType<typeof openSite>;

// The last column is the value asked about, or null for no question. After 30 m are used, 70 × 92
// = 6 440 remains. Use on the other object draws on this one's cable as long as the warehouse has
// none: 50 m leave 4 600. With 100 m in the warehouse the cable here is untouched. A receipt after
// the closing brings the whole stock back, 110 × 92 = 10 120, and a write-off after that ends the
// question.
test.each<[string, (site: Site) => unknown, string | null]>([
  ['nothing was said of it', () => null, '9 200'],
  ['some was used', ({spend, site}) => spend(30, site), '6 440'],
  ['some was used elsewhere, and never was there', ({spend, dacha}) => spend(50, dacha), '4 600'],
  ['all was', ({spend, dacha}) => spend(100, dacha), null],
  [
    'it was used elsewhere, and the warehouse had as much',
    ({buy, cable, spend, dacha}) => (buy(cable, 100, 92_00), spend(100, dacha)),
    '9 200',
  ],
  ['it was left there when the object was closed', ({close}) => close(), null],
  ['a receipt came after that', ({close, buyLate}) => (close(), buyLate(10)), '10 120'],
  [
    'some of that was used, too',
    ({close, buyLate, spend, site}) => (close(), buyLate(10), spend(5, site)),
    null,
  ],
])('asks after material that lies on the object where %s', (_, happens, value) => {
  const site = openSite();
  happens(site);
  // An empty result becomes null, so that it can be compared with the null in the table.
  const told = lyingMaterial(site.db, site.site, MARCH)[0]?.text.replaceAll('\u00a0', ' ') ?? null;
  expect(told).toEqual(
    value &&
      expect.stringMatching(
        `^На объекте лежит материал на ${value} ₽ \\(.+\\): он не вошёл ни в маржу, ни в отчёт. Если он израсходован и ещё не списан, спишите его.$`,
      ),
  );
});

test('what lies there was used by the last work, or bought after it', () => {
  // The date in the route is the day proposed for the write-off. The steps below move it one at a
  // time.
  const {db, site, material, buy, priced, work} = openReportBooks();
  const laying = priced('Прокладка кабеля', 100_00, 'м');
  const route = () => lyingMaterial(db, site, MARCH)[0]?.way.route;
  buy(material(), 100, 92_00, site, {doc_date: '2026-03-02'});
  // Without any work the last day of the period is proposed.
  expect(route()).toMatchObject({params: {date: MARCH.to}});
  work(laying, 5, '2026-03-12');
  expect(route()).toMatchObject({params: {date: '2026-03-12'}});
  buy(material({name: 'Смеситель', unit: 'шт'}), 1, 3_900_00, site, {doc_date: '2026-03-20'});
  buy(material({name: 'Сифон', unit: 'шт'}), 1, 900_00, site, {doc_date: '2026-04-02'});
  // A purchase of 20 March is later than the last work, so the date moves there. The one of 2
  // April lies outside the period: it is listed in the text below but does not move the date.
  expect(route()).toMatchObject({params: {date: '2026-03-20'}});
  const [told] = lyingMaterial(db, site, MARCH);
  expect(told!.text.replaceAll('\u00a0', ' ')).toMatch(
    / ₽ \(.+ 100 м, Смеситель 1 шт, Сифон 1 шт\): он/,
  );
});

test('what crews hold there is asked after as well, each by its name', () => {
  const {db, deps, site, cable, dacha, spend, close} = openSite();
  // Books cable into the hands of a crew. A negative quantity takes it back, and the object can be
  // another one.
  const give = (member_id: string, qty: number, object_id = site) => {
    const given = {id: deps.newId(), member_id, object_id, material_id: cable, qty} as const;
    addGiven(db, {...given, part: 'own', source: 'handover', ref_id: 'give'}, deps.now());
  };
  const crew = {id: 'ivan', name: 'Иван', objects: [site]};
  saveBrigadeMap(db, buildBrigadeMap([crew]), deps);
  // Keeps the text up to the first colon or bracket, which leaves the holder and the value, and
  // pairs it with the route.
  const asked = () =>
    lyingMaterial(db, site, MARCH).map(({text, way}) => [
      text.replaceAll('\u00a0', ' ').split(/:| \(/)[0],
      way.route,
    ]);
  const materialOf = (id: string) => ({pathname: '/crew/[id]/material', params: {id}});
  give('ivan', 40);
  give('former', 60);
  // These 5 m are held for the other object and must not enter the sum for this one: Иван's share
  // stays 40 × 92 = 3 680.
  give('ivan', 5, dacha);
  // The holder of the 60 m is not in the crew map, so the text has no name for it, though the
  // route still carries its id.
  expect(asked()).toEqual([
    ['У бригады на объекте материал на 5 520 ₽', materialOf('former')],
    ['У бригады «Иван» на объекте материал на 3 680 ₽', materialOf('ivan')],
  ]);
  // Joining the former id to Иван makes one holder of two: 40 + 60 = 100 m, 9 200 in one question.
  saveFormerCrews(db, {ivan: ['former']}, deps);
  expect(asked()).toEqual([
    ['У бригады «Иван» на объекте материал на 9 200 ₽', materialOf('ivan')],
  ]);
  // The 60 m are no longer held by a crew, so they are lying on the object again, while Иван keeps
  // his 40.
  give('former', -60);
  expect(asked()).toEqual([
    ['На объекте лежит материал на 5 520 ₽', expect.anything()],
    ['У бригады «Иван» на объекте материал на 3 680 ₽', materialOf('ivan')],
  ]);
  // Using up all 100 m elsewhere leaves nothing to ask about, neither on the object nor with the
  // crew.
  spend(100, dacha);
  expect(asked()).toEqual([]);
  close();
  expect(asked()).toEqual([]);
});

test('material that may be written off under another name is not written off once more', () => {
  const {db, deps, site, material, object, buy} = openReportBooks();
  buy(material({name: 'Краска моющаяся', unit: 'л'}), 18, 650_00, site);
  // Books 7.5 of a material that was never received, as happens when it is entered under another
  // name.
  const spend = (name: string, unit: string, object_id = site) => {
    const material_id = material({name, unit});
    createManualWriteoff(db, {material_id, qty: 7.5, object_id}, deps);
    return material_id;
  };
  const told = () => lyingMaterial(db, site, MARCH)[0]!;
  // None of these three can be the paint: the film has another unit, the primer is another thing,
  // and the last one was used on another object. The plain wording has to stay.
  spend('Плёнка', 'м');
  spend('Грунтовка', 'л');
  spend('Грунт', 'л', object('Дача'));
  expect(told().way.label).toBe('Списать израсходованное');
  // Same unit, same object and a name that also begins with paint: now the text warns of a double
  // write-off, and the route opens the material that was written off.
  const paint = spend('Краска интерьерная', 'л');
  expect(told().text).toMatch(/уже списан под другим названием: «Краска интерьерная»/);
  expect(told().way.route).toEqual({pathname: '/material/[id]', params: {id: paint}});
  // With 7.5 l received, the second paint accounts for its own write-off and can no longer be the
  // first one in disguise.
  buy(paint, 7.5, 300_00, site);
  expect(told().way.label).toBe('Списать израсходованное');
});

test('the customer’s cable is named as long as the work has taken the user’s instead', () => {
  const {db, deps, site, material, buy, priced, work} = openReportBooks();
  // Two cables that differ in size alone: the user's lies in the warehouse, and the customer's on
  // the object at no price.
  const [own, his] = [material({name: 'Кабель ВВГ 3×1,5'}), material({name: 'Кабель ВВГ 3×2,5'})];
  buy(own, 100, 68_00);
  buy(his, 60, 0, site, {is_customer_supplied: true});
  const laying = priced('Прокладка кабеля', 100_00, 'м');
  // The work took 52.5 m of the user's cable while the customer's 60 m lay there untouched, which
  // is what the question points out.
  const record = work(laying, 50, '2026-03-12', {writeoffs: [{material_id: own, qty: 52.5}]});
  const told = () => lyingMaterial(db, site, MARCH)[0];
  expect(told()?.text.replaceAll('\u00a0', ' ')).toMatch(
    /^На объекте лежит от заказчика: «Кабель ВВГ 3×2,5», 60 м\. Если израсходован он, а не ваш «Кабель ВВГ 3×1,5»/,
  );
  expect(told()?.way.route).toMatchObject({params: {editId: record}});
  // Writing off 50 of the customer's 60 m is answer enough. The 10 m left over raise no new
  // question.
  createManualWriteoff(db, {material_id: his, qty: 50, object_id: site}, deps);
  expect(told()).toBeUndefined();
});

test.each([true, false])(
  'the customer’s own tile that was only ticked off (%s) isn’t billed as the user’s without a word',
  isTicked => {
    const {db, deps, site, material, buy, priced, work} = openReportBooks();
    const tile = material({name: 'Плитка Керама 30х60', unit: 'м²'});
    buy(tile, 10, 1100_00);
    // Cable unrelated to the tile. Its question has to stay as it is while the one about the tile
    // comes and goes.
    buy(material(), 100, 92_00, site);
    // The customer's tile exists here as a wish on the buying list and not as stock. The question
    // has to appear whether or not the wish was ticked off.
    const wish = {name: 'Плитка', qty: 20, unit: 'м²', object_id: site, who: 'customer'} as const;
    const id = addBuyItem(db, wish, deps);
    if (isTicked) setBuyDone(db, id, true, deps);
    const laying = priced('Укладка плитки', 1500_00, 'м²');
    const editId = work(laying, 8, '2026-03-12', {writeoffs: [{material_id: tile, qty: 8.5}]});
    const [first, ...others] = lyingMaterial(db, site, MARCH);
    expect(first!.text.replaceAll('\u00a0', ' ')).toBe(
      'Заказчик привозит свой материал: «Плитка». Если израсходован он, а не ваш «Плитка Керама 30х60», исправьте выработку, иначе заказчик заплатит за свой материал.',
    );
    expect(first!.way.route).toMatchObject({params: {editId}});
    // Takes the record in the form that an update accepts and empties its write-offs, as the user
    // would to correct it.
    const {writeoffs: _, ...recorded} = asSaved(getOutputForEdit(db, editId)!);
    updateOutput(db, editId, {...recorded, writeoffs: []}, deps);
    // The tile is back in the warehouse and the work has no material, yet nothing new is asked,
    // because the customer brings his own.
    expect(lyingMaterial(db, site, MARCH)).toEqual(others);
  },
);

test('work that took pipe from the warehouse is asked after before its namesake on the object is written off', () => {
  const {db, deps, site, material, buy, priced, work} = openReportBooks();
  const [plain, other] = ['', ' армированная'].map(kind =>
    material({name: `Труба ППР 20 мм${kind}`}),
  );
  // The pipe that the work will take lies in the warehouse, and its reinforced namesake on the
  // object. The mix-up is possible because of this split.
  buy(plain!, 20, 50_00);
  buy(other!, 24, 60_00, site);
  const laying = priced('Разводка трубы', 100_00, 'м');
  const record = (qty: number) =>
    work(laying, qty, '2026-03-12', {writeoffs: [{material_id: plain!, qty}]});
  const labels = () => lyingMaterial(db, site, MARCH).map(({way}) => way.label);
  const editId = record(20);
  // The order is part of the check. Writing off the reinforced pipe first would count the pipe
  // twice if the work's record is what was wrong.
  expect(labels()).toEqual(['Открыть выработку', 'Списать израсходованное']);
  const [first] = lyingMaterial(db, site, MARCH);
  expect(first!.text.replaceAll('\u00a0', ' ')).toMatch(
    /«Труба ППР 20 мм армированная», 24 м\. Если израсходован он, а не «Труба ППР 20 мм» со склада/,
  );
  expect(first!.way.route).toMatchObject({params: {editId}});
  deleteOutput(db, editId, deps);
  // Now the plain pipe is on the object as well, so the work's 10 m can come from there, and the
  // record is no longer doubted.
  buy(plain!, 10, 50_00, site);
  record(10);
  expect(labels()).toEqual(['Списать израсходованное']);
});

// The last column is the plaster in kilograms that the text must name, or null for no question. A
// write-off of 120 kg on the default day answers it. One dated before the work does not, but it
// lowers the stock: 360 − 120 = 240.
test.each<[string, string, (site: ReturnType<typeof plastered>) => unknown, asked: number | null]>([
  ['nobody has spoken of it', 'Штукатурка стен', () => null, 360],
  ['some was used', 'Штукатурка стен', ({spend}) => spend(120), null],
  ['some was used for an earlier bill', 'Штукатурка стен', s => s.spend(120, '2026-02-10'), 240],
  ['some was used before this work', 'Штукатурка стен', s => s.spend(120, '2026-03-09'), 240],
  ['the customer has brought his', 'Штукатурка стен', ({bring}) => bring(), null],
  ['its norm has been seen', 'Штукатурка стен', ({setNorm}) => setNorm(), null],
  ['the object is closed', 'Штукатурка стен', ({close}) => close(), null],
  ['the work needs none of it', 'Покраска стен', () => null, null],
  ['customers buy their own', 'Установка розетки', () => null, null],
])('asks after plaster in the warehouse where %s (%s)', (_, name, happens, asked) => {
  const site = plastered(name);
  happens(site);
  const told = lyingMaterial(site.db, site.site, MARCH);
  // The work's name is fixed in the expected text, since the rows with another name expect an
  // empty list.
  expect(told.map(({text, way}) => [text.replaceAll('\u00a0', ' '), way.route])).toEqual(
    asked
      ? [
          [
            `Работы без материала: «Штукатурка стен», 15 м². На складе лежит: «Штукатурка Ротбанд 30 кг», ${asked} кг. Если материал израсходован здесь и ещё не списан, допишите его в выработку, иначе он не войдёт ни в маржу, ни в отчёт.`,
            {pathname: '/output/new', params: {editId: site.record}},
          ],
        ]
      : [],
  );
});

// A price for the whole job stands beside 12 m² of laying in the toilet. Tile written off after
// that laying covers both. A write-off of 2 March comes before it and covers neither, and the text
// then names the metres and not the whole job. In a room without metres the whole job itself is
// asked about.
test.each<[string, note: string, spent_on: string, asked: RegExp[], name?: string]>([
  ['which the metres beside it have taken', 'Туалет', '2026-03-12', []],
  [
    'which they have taken, though the price is called by its thing',
    'Туалет',
    '2026-03-12',
    [],
    'Плитка',
  ],
  [
    'which the metres beside it lack',
    'Туалет',
    '2026-03-02',
    [/^Работы без материала: «Укладка плитки», 12 м²\. /],
  ],
  [
    'of a room without metres',
    'Ванная',
    '2026-03-12',
    [/^Работы без материала: «Вся плитка», 1 компл\. /],
  ],
])('a price for all tiles asks for no tile %s', (_, note, spent_on, asked, name = 'Вся плитка') => {
  const {db, deps, site, material, buy, priced, work} = openReportBooks();
  const tile = material({name: 'Плитка Керама', unit: 'м²'});
  buy(tile, 60, 900_00, null, {doc_date: '2026-03-01'});
  work(priced('Укладка плитки', 1_800_00, 'м²'), 12, '2026-03-10', {note: 'Туалет'});
  // 13 m² are enough for the 12 laid, so the date decides whether the laying has its tile.
  createManualWriteoff(db, {material_id: tile, qty: 13, object_id: site, for_date: spent_on}, deps);
  work(priced(name, 35_000_00, 'компл'), 1, '2026-03-14', {note});
  const told = lyingMaterial(db, site, MARCH).map(({text}) => text.replaceAll('\u00a0', ' '));
  expect(told).toEqual(asked.map(text => expect.stringMatching(text) as unknown));
});

// The first date is that of the document, the second the day of entry. A receipt dated after the
// work counts where it was entered on that same day and soon after: 11 and 13 March do, 25 March
// does not. With a different day of entry the document's date is believed, and the breakers came
// too late. Removing, tightening, cleaning or repairing needs no new breaker, while a replacement
// does, even with the removal in its name.
test.each([
  ['bought for it, and entered since', 'Установка автомата', '2026-03-08', '2026-04-06', true],
  ['bought later', 'Установка автомата', '2026-03-11', '2026-04-06', false],
  ['entered the next day, under that', 'Установка автомата', '2026-03-11', '2026-03-11', true],
  ['entered days later, under that', 'Установка автомата', '2026-03-13', '2026-03-13', true],
  ['bought days later, and entered since', 'Установка автомата', '2026-03-13', '2026-03-14', false],
  ['entered weeks later', 'Установка автомата', '2026-03-25', '2026-03-25', false],
  ['bought for it, and entered before', 'Установка автомата', '2026-03-08', '2026-04-04', true],
  ['there all along', 'Установка автомата', '2025-12-08', '2026-04-04', false],
  ['like those that were taken out', 'Демонтаж автомата', '2026-03-08', '2026-04-06', false],
  ['like those that were tightened', 'Подтяжка автомата', '2026-03-08', '2026-04-06', false],
  ['like those that were cleaned', 'Чистка автомата', '2026-03-08', '2026-04-06', false],
  ['like those that were repaired', 'Ремонт автомата', '2026-03-08', '2026-04-06', false],
  ['put in for old ones', 'Замена автомата с демонтажем', '2026-03-08', '2026-04-06', true],
])(
  'breakers in the warehouse are asked after where they were %s',
  (_, name, doc_date, at, asked) => {
    const {db, deps, site, material, buy, priced, work} = openReportBooks();
    // The work is recorded before the clock is moved, so the purchase is entered under its own
    // moment.
    const editId = work(priced(name, 600_00), 8);
    deps.at(`${at}T09:00:00.000Z`);
    buy(material({name: 'Автомат 16 А', unit: 'шт'}), 10, 280_00, null, {doc_date});
    const told = lyingMaterial(db, site, MARCH).map(({way}) => way.route);
    expect(told).toEqual(asked ? [{pathname: '/output/new', params: {editId}}] : []);
  },
);

// The work needs six boxes. With four in stock before, the receipt typed on 1 April has to explain
// the rest. With six in stock it is not needed for work of 29 March, but for work of the day
// before the receipt the question is asked all the same.
test.each([
  [4, '2026-03-29', true],
  [6, '2026-03-29', false],
  [6, '2026-03-31', true],
])(
  'six junction boxes whose receipt was typed on 1 April are asked after where %d lay there before, and the work is of %s: %s',
  (before, day, asked) => {
    const {db, deps, site, material, buy, priced, work} = openReportBooks(
      '2026-03-31T09:00:00.000Z',
    );
    const box = material({name: 'Распаячная коробка', unit: 'шт'});
    buy(box, before, 48_00, null, {doc_date: '2026-01-20'});
    const editId = work(priced('Монтаж распаячной коробки', 350_00), 6, day);
    deps.at('2026-04-01T09:00:00.000Z');
    buy(box, 20, 48_00, null, {doc_date: '2026-04-01'});
    const told = lyingMaterial(db, site, MARCH).map(({way}) => way.route);
    expect(told).toEqual(asked ? [{pathname: '/output/new', params: {editId}}] : []);
  },
);

test('sockets that the customer has bought himself are not asked after once he said so', () => {
  const {db, site, material, buy, priced, work} = openReportBooks();
  const [name, unit] = ['Розетка белая', 'шт'];
  buy(material({name, unit}), 31, 190_00, null, {doc_date: '2026-03-08'});
  const setting = priced('Электроточка (розетка/выключатель)', 600_00, 'точка');
  // A quantity of zero, no match in the stock and the reason 'дал заказчик': this is how the
  // recorded speech says that the customer gave the sockets.
  const told = {material_name: name, material_match: null, qty: 0, unit, reason: 'дал заказчик'};
  const llm_raw = JSON.stringify({transcript: '', items: [], writeoffs: [told], buys: []});
  work(setting, 6, '2026-03-10', {llm_raw});
  expect(lyingMaterial(db, site, MARCH)).toEqual([]);
  // The second record says nothing of the customer, so it is asked about by itself: 4 points, not
  // 10. The dot in the pattern stands for the non-breaking space, which is not replaced here.
  work(setting, 4, '2026-03-11');
  expect(lyingMaterial(db, site, MARCH)[0]?.text).toMatch(/», 4.точки\./);
});

// A warning silences the question if it says that the customer bought or brought this very
// material. One about tile does not touch laminate, and one that merely mentions the customer and
// laminate does not count either.
test.each([
  ['Ламинат купил заказчик', false],
  ['Заказчик сам привёз плинтус и ламинат', false],
  ['Плитку купил заказчик', true],
  ['Заказчику обещана скидка на ламинат', true],
])('after «%s» laminate in the warehouse is asked after: %s', (warning, asked) => {
  const {db, site, material, buy, priced, work} = openReportBooks();
  buy(material({name: 'Ламинат Kronospan', unit: 'м²'}), 2, 900_00);
  const told = {transcript: '', items: [], writeoffs: [], buys: [], warnings: [warning]};
  const laying = priced('Укладка ламината', 500_00, 'м²');
  work(laying, 9, '2026-03-14', {llm_raw: JSON.stringify(told)});
  // This record has no warning of its own. The one on the earlier record has to cover it too, or
  // the first two rows would find a question.
  work(laying, 4, '2026-03-16');
  expect(lyingMaterial(db, site, MARCH)).toHaveLength(asked ? 1 : 0);
});

test('sockets that the customer’s work took before are asked after once', () => {
  const {db, site, material, buy, priced, work} = openReportBooks('2026-05-05T09:00:00.000Z');
  const socket = material({name: 'Розетка белая', unit: 'шт'});
  buy(socket, 31, 190_00, null, {doc_date: '2025-12-08'});
  const setting = priced('Электроточка (розетка/выключатель)', 600_00, 'точка');
  const asked = (from: string, to: string) => lyingMaterial(db, site, {from, to}).length > 0;
  // The sockets have been in stock since December. That this work took eight of them in February
  // is what links them to it when March has no write-off.
  work(setting, 8, '2026-02-27', {writeoffs: [{material_id: socket, qty: 8}]});
  work(setting, 6, '2026-03-14');
  expect(asked('2026-03-01', '2026-03-31')).toBe(true);
  work(setting, 4, '2026-04-02');
  // For April the same gap is not asked about again, though its work has no material either.
  expect(asked('2026-04-01', '2026-04-30')).toBe(false);
});

// Three sockets of another make on the object can account for three that were put in, but not for
// seven.
test.each([
  [7, 3, true],
  [3, 3, false],
])(
  '%d sockets that went in before their receipt are asked after beside later ones, with %d others on the object: %s',
  (putIn, there, asked) => {
    const {db, deps, site, material, buy, priced, work} = openReportBooks();
    const [own, other] = ['Schneider', 'Legrand'].map(make =>
      material({name: `Розетка ${make}`, unit: 'шт'}),
    );
    buy(other!, there, 320_00, site);
    const setting = priced('Установка розетки', 400_00);
    const editId = work(setting, putIn, '2026-03-09');
    // The receipt is typed weeks after the work but dated on its day, so on paper the sockets were
    // there in time.
    deps.at('2026-04-06T09:00:00.000Z');
    buy(own!, 20, 280_00, null, {doc_date: '2026-03-09'});
    work(setting, 8, '2026-03-11', {writeoffs: [{material_id: own!, qty: 8}]});
    // Keeps the questions that lead to a work record. The other sockets lying on the object may
    // raise a question of another kind, which is not checked here.
    const toWork = () =>
      lyingMaterial(db, site, MARCH).flatMap(({way}) =>
        way.label === 'Дописать материал' ? way.route : [],
      );
    expect(toWork()).toEqual(asked ? [{pathname: '/output/new', params: {editId}}] : []);
    // A write-off of the same number, dated after the work, settles it without a change to the
    // record.
    const left = {material_id: own!, qty: putIn, object_id: site, for_date: '2026-03-12'};
    createManualWriteoff(db, left, deps);
    expect(toWork()).toEqual([]);
  },
);

// Ten sockets were put in without a write-off, and a later record takes ten. Cable laying needs no
// sockets, so they can be the forgotten ones and nothing is asked. Setting or replacing sockets
// uses them itself, so the first work still lacks its own.
test.each([
  ['Прокладка кабеля', '2026-03-11', false],
  ['Прокладка кабеля', '2026-04-02', false],
  ['Установка розетки', '2026-03-11', true],
  ['Установка розетки', '2026-04-02', true],
  ['Замена розетки', '2026-04-02', true],
])(
  'sockets that were forgotten with their work may stand with a later one: «%s», %s: asked after %s',
  (name, day, asked) => {
    const {db, deps, site, material, buy, priced, work} = openReportBooks();
    const socket = material({name: 'Розетка Schneider', unit: 'шт'});
    work(priced('Установка розетки', 400_00), 10, '2026-03-10');
    deps.at('2026-03-11T09:00:00.000Z');
    buy(socket, 30, 390_00, null, {doc_date: '2026-03-11'});
    work(priced(name, 100_00), 10, day, {writeoffs: [{material_id: socket, qty: 10}]});
    expect(lyingMaterial(db, site, MARCH)).toHaveLength(asked ? 1 : 0);
  },
);

/**
 * Opens books with 15 m² of the named work recorded without material, and with stock in the
 * warehouse that may fit it. The helpers returned are the ways in which the question can be
 * answered.
 */
function plastered(name: string) {
  const books = openReportBooks();
  const {db, deps, site, material, buy, priced, work} = books;
  const plaster = material({name: 'Штукатурка Ротбанд 30 кг', unit: 'кг'});
  buy(plaster, 360, 15_00);
  // Gives the row about setting sockets something that fits its name, so its silence does not come
  // from an empty warehouse.
  buy(material({name: 'Розетка белая', unit: 'шт'}), 8, 250_00);
  const line = priced(name, 600_00, 'м²');
  const record = work(line, 15);
  return {
    ...books,
    record,
    spend: (qty: number, for_date = '2026-03-10') =>
      createManualWriteoff(db, {material_id: plaster, qty, object_id: site, for_date}, deps),
    // Plaster at no price, marked as the customer's, so that it is not taken for the user's own.
    bring: () =>
      buy(material({name: 'Штукатурка', unit: 'кг'}), 90, 0, site, {is_customer_supplied: true}),
    setNorm: () => {
      // A norm belongs to the type of work and not to the line of the price list, so the type is
      // looked up first.
      const {work_type_id} = objectWorksByIds(db, [line])[0]!;
      upsertNorm(db, {work_type_id, material_id: plaster, qty_per_unit: 9}, deps);
    },
    close: () => setObjectStatus(db, site, 'done', deps),
  };
}

test('the second room is asked after when only the first has got its putty', () => {
  const {db, deps, site, record, material, buy, priced, work} = plastered('Шпаклёвка стен');
  const putty = material({name: 'Шпаклёвка финишная', unit: 'кг'});
  buy(putty, 110, 45_00);
  // Two records of the same work are asked about together, 15 + 38 = 53 m², and the route opens
  // the earlier one.
  const bedroom = work(priced('Шпаклёвка стен', 600_00, 'м²'), 38, '2026-03-25');
  const told = () =>
    lyingMaterial(db, site, MARCH).map(({text, way}) => [
      text.replaceAll('\u00a0', ' '),
      way.route,
    ]);
  const toRecord = (editId: string) => ({pathname: '/output/new', params: {editId}});
  expect(told()).toEqual([
    [
      expect.stringMatching(/«Шпаклёвка стен», 53 м²\..*допишите его в каждую выработку/),
      toRecord(record),
    ],
  ]);
  const writeOff = (id: string, qty: number) => {
    const recorded = asSaved(getOutputForEdit(db, id)!);
    updateOutput(db, id, {...recorded, writeoffs: [{material_id: putty, qty}]}, deps);
  };
  // Once the first record has its putty, the question shrinks to the bedroom's 38 m², speaks of
  // one record and leads to that one.
  writeOff(record, 20);
  expect(told()).toEqual([
    [
      expect.stringMatching(/«Шпаклёвка стен», 38 м²\..*допишите его в выработку/),
      toRecord(bedroom),
    ],
  ]);
  writeOff(bedroom, 50);
  expect(told()).toEqual([]);
});

// Laying is compared with the 52 m² that the customer brought. At 24 his laminate is enough. At 54
// it falls short by 2, so the user's own is asked about, also where 44 of the metres were laid in
// February, before the period.
test.each([
  [52, 24, '2026-02-20', []],
  [52, 54, '2026-02-20', ['Дописать материал']],
  [52, 54, '2026-03-20', ['Дописать материал']],
])(
  'bought laminate is asked after once more was laid than the customer has brought: %d m² for %d',
  (brought, laid, day, asked) => {
    const {db, site, material, buy, priced, work} = openReportBooks();
    const [his, own] = ['Ламинат дуб', 'Ламинат 33 класс'].map(name =>
      material({name, unit: 'м²'}),
    );
    buy(his!, brought, 0, site, {is_customer_supplied: true});
    buy(own!, 10, 1200_00);
    const laying = priced('Укладка ламината', 500_00, 'м²');
    // The last 10 m² are laid in March in every row, so the period has work to ask about whatever
    // day the rest has.
    work(laying, laid - 10, day);
    work(laying, 10, '2026-03-21');
    expect(lyingMaterial(db, site, MARCH).map(({way}) => way.label)).toEqual(asked);
  },
);

test('material that another device has moved here is named by its quantity while it has no price', () => {
  const {db, deps, site, material, buy} = openReportBooks();
  const laminate = material({name: 'Ламинат', unit: 'м²'});
  buy(laminate, 25, 0, site);
  const told = () => lyingMaterial(db, site, MARCH).map(({text}) => text.replaceAll('\u00a0', ' '));
  // Stock without a price is not asked about as long as no other device is known to share these
  // books.
  expect(told()).toEqual([]);
  // One day ahead of the clock in milliseconds, so the other device counts as present during the
  // test.
  const other_device_until = new Date(Date.parse(deps.now()) + 86_400_000).toISOString();
  const state = db.insert(teamState).values({id: 1, other_device_until});
  // The state is a single row with id 1. It may be there already, in which case the date alone is
  // replaced.
  state.onConflictDoUpdate({target: teamState.id, set: {other_device_until}}).run();
  expect(told()).toMatchObject([
    expect.stringContaining('На объекте лежит материал без цены (Ламинат 25 м²): он не вошёл'),
  ]);
  const cable = material();
  buy(cable, 50, 15_00, site);
  for (const [material_id, qty] of [
    [laminate, 25],
    [cable, 50],
  ] as const) {
    const given = {id: deps.newId(), member_id: 'ivan', object_id: site, material_id, qty} as const;
    addGiven(db, {...given, part: 'own', source: 'handover', ref_id: 'give'}, deps.now());
  }
  // Both materials are now in the crew's hands. The cable gives 50 × 15 = 750, and the laminate is
  // named by its quantity because it has no sum.
  expect(told()).toMatchObject([
    expect.stringContaining('на 750 ₽ и материал без цены (Ламинат 25 м²): он не вошёл'),
  ]);
  // The object's card has to agree with the question: the same 750 and one position without a
  // price.
  const {stock, lying, unpriced} = readObjectCard(db, site, new Date(deps.now()))!;
  expect(stockSummary(stock.length, lying, unpriced)!.replaceAll('\u00a0', ' ')).toBe(
    '2 позиции · 750 ₽ · ещё без цены: 1 позиция',
  );
});

test('what a crew has bought is left to it while it works there', async () => {
  const {db, deps, house, cable, purchase, apply} = openOwnerBooks();
  await apply(purchase({lines: [itemLine({name: 'Розетка', unit: 'шт', qty: 4, price: 200_00})]}));
  const told = () => lyingMaterial(db, house, MARCH)[0]!;
  // The object also has cable that is not the crew's, so the step offered is still a write-off,
  // and the crew's sockets are mentioned beside it.
  expect(told().text).toMatch(/Купленное бригадой \(Розетка\) спишет она сама: спросите её/);
  expect(told().way.label).toBe('Списать израсходованное');
  // With the cable used up, the crew's purchase is all that remains. The text then ends with the
  // advice to ask the crew, and the step opens the purchase.
  createManualWriteoff(db, {material_id: cable, object_id: house, qty: 100}, deps);
  expect(told().text).toMatch(/спишет она сама: спросите её\.$/);
  expect(told().way.label).toBe('Открыть закупку');
  // An empty crew map means that no crew is working there, so the write-off falls to the user
  // again.
  saveBrigadeMap(db, buildBrigadeMap([]), deps);
  expect(told().text).toMatch(/Если он израсходован и ещё не списан, спишите его/);
});
