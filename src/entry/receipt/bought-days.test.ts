/*
 * Tests how purchases that were told or photographed are split by day and place, matched with what
 * is already booked, and corrected. The main path is a job that holds what was read, which is
 * opened, turned into form fields and then posted. The order matters, because whether a purchase
 * repeats another or makes a told one needless depends on the jobs and purchases in the books at
 * that moment. Each test opens books of its own and shares only constants and one helper for
 * corrections.
 */
import {expect, test} from 'vitest';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {bookedBefore} from '#/ledger/buying/booked-before';
import {addReadJob, enqueueJob, getJob, settleJob, takeJob} from '#/ledger/jobs/jobs';
import {VoiceOutputResultSchema} from '#/ledger/jobs/voice-output-result';
import {boughtApart, boughtBesides, placeDoubt} from '#/recognition/voice/bought-days';
import {siteOfMoney} from '#/recognition/voice/other-object';
import {sortTelling} from '#/recognition/voice/parts';
import {formOf, toldMoney} from '#/recognition/voice/told-money';
import type {ReceiptItem} from '#/server/formats/receipts';
import {openForm} from '#/widgets/forms/form-state';
import {openBooks} from '../../../tests/books/books';
import {RECEIPT, RECEIPT_JOB, receiptItem} from '../../../tests/server/receipts';
import {correctionOf} from './corrected-purchase';
import {openJobReceipt} from './open-receipt';
import {postJobReceipt, receiptInput} from './post-receipt';
import {readReceipt} from './read-receipt';
import {recounted} from './receipt-lines';

/**
 * Prices are whole hundredths: 10 × 520_00 makes the 5200 of the expected purchases, 3 × 700_00
 * the 2100, and both together the 7300.
 */
const [SACKS, CANS] = [
  receiptItem({name: 'Ротбанд', qty: 10, unit: 'меш', price: 520_00}),
  receiptItem({name: 'Грунтовка', qty: 3, unit: 'шт', price: 700_00}),
];

// The sacks are booked for 10 March before the second telling, so they come back as «again», while
// the cans are new on either day. Purchases are expected in the order of their days even where the
// lines were told the other way round.
test.each<[string, today: ReceiptItem[], total: number | null, purchases: string[]]>([
  [
    'and what was bought today is a purchase of its own',
    [
      {...CANS, doc_date: '2026-03-11'},
      {...SACKS, doc_date: '2026-03-10'},
    ],
    7300_00,
    ['2026-03-10 5200 again', '2026-03-11 2100'],
  ],
  [
    'by the day of its line',
    [{...SACKS, doc_date: '2026-03-10'}],
    5200_00,
    ['2026-03-10 5200 again'],
  ],
  [
    'and as much of something else on both days is no repeat',
    [
      {...CANS, doc_date: '2026-03-11'},
      {...CANS, doc_date: '2026-03-10'},
    ],
    null,
    ['2026-03-10 2100', '2026-03-11 2100'],
  ],
  ['and two things of one day stay together', [CANS, SACKS], 7300_00, ['2026-03-11 7300']],
])('what was bought yesterday is known when it is told again, %s', (_, today, total, right) => {
  const {db, deps} = openBooks();
  // Takes a recording from enqueued to taken to settled and only then sorts it, since there is no
  // result to split before that. The clock is set first, as lines without a date fall on the day
  // of the telling.
  const tell = (day: string, items: ReceiptItem[], sum: number | null = null) => {
    deps.at(`${day}T16:00:00.000Z`);
    const context = {kind: 'voice_receipt', object_id: null, ctx: {}} as const;
    const id = enqueueJob(db, {payload_uri: 'a.m4a', context}, deps);
    takeJob(db, id, 0);
    const result_json = JSON.stringify({...RECEIPT, supplier: null, total: sum, items});
    settleJob(db, id, {status: 'done', result_json});
    sortTelling(db, id, deps);
    return id;
  };
  const book = (id: string) => {
    const opened = openJobReceipt(getJob(db, id))!;
    const {fields} = openForm(readReceipt(db, opened), opened.day)!;
    const input = receiptInput({...fields, docDate: opened.day}, 'voice', opened.result.total);
    // Asked before posting, so that the answer speaks of earlier purchases and not of the one
    // about to be booked.
    const before = bookedBefore(db, input, getJob(db, id));
    postJobReceipt(db, id, input, deps);
    const sum = input.items.reduce((all, {qty, price}) => all + qty * price, 0) / 100;
    return [input.doc_date, sum, ...(before ? ['again'] : [])].join(' ');
  };
  expect(book(tell('2026-03-10', [SACKS]))).toBe('2026-03-10 5200');
  const booked: string[] = [];
  // Books the first purchase of the telling, then the one found beside it, until there is none
  // left.
  for (let id: string | undefined = tell('2026-03-11', today, total); id;) {
    booked.push(book(id));
    id = boughtBesides(db, id)?.id;
  }
  expect(booked).toEqual(right);
});

test('as much for another object, told in the same breath, is no repeat, but the very same words later are', () => {
  const {db, deps, object} = openBooks();
  const [flat, dacha] = [object(), object()];
  const siphon = {sum: 300_00, items: [receiptItem({name: 'Сифон'})]};
  const found = [flat, dacha, dacha].map((object_id, at) => {
    // The first two share one moment, as parts of the same breath. The third reads the clock
    // before this round sets it, so it has a later time than they do and counts as a telling of
    // its own; with the words, sum and object of the second it is then a repeat.
    const created_at = at === 2 ? deps.now() : '2026-03-10T08:00:00.000Z';
    // Each is opened once the one before it is booked.
    deps.at(`2026-03-10T1${at}:00:00.000Z`);
    const told = {...siphon, words: at === 0 ? 'сифон в квартиру' : 'сифон на дачу'};
    const job = boughtApart(
      db,
      {created_at, result_json: null},
      told,
      {object_id, date: '2026-03-10'},
      deps,
    );
    const opened = openJobReceipt(job)!;
    const {fields} = openForm(readReceipt(db, opened), opened.day)!;
    const input = receiptInput({...fields, docDate: opened.day}, 'voice');
    const before = bookedBefore(db, input, job);
    postJobReceipt(db, job.id, input, deps);
    return before;
  });
  expect(found).toEqual([null, null, expect.objectContaining({what: 'part'})]);
});

const DAY = '2026-03-10';

// Told are one bucket of paint and two canisters of primer. The receipt with ten cans comes to 9 ×
// 305 + 10 × 5 = 2795, near enough to a told 2800 but not to 1400. One can is fewer than the two
// told, and with none the primer is not covered at all.
test.each<
  [string, sum: number | null, cans: number, docDate: string, isOver: boolean, corrects?: boolean]
>([
  ['with all of it', null, 10, DAY, true],
  ['for the sum that he told', 2800_00, 10, DAY, true],
  ['for another sum', 1400_00, 10, DAY, false],
  ['with fewer', null, 1, DAY, false],
  ['with a part of it', null, 0, DAY, false],
  ['of another day', null, 10, '2026-03-09', false],
  ['of what it corrects in another one', null, 10, DAY, false, true],
])(
  'a told purchase is over once a receipt is booked %s',
  (_, sum, cans, docDate, isOver, is_correction) => {
    const {db, deps, object, material} = openBooks();
    const [object_id, paint] = [object(), material({name: 'Краска', unit: 'л'})];
    const bucket = {name: 'Тиккурила', material_match: paint};
    const items = [
      receiptItem({name: 'Тиккурила', qty: 1, unit: 'ведро', price: null, is_correction}),
      receiptItem({name: 'Грунт', qty: 2, unit: 'канистра', price: null}),
    ];
    const [words, now] = [
      'ведро краски и две канистры грунта, чек сфоткаю',
      {created_at: deps.now()},
    ];
    const said = {...now, result_json: null};
    const told = boughtApart(db, said, {words, sum, items}, {object_id, date: DAY}, deps);
    // Nine litres stand against one bucket, and the primer has a longer name than the one told, so
    // neither the plain numbers nor the exact names can decide the match.
    const printed = [
      receiptItem({...bucket, qty: 9, unit: 'л', price: 305_00}),
      ...(cans ? [receiptItem({name: 'Грунт глубокий', qty: cans, price: 5_00})] : []),
    ];
    const read = {...RECEIPT, items: printed};
    const goesTo = is_correction ? null : object_id;
    const receipt = addReadJob(db, now, {...RECEIPT_JOB, object_id: goesTo}, read, deps);
    const {fields} = openForm(readReceipt(db, openJobReceipt(receipt)!), DAY)!;
    postJobReceipt(db, receipt.id, receiptInput({...fields, docDate}, 'document'), deps);
    // A told purchase that is over keeps its row and is only marked as deleted, so it can still be
    // fetched here.
    expect(getJob(db, told.id)!.deleted_at !== null).toBe(isOver);
  },
);

test.each<[string, {hour?: string; sacks?: number; isElsewhere?: boolean}, isOver: boolean]>([
  ['before', {}, true],
  ['after', {hour: '15'}, false],
  ['before, as more sacks', {sacks: 6}, false],
  ['before, for another place', {isElsewhere: true}, false],
])('two sacks on a receipt are what was told %s', (_, told, isOver) => {
  const {hour = '10', sacks = 2, isElsewhere = false} = told;
  const {db, deps, object, material} = openBooks();
  const [object_id, putty] = [object(), material({name: 'Шпаклёвка', unit: 'кг'})];
  const line = {name: 'Шпаклёвка 20 кг', material_match: putty, unit: 'меш'};
  const items = [receiptItem({...line, name: 'Шпаклёвка', qty: sacks, price: null})];
  const context = {kind: 'voice_receipt', object_id, ctx: {today: DAY}} as const;
  const at = (hour: string) => ({created_at: `${DAY}T${hour}:00:00.000Z`});
  // Added ahead of the receipt in each case, even when it is told at 15:00 and the receipt is of
  // 12:00. The «after» case therefore hangs on created_at and not on the order of insertion.
  const said = addReadJob(db, at(hour), context, {...RECEIPT, items}, deps);
  const read = {...RECEIPT, items: [receiptItem({...line, qty: 2, price: 700_00})]};
  const place = isElsewhere ? null : object_id;
  const receipt = addReadJob(db, at('12'), {...RECEIPT_JOB, object_id: place}, read, deps);
  const {fields} = openForm(readReceipt(db, openJobReceipt(receipt)!), DAY)!;
  postJobReceipt(db, receipt.id, receiptInput({...fields, docDate: DAY}, 'document'), deps);
  expect(getJob(db, said.id)!.deleted_at !== null).toBe(isOver);
});

test('a purchase of which nothing was read stays once another receipt of its day is booked', () => {
  const {db, deps, object} = openBooks();
  const now = {created_at: deps.now()};
  const context = {kind: 'voice_receipt', object_id: object(), ctx: {today: DAY}} as const;
  // With no lines there is nothing to compare with the receipt. An empty list must not pass for
  // one whose lines are all covered, or the recording would be gone before its purchase was
  // entered.
  const told = addReadJob(db, now, context, {...RECEIPT, items: [], total: null}, deps);
  const read = {...RECEIPT, items: [SACKS]};
  const receipt = addReadJob(db, now, {...RECEIPT_JOB, object_id: null}, read, deps);
  const {fields} = openForm(readReceipt(db, openJobReceipt(receipt)!), DAY)!;
  postJobReceipt(db, receipt.id, receiptInput({...fields, docDate: DAY}, 'document'), deps);
  expect(getJob(db, told.id)!.deleted_at).toBeNull();
});

// The photo is taken at 00:40 on 11 March. A date on the paper counts up to that day, so 12 March,
// which lies ahead of the photo, is cut back to the 11th. With no date the receipt goes to the day
// before, which had ended only 40 minutes earlier.
test.each([
  ['2026-03-11', '2026-03-11'],
  ['2026-03-12', '2026-03-11'],
  [null, DAY],
])('a receipt of %s that was photographed after midnight is of %s', (doc_date, day) => {
  const {db, deps} = openBooks();
  // A date and time without a zone is read as local time, so it is 00:40 wherever the tests run.
  const created_at = new Date('2026-03-11T00:40').toISOString();
  const job = addReadJob(db, {created_at}, RECEIPT_JOB, {...RECEIPT, doc_date}, deps);
  expect(openJobReceipt(job)!.day).toBe(day);
});

// The place that was told outweighs the object the recording was made on: «Ольге» leads away from
// Лермонтова 7 to the object whose customer is Ольга, in spite of the case ending. A place that
// fits no object leaves the receipt without one and adds a warning; with no place told the object
// stays.
test.each([
  ['на Лермонтова', null, 'Лермонтова 7'],
  ['Ольге', 'Лермонтова 7', 'Чапаева 12'],
  ['на дачу', null, null],
  [null, 'Лермонтова 7', 'Лермонтова 7'],
])('what was bought «%s», told on %s, goes to %s', (site, here, place) => {
  const {db, deps, object} = openBooks();
  const ids = new Map([
    ['Лермонтова 7', object('Лермонтова 7')],
    ['Чапаева 12', object('Чапаева 12', {customer_name: 'Ольга'})],
  ]);
  const context = {kind: 'voice_receipt', object_id: ids.get(here ?? '') ?? null, ctx: {}} as const;
  const id = enqueueJob(db, {payload_uri: 'a.m4a', context}, deps);
  takeJob(db, id, 0);
  const result_json = JSON.stringify({...RECEIPT, items: [SACKS], site});
  settleJob(db, id, {status: 'done', result_json});
  sortTelling(db, id, deps);
  const opened = openJobReceipt(getJob(db, id))!;
  expect(openForm(readReceipt(db, opened), opened.day)!.fields.place).toBe(
    ids.get(place ?? '') ?? null,
  );
  const isUnknown = opened.result.warnings.includes(
    'Вы сказали «на дачу». Проверьте, куда приход.',
  );
  expect(isUnknown).toBe(site === 'на дачу');
});

test('what is next is named as it was told, if nobody knows for whom it is', () => {
  const {db, deps, object} = openBooks();
  const context = {kind: 'voice_receipt', object_id: object('Лермонтова 7'), ctx: {}} as const;
  // The sacks stay on the current object and the cans become the next purchase. No object fits
  // «бабе Зине», so the warning quotes what was told.
  const items = [SACKS, {...CANS, site: 'бабе Зине'}];
  const job = addReadJob(db, {created_at: deps.now()}, context, {...RECEIPT, items}, deps);
  sortTelling(db, job.id, deps);
  const {warnings} = openJobReceipt(getJob(db, job.id))!.result;
  expect(warnings).toEqual(['Дальше - купленное «бабе Зине».']);
});

// This purchase has the object of the work behind it, so «на дачу» raises no question here, unlike
// in the recording above that had no object. «на Мира» is the work's own object.
test.each([
  ['на Лесную к Елене', ['Вы сказали «на Лесную к Елене». Проверьте, куда приход.']],
  ['на дачу', []],
  ['на Мира', []],
])(
  'what was bought «%s», told beside the work on another object, is asked about: %j',
  (site, asked) => {
    const {db, deps, object} = openBooks();
    const day = {object_id: object('Мира 5'), date: '2026-03-10'};
    const told = {words: 'взял кабеля', items: [SACKS], site};
    const job = boughtApart(db, {created_at: deps.now(), result_json: null}, told, day, deps);
    expect(openJobReceipt(job)!.result.warnings).toEqual(asked);
  },
);

test.each([
  ['у Галины', ['Вы сказали «у Галины». Проверьте, куда приход.']],
  ['на склад', []],
])('what was bought «%s» and goes to the warehouse is asked about: %j', (site, asked) => {
  const {db, deps} = openBooks();
  const told = {words: 'взял кабеля', items: [SACKS], site};
  const day = {object_id: null, date: DAY};
  const job = boughtApart(db, {created_at: deps.now(), result_json: null}, told, day, deps);
  expect(openJobReceipt(job)!.result.warnings).toEqual(asked);
});

// There is a question when the words and the place disagree, in either direction: a person is told
// but the paper is on another object or in the warehouse, or the warehouse is told but the paper
// is on an object. With nothing told there is nothing to doubt.
test.each([
  ['для Олега', 'Ленина 14', true],
  ['для Олега', null, true],
  ['для Олега', 'Олег', false],
  ['на склад', 'Ленина 14', true],
  ['на склад', null, false],
  [undefined, 'Ленина 14', false],
])('a paper that was told «%s» and stands on %s is asked about: %s', (site, place, isAsked) => {
  const {db, object} = openBooks();
  const ids = new Map(['Ленина 14', 'Олег'].map(name => [name, object(name)]));
  expect(placeDoubt(db, site, ids.get(place ?? '') ?? null) !== null).toBe(isAsked);
});

// The old purchase is 20 m at 110, which is 2200. A sum of 2190 told with a new place passes as
// rounding and leaves the price at 110. A corrected sum of 2000 gives 2000 / 20 = 100, and 3000
// for 30 m gives 100 again, this time with a new quantity too.
test.each<[string, told: object, line: object, is: object]>([
  ['the object', {site: 'Тамаре'}, {}, {is: 20, isOpen: true}],
  [
    'the object of a rounded sum',
    {site: 'Тамаре', sum: 2190_00},
    {},
    {is: 20, priced: 110_00, isOpen: true},
  ],
  ['the quantity', {}, {qty: 15, was_qty: 20}, {is: 15, isOpen: false}],
  [
    'the sum',
    {sum: 2000_00, was_sum: 2200_00},
    {amount: 2000_00},
    {is: 20, priced: 100_00, isOpen: false},
  ],
  [
    'the quantity and the sum',
    {sum: 3000_00, was_sum: 2200_00},
    {qty: 30, was_qty: 20},
    {is: 30, priced: 100_00},
  ],
])(
  '%s of a purchase that is corrected beside the work leads to the old one',
  (_, told, line, is) => {
    const {db, deps, object, material, buy} = openBooks();
    const [his] = ['Виктор', 'Тамара'].map(name => object(name, {customer_name: name}));
    const pipe = material({name: 'Труба', unit: 'м'});
    const purchase = buy(pipe, 20, 110_00, his, {doc_date: '2026-03-05'});
    const said = {material_match: pipe, name: 'Труба', qty: 0, unit: 'м', amount: 0, ...line};
    const bought = [
      {words: 'труба была не такая', items: [{...said, is_correction: true}], ...told},
    ];
    const answer = VoiceOutputResultSchema.parse({...NOTHING, writeoffs: [], bought});
    const at = {day: '2026-03-10', objectId: his!};
    const [entry] = toldMoney(db, answer, 'bought', at, {});
    const {entered, corrects} = entry!;
    // The entry is known to be an amendment but does not name its purchase yet; that is found only
    // from the opened form, by the call at the end.
    expect([entered, corrects, formOf(entry!, 'bought')]).toEqual([
      undefined,
      undefined,
      'amended',
    ]);
    const place = {object_id: siteOfMoney(db, 'bought', entry!, {id: his!})!.id, date: at.day};
    const job = boughtApart(db, {created_at: deps.now(), result_json: null}, entry!, place, deps);
    const opened = openJobReceipt(job)!;
    expect(opened.result.warnings).toEqual([]);
    const [read] = openForm(readReceipt(db, opened), opened.day)!.fields.lines;
    expect(correctionOf(db, read!, 'м', opened.day)).toMatchObject({purchase, was: 20, ...is});
  },
);

// Booked are 8 rolls at 1200, 9600 in all, and later 2 at 900. An old sum picks the purchase by
// its price for one or by its total, and so tells how to read the new figure: 1100 is a price,
// while 9200 is a total and gives 9200 / 8 = 1150. With no old sum the later purchase is taken,
// where 1700 / 2 = 850. A quantity of 1 beside 1100 means «per roll», but beside 900, the price
// already booked, it is the quantity that changes.
test.each<[string, told: object, line: object, right: string]>([
  ['«не по 1200, а по 1100»', {was_sum: 1200_00}, {price: 1100_00}, '03-02 8 × 1100'],
  ['with no price of one', {was_sum: 1200_00}, {amount: 1100_00}, '03-02 8 × 1100'],
  ['as that of one roll', {was_sum: 1200_00}, {amount: 1100_00, qty: 1}, '03-02 8 × 1100'],
  ['as price and sum', {was_sum: 1200_00, sum: 1100_00}, {price: 1100_00, amount: 1100_00, qty: 1}, '03-02 8 × 1100'], // prettier-ignore
  ['«по 1100 брал»', {}, {price: 1100_00}, '03-05 2 × 1100'],
  ['«по 1100 рулон»', {}, {price: 1100_00, qty: 1}, '03-05 2 × 1100'],
  ['«был один, по 900»', {}, {price: 900_00, qty: 1}, '03-05 1 × 900'],
  ['«не за 9600, а за 9200»', {was_sum: 9600_00}, {amount: 9200_00}, '03-02 8 × 1150'],
  ['with the sum as a price, too', {was_sum: 9600_00, sum: 9200_00}, {price: 9200_00, amount: 9200_00}, '03-02 8 × 1150'], // prettier-ignore
  ['with the sum of all', {was_sum: 1200_00, sum: 8800_00}, {price: 1100_00, amount: 8800_00}, '03-02 8 × 1100'], // prettier-ignore
  ['with one for all', {was_sum: 9600_00}, {amount: 9200_00, qty: 1}, '03-02 8 × 1150'],
  ['«за 1700 брал»', {}, {amount: 1700_00}, '03-05 2 × 850'],
])('a corrected price finds its purchase, and is that of one: %s', (_, told, line, right) => {
  const {db, deps, material, object, buy} = openBooks();
  const [flat, paper] = [object('Ленина 12'), material({name: 'Обои', unit: 'шт'})];
  buy(paper, 8, 1200_00, flat, {doc_date: '2026-03-02'});
  buy(paper, 2, 900_00, flat, {doc_date: '2026-03-05'});
  const said = {name: 'Обои', material_match: paper, qty: 0, unit: 'рулон', amount: 0, ...line};
  const found = corrected(db, deps, flat, {...told, items: [{...said, is_correction: true}]}, 'шт');
  expect(`${found?.day.slice(5)} ${found?.is} × ${found!.priced / 100}`).toBe(right);
});

// Three cans of 9 l are booked as 27 l. A can at 4500 makes 4500 / 9 = 500 a litre, and 13 500 for
// all makes 13 500 / 27 = 500. A bare 500 is read as the price of a litre, against 600 booked for
// a litre and 5400 for a can. The 1 in «за одну» must not shrink the purchase, so 27 stays.
test.each<[string, was: string, told: object, line: object]>([
  ['«по 4500 банка»', '0', {}, {price: 4500_00}],
  ['«по 4500 за одну»', '0', {}, {price: 4500_00, qty: 1}],
  ['«за 13 500»', '0', {}, {amount: 13_500_00}],
  ['«не по 5400, а по 4500»', '600', {was_sum: 5400_00}, {price: 4500_00}],
  ['«не по 5400, а по 4500», as a sum', '600', {was_sum: 5400_00}, {amount: 4500_00}],
  ['«литр не по 600, а по 500»', '600', {was_sum: 600_00}, {price: 500_00, unit: 'л'}],
  ['«литр по 500»', '600', {}, {price: 500_00, unit: 'л'}],
  ['«по 500», without a unit', '600', {}, {price: 500_00, unit: ''}],
])('the price of a can that is told later, %s, is counted by the litre', (_, was, told, line) => {
  const {db, deps, object, material} = openBooks();
  const [flat, paint] = [object('Ленина 12'), material({name: 'Краска', unit: 'л'})];
  const cans = {name: 'Краска 9 л', material_match: paint, qty: 3, unit: 'банка', price: null};
  const paper = {...RECEIPT_JOB, object_id: flat};
  const read = {...RECEIPT, items: [receiptItem(cans)]};
  const note = addReadJob(db, {created_at: deps.now()}, paper, read, deps);
  const {fields} = openForm(readReceipt(db, openJobReceipt(note)!), DAY)!;
  // The paper has no price, so the old one of each case is put into the form here before booking.
  const lines = fields.lines.map(one => ({...one, price: was}));
  postJobReceipt(db, note.id, receiptInput({...fields, lines, docDate: DAY}, 'document'), deps);
  const said = {name: 'Краска', material_match: paint, qty: 0, unit: 'банка', amount: 0, ...line};
  const found = corrected(db, deps, flat, {...told, items: [{...said, is_correction: true}]}, 'л');
  expect(found).toMatchObject({was: 27, is: 27, priced: 500_00, isOpen: false});
});

// The 27 l were bought with no word on the size of a can, so 4500 for one cannot become the price
// of a litre: 600 stays and the correction is left open. A total needs no such size, as 13 500 /
// 27 = 500.
test.each([
  [{price: 4500_00}, true],
  [{price: 4500_00, qty: 1}, true],
  [{amount: 13_500_00}, false],
])(
  'the price of a can of which nobody knows what it holds is none of a litre: %j',
  (line, isOpen) => {
    const {db, deps, object, material, buy} = openBooks();
    const [flat, paint] = [object('Ленина 12'), material({name: 'Краска', unit: 'л'})];
    buy(paint, 27, 600_00, flat, {doc_date: DAY});
    const said = {name: 'Краска', material_match: paint, qty: 0, unit: 'банка', amount: 0, ...line};
    const found = corrected(db, deps, flat, {items: [{...said, is_correction: true}]}, 'л');
    expect(found).toMatchObject({is: 27, priced: isOpen ? 600_00 : 500_00, isOpen});
  },
);

/** What a correction that was told beside the work on the object comes to. */
function corrected(db: Database, deps: ServiceDeps, object_id: string, told: object, unit: string) {
  const bought = [{words: 'было не столько', ...told}];
  const answer = VoiceOutputResultSchema.parse({...NOTHING, writeoffs: [], bought});
  // Only the first entry and, further down, its first line are followed, so a caller should pass a
  // single item.
  const [entry] = toldMoney(db, answer, 'bought', {day: DAY, objectId: object_id}, {});
  const said = {created_at: deps.now(), result_json: null};
  const opened = openJobReceipt(boughtApart(db, said, entry!, {object_id, date: DAY}, deps))!;
  const [line] = openForm(readReceipt(db, opened), opened.day)!.fields.lines;
  return correctionOf(db, line!, unit, opened.day);
}

test('what was bought for two objects in one breath is a purchase for each', () => {
  const {db, deps, object} = openBooks();
  const [flat, dacha] = ['Лесная 12, кв. 5', 'Дача'].map(name => object(name));
  const id = enqueueJob(
    db,
    {payload_uri: 'a.m4a', context: {kind: 'voice_receipt', object_id: null, ctx: {}}},
    deps,
  );
  takeJob(db, id, 0);
  // The last line repeats the sacks without a place and must not count twice, so each purchase
  // ends up with one line. The total was told for everything together and is the share of neither,
  // hence null in both.
  const items = [{...SACKS, site: 'Лесная 12, кв. 5'}, {...CANS, site: 'Дача'}, SACKS]; // prettier-ignore
  settleJob(db, id, {status: 'done', result_json: JSON.stringify({...RECEIPT, total: 10, items})});
  sortTelling(db, id, deps);
  const parts = [id, boughtBesides(db, id)!.id].map(part => openJobReceipt(getJob(db, part))!);
  expect(parts.map(({result}) => [result.items.length, result.total])).toEqual([[1, null], [1, null]]); // prettier-ignore
  const places = parts.map(part => openForm(readReceipt(db, part), part.day)!.fields.place);
  expect(places).toEqual([flat, dacha]);
});

/**
 * May stand below its first uses, since they are in functions that run once the module has loaded;
 * a row of a table could not use it that early.
 */
const NOTHING = {transcript: '', items: [], buys: [], warnings: []};

test('new paint that was bought by the bucket and used by the litre is counted in litres', () => {
  const {db, deps, object} = openBooks();
  const paint = {material_match: null, qty: 1, unit: 'ведро', amount: 2800_00};
  const brushes = {name: 'Кисть', material_match: null, unit: 'шт', amount: 0};
  const items = [
    ...['Потолочная краска', 'Краска 3 л', 'Лак'].map(name => ({...paint, name})),
    {...brushes, qty: 2, price: 150_00},
  ];
  // The first bucket has the same name with its words swapped, so it is to be counted in litres as
  // well, although nothing says how many it holds.
  const used = {material_name: 'Краска потолочная', material_match: null, qty: 4, unit: 'литра'};
  const result_json = JSON.stringify({...NOTHING, writeoffs: [{...used, reason: 'назван'}]});
  const day = {object_id: object(), date: '2026-03-10'};
  const told = {words: 'ведро краски и ведро лака', items};
  const opened = openJobReceipt(
    boughtApart(db, {created_at: deps.now(), result_json}, told, day, deps),
  )!;
  const {lines} = openForm(readReceipt(db, opened), opened.day)!.fields;
  // The bucket of unknown size gets quantity 0 and no price. «Краска 3 л» states its size, so it
  // costs 2800 / 3 = 933,33 a litre. The varnish has no tie to litres and stays one piece for
  // 2800. The brushes have amount 0, so their price of 150 is what counts.
  expect(lines.map(({unit, qty, price}) => [unit, qty, price])).toEqual([
    ['л', '0', ''],
    ['л', '3', '933,33'],
    ['шт', '1', '2800'],
    ['шт', '2', '150'],
  ]);
  // The 2800 paid is kept while the price is blank: once 9 l are entered, it gives 2800 / 9 =
  // 311,11.
  expect(recounted(lines[0]!, '9', 'л').price).toBe('311,11');
});
