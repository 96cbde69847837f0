/*
 * Checks how a recorded dictation becomes a draft, and how that draft becomes entries in the
 * books. Many cases start from dictated(), which sets up books of its own, queues and settles one
 * recognised job and hands back functions to reopen, edit and post it; others tell several days
 * through openToldDays(), or call the draft and unit helpers directly. In the cases that go
 * through a job, the stored result is opened into a start draft, lines are changed, and posting
 * either writes the books or is refused. Opening reads the database anew, so many cases change
 * prices, cards or stock between two openings and compare the drafts. Quantities and prices are
 * typed strings with a decimal comma in a draft, but numbers in the books, with money in kopecks.
 */
import {changedLine} from '#/ui/kit/line-key';
import {eq} from 'drizzle-orm';
import {describe, expect, it, test} from 'vitest';
import {materials, workTypes} from '#/db/schema/ledger';
import {llmJobs} from '#/db/schema/records';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {addBuyItem, listOpenBuy, setBuyDone} from '#/ledger/buying/buy-list';
import type {JobContext} from '#/ledger/jobs/jobs';
import {discardJob, enqueueJob, getJob, saveJobDraft, settleJob, takeJob} from '#/ledger/jobs/jobs';
import type {VoiceOutputResult} from '#/ledger/jobs/voice-output-result';
import {VoiceOutputResultSchema} from '#/ledger/jobs/voice-output-result';
import {getOutputForEdit, updateOutput} from '#/ledger/output/output-edits';
import {outputDraftPool} from '#/ledger/output/draft-pool';
import {listOutputs} from '#/ledger/output/outputs';
import {spentByHand} from '#/ledger/output/spent-without-work';
import {upsertNorm} from '#/ledger/prices/norms';
import {
  objectWorksByIds,
  removeObjectWork,
  setObjectWorkPrice,
} from '#/ledger/prices/object-price-list';
import {isForNextObjects} from '#/ledger/prices/typed-work';
import {listMaterials} from '#/ledger/stock/materials';
import {isInUse} from '#/ledger/stock/reusable';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {deleteMaterial} from '#/ledger/trash/deletion';
import {restoreFromTrash} from '#/ledger/trash/restore';
import {listTrash} from '#/ledger/trash/trash';
import {linesTotal, unitDoubt} from '#/recognition/jobs/typed-lines';
import {expectRefused, TOO_MUCH} from '../../../tests/books/books';
import type {Told} from '../../../tests/books/told-days';
import {openToldDays} from '../../../tests/books/told-days';
import {openWorkBooks} from '../../../tests/books/work-books';
import {receiptItem, RECEIPT} from '../../../tests/server/receipts';
import {bringByCustomer, postDictation, previewWriteoffs, lineDoubts, workedLines} from './booking';
import {openDictation, storeDraft} from './dictation';
import type {VoiceConfirmDraft, VoiceLine, VoiceWorkLine, VoiceWriteoffLine} from './draft';
import {
  changedWork,
  chosenWork,
  mainButton,
  recognisedDraft,
  unheededPrices,
  unitToAdd,
  workToAdd,
  writtenOff,
} from './draft';
import {withWriteoff} from './followed-writeoffs';
import {pricedWorks} from './what-is-meant';

/**
 * The day of the recording and the day of booking differ on purpose, so that a case can tell which
 * of the two a date was taken from.
 */
const RECORDED = '2026-03-09';
const TODAY = '2026-03-11';
const CLIP = 'file:///voice/1.m4a';
const PHOTO = 'file:///photos/1.jpg';

/**
 * Changes to the first work, the first write-off and the first line to buy; whatever is left out
 * keeps the value it was opened with. A date of null means that no date is given, while a missing
 * one becomes TODAY in post().
 */
interface Edits {
  work?: Partial<VoiceWorkLine>;
  used?: Partial<VoiceWriteoffLine>;
  buyQty?: string;
  date?: string | null;
}

/** 2,5 m of a chase listed at 450 ₽ and said to cost 500 ₽, 30 m of cable, and conduit to buy. */
function dictated(context: Partial<JobContext> = {}, whose: 'object' | 'crewObject' = 'object') {
  const books = openWorkBooks();
  const {db, deps} = books;
  const site = books[whose]();
  // The same set-up runs on an object of the user's own or on a crew's object, because prices and
  // the customer's material are treated differently there.
  const chase = books.priced(site, 450_00);
  const cable = books.material();
  const conduit = books.material({name: 'Гофра'});
  // The stock starts at 100 m, so the 30 m of the dictation leave 70 once they are booked. Later
  // cases compare with these two figures.
  books.buy(cable, 100, 60_00);
  const inMetres = {unit: 'м', qty: 2.5};
  // The spoken price differs from the listed one, so that a case can see which of them reaches the
  // draft, the output or the price list.
  const prices = {price: 450_00, amount: 0, spoken_price: 500_00};
  const result: VoiceOutputResult = {
    transcript: 'штробил',
    items: [{...inMetres, ...prices, work_name: 'штробил', work_match: chase, confidence: 1}],
    writeoffs: [{unit: 'м', qty: 30, material_name: 'кабель', material_match: cable, reason: ''}],
    buys: [
      {
        ...inMetres,
        name: 'Гофра',
        material_match: conduit,
        who: 'self',
        due_date: '2026-03-10',
        note: null,
      },
    ],
    warnings: [],
  };
  // The given context is spread last, so a case can replace the kind, the object or the day of the
  // job. The cast below lets through combinations that the type would refuse.
  const job = {kind: 'voice_output', object_id: site, ctx: {today: RECORDED}, ...context};
  const id = enqueueJob(db, {payload_uri: CLIP, context: job as JobContext}, deps);
  // The job is queued, taken and settled in turn, so the draft is built from the JSON stored with
  // the job, not from the object above.
  takeJob(db, id, 0);
  settleJob(db, id, {status: 'done', result_json: JSON.stringify(result)});

  // Each call reads the job and the books again. The non-null assertion only quiets the compiler:
  // for a job that can't be confirmed, null comes through, and one table below expects just that.
  const open = () => openDictation(db, id)!;
  // Taken once, before the case changes anything. Posting uses this snapshot, so it can hold a
  // work or a card that has gone from the books since.
  const opened = open();
  // Builds on the snapshot and not on the latest draft, and attaches one photo each time. It is
  // only evaluated when called, which is why the set-up survives a job that opens as null.
  const edited = ({work = {}, used = {}, buyQty = '2,5'}: Edits): VoiceConfirmDraft => ({
    ...opened.start,
    items: changedLine(opened.start.items, 0, work),
    writeoffs: changedLine(opened.start.writeoffs, 0, used),
    buys: changedLine(opened.start.buys, 0, {qty: buyQty}),
    photos: [PHOTO],
  });
  // The default applies to a missing date only, so null reaches postDictation as it is and can be
  // refused there.
  const post = ({date = TODAY, ...edits}: Edits = {}) =>
    postDictation(db, opened, edited(edits), date, deps);
  const listedPrice = () => pricedWorks(db, site)[0]?.price;
  return {...books, id, site, chase, cable, conduit, result, open, edited, post, listedPrice};
}

describe('opening', () => {
  // The draft takes the listed 450 ₽, though 500 ₽ was said, and keeps the purchase due on the day
  // after the recording. Looking at a dictation must not save a draft, hence the check of
  // draft_json at the end.
  it('goes by the day of the recording, whenever it is opened, and stores nothing', () => {
    const {db, id, chase, cable, open} = dictated();
    expect(open()).toMatchObject({
      hasDraft: false,
      start: {
        date: RECORDED,
        items: [{include: true, work_match: chase, qty: '2,5', price: '450', adding: false}],
        writeoffs: [{include: true, material_id: cable, qty: '30'}],
        buys: [{due_date: '2026-03-10'}],
      },
    });
    expect(getJob(db, id)?.draft_json).toBeNull();
  });

  // A day that was named is taken only if it isn't later than the recording: 8 March stands, while
  // 10 March gives way to the 9th, on which the clip was recorded.
  it.each([
    ['2026-03-08', '2026-03-08'],
    ['2026-03-10', RECORDED],
  ])('takes %s, named as the day of the work, for %s', (work_date, date) => {
    const {db, id, result, open} = dictated();
    const result_json = JSON.stringify({...result, work_date});
    db.update(llmJobs).set({result_json}).where(eq(llmJobs.id, id)).run();
    expect(open().start.date).toBe(date);
  });

  // A price that nobody touched follows the list from 450 to 470, and a typed 430 stays. A typed
  // 500 that was also meant for the list gives way to 470 and loses its updatePrice mark, because
  // the list has changed in the meantime.
  it.each([
    [{}, '470'],
    [{price: '430'}, '430'],
    [{price: '500', updatePrice: true}, '470'],
  ])('of a draft with %j entered in it, goes on at %s once the list changes', (entered, price) => {
    const {db, deps, id, site, chase, open, edited} = dictated();
    const work = {qty: '3', ...entered};
    storeDraft(db, id, edited({work}), deps);
    expect(open().start.items).toMatchObject([work]);
    setObjectWorkPrice(db, chase, 470_00, deps);
    expect(open().start.items).toMatchObject([{qty: '3', price, updatePrice: false}]);
    // The pool of unbooked drafts has to reach the same sum as the screen, in kopecks: 3 × 430 ₽ ×
    // 100 = 129 000 for the typed price.
    const total = 3 * Number(price) * 100;
    expect(outputDraftPool(db, site)).toMatchObject([{total}]);
  });

  it('shows figures as they will be booked, and the price of the list as it is now', () => {
    const {db, deps, id, chase, result, open} = dictated();
    const [[worked], [used]] = [result.items, result.writeoffs];
    // 0.1 + 0.2 is 0.30000000000000004 in floating point and has to show as 0,3; 100 / 3 is cut to
    // three decimals. The spoken price of 0 comes with a transcript that doesn't call the work
    // free, so it counts as no price at all.
    const workedOut = {
      items: [{...worked, qty: 0.1 + 0.2, spoken_price: 0}],
      writeoffs: [{...used, qty: 100 / 3}],
    };
    db.update(llmJobs)
      .set({result_json: JSON.stringify({...result, ...workedOut})})
      .where(eq(llmJobs.id, id))
      .run();
    setObjectWorkPrice(db, chase, 470_00, deps);
    expect(open().start).toMatchObject({
      items: [{qty: '0,3', price: '470', spoken: null}],
      writeoffs: [{qty: '33,333'}],
    });
  });

  // A spoken price of 0 is believed only if the transcript has the word for free as well. Either
  // sign alone raises no question; with both, the listed 450 ₽ is contested.
  it.each([
    ['переклеила три метра бесплатно', 0, ['450']],
    ['переклеила три метра бесплатно', null, []],
    ['переклеила три метра', 0, []],
  ])('asks which price holds where «%s» is heard at %j', (transcript, spoken_price, asked) => {
    const {db, id, result, open} = dictated();
    const items = result.items.map(item => ({...item, spoken_price}));
    db.update(llmJobs)
      .set({result_json: JSON.stringify({...result, transcript, items})})
      .where(eq(llmJobs.id, id))
      .run();
    expect(unheededPrices(open().start).map(({listed}) => listed)).toEqual(asked);
  });

  // What was said may be the price of the whole or of one unit, and the draft needs that of one
  // unit. 12 000 ₽ for 8 gives 1500, and 3600 for 8 gives exactly the listed 450. 1700 stays,
  // though an eighth of it would be 212,50. A quantity of 1 leaves nothing to divide, and with no
  // spoken price the amount is divided: 4000 / 8 = 500.
  it.each([
    ['all of it', 12_000_00, 8, 1500_00],
    ['all of it at the price of the list', 3600_00, 8, 450_00],
    ['one', 1700_00, 8, 1700_00],
    ['one, of which there is one', 28_000_00, 1, 28_000_00],
    ['all of it, as a sum', null, 8, 500_00],
  ])('takes a price that was said for %s as one of a unit', (_, spoken_price, qty, spoken) => {
    const {db, id, result, open} = dictated();
    const items = result.items.map(item => ({...item, spoken_price, qty, amount: 4000_00}));
    db.update(llmJobs)
      .set({result_json: JSON.stringify({...result, items})})
      .where(eq(llmJobs.id, id))
      .run();
    expect(open().start.items[0]).toMatchObject({spoken});
  });

  // Only a lump sum for the whole, told in sets, gets the longer name and stays out of the prices
  // for later objects. Without the words for all of it, or with a measured unit, the work keeps
  // its plain name and is offered to later objects too.
  it.each([
    ['за всю плитку в ванной тридцать пять тысяч', 'компл', 'Плиточные работы полностью', false],
    ['плитка, тридцать пять тысяч', 'компл', 'Плиточные работы', true],
    ['за всю плитку по тысяче', 'м²', 'Плиточные работы', true],
  ])('adds a work that has one price «%s» in %s as «%s»', (transcript, unit, name, alsoDefault) => {
    const {db, id, result, open} = dictated();
    const one = {work_name: 'Плиточные работы', work_match: null, spoken_price: null};
    const items = result.items.map(item => ({...item, ...one, unit, qty: 1, amount: 35_000_00}));
    db.update(llmJobs)
      .set({result_json: JSON.stringify({...result, transcript, items})})
      .where(eq(llmJobs.id, id))
      .run();
    const typed = workToAdd(open().start.items[0]!, false);
    expect(typed).toMatchObject({name, price: '35000'});
    expect(isForNextObjects(typed)).toBe(alsoDefault);
  });

  // With a single work, 12 000 ₽ for 8 would be divided into 1500 each, as in the table above.
  // Here a second work shares the price, so no unit price can be derived and the sum is left
  // undivided.
  it('takes a price for several works as that of none', () => {
    const {db, id, result, open} = dictated();
    const [item] = result.items;
    const items = [{...item!, spoken_price: 12_000_00, qty: 8}, item];
    const transcript = 'ламинат и плинтус, за всё двенадцать тысяч';
    db.update(llmJobs)
      .set({result_json: JSON.stringify({...result, transcript, items})})
      .where(eq(llmJobs.id, id))
      .run();
    expect(open().start.items[0]).toMatchObject({spoken: 12_000_00});
  });

  // Free work without a match is offered at 0 ₽ and not as a default for other objects. If 500 ₽
  // is then entered for it, that contradicts what was said, so the price has to be asked about.
  it('keeps free work that is new to the object, and asks which price holds if another was typed', () => {
    const {db, id, result, open} = dictated();
    const items = result.items.map(item => ({...item, work_match: null, spoken_price: 0}));
    const transcript = 'звонок починил бесплатно';
    db.update(llmJobs)
      .set({result_json: JSON.stringify({...result, transcript, items})})
      .where(eq(llmJobs.id, id))
      .run();
    const [line] = open().start.items;
    expect(workToAdd(line!, false)).toMatchObject({price: '0', alsoDefault: false});
    const added = {...line!, include: true, ...chosenWork(line!, {id: 'new', price: 500_00})};
    expect(unheededPrices({items: [added]})).toHaveLength(1);
  });

  it('doesn’t take the second half of a price for the first, which is all that the answer knew', () => {
    const {object, priced, workType, dictate} = openToldDays();
    const flat = object('Парковая 3');
    const first = priced(flat, 45_000_00, workType('Электрика под ключ, первая половина'));
    const match = (work_name: string) => {
      // The recognised match is the first half in each of the three dictations, since the price
      // list has nothing else. It is opening the draft that compares the words and drops the match
      // where the second half was named; a name without either half keeps it.
      const day = dictate('2026-04-03T18:00:00.000Z', [[first, 1, {work_name}]], [], {}, flat)();
      return day.start.items[0]!.work_match;
    };
    expect(match('первая половина электрики')).toBe(first);
    expect(match('электрика под ключ')).toBe(first);
    expect(match('вторая половина электрики')).toBeNull();
  });

  // The first two lines differ only in the case of a letter and count as the same words. Choosing
  // a work for one of them therefore fills both with its id and price, and leaves the third, with
  // other words, unmatched.
  it('takes a new work that was told for two rooms for both, once it is added', () => {
    const {open} = dictated();
    const [line] = open().start.items;
    const told = (key: number, said: string) => ({...line!, key, said, work_match: null});
    const lines = [told(0, 'Плинтус'), told(1, 'плинтус'), told(2, 'Карниз')];
    const added = changedWork(lines, 0, chosenWork(lines[0]!, {id: 'new', price: 150_00}));
    const taken = {work_match: 'new', price: '150', adding: false};
    expect(added).toMatchObject([taken, taken, {work_match: null}]);
  });

  it('goes on with a draft, and makes up for what an older one lacks', () => {
    const {db, deps, id, open, edited} = dictated();
    const draft = {...edited({work: {qty: '7'}, buyQty: '1'}), date: '2026-03-01'};
    storeDraft(db, id, draft, deps);
    expect(open()).toMatchObject({hasDraft: true, start: draft});

    // This draft has no date, photos or purchases. The entered quantity of 7 survives, the date
    // falls back to the day of the recording, the photos to an empty list, and the purchase to the
    // recognised 2,5 instead of the 1 of the replaced draft.
    saveJobDraft(db, id, {items: draft.items, writeoffs: []}, deps);
    expect(open().start).toMatchObject({
      items: [{qty: '7'}],
      date: RECORDED,
      photos: [],
      buys: [{qty: '2,5'}],
    });
    // Items that aren't a list make the whole draft unusable. Opening then starts from the
    // recognised result, and says that there is no draft, instead of failing.
    saveJobDraft(db, id, {items: 7}, deps);
    expect(open()).toMatchObject({hasDraft: false, start: {items: [{qty: '2,5'}]}});
  });

  // Three jobs that can't be confirmed here: one of another kind, one whose object isn't in the
  // books, and one that belongs to a team's object. Opening answers null and doesn't throw.
  test.each<Partial<JobContext>>([
    {kind: 'voice_receipt'},
    {object_id: 'gone'},
    {team: {space: 'space', object_id: 'theirs'}},
  ])('finds nothing to confirm with %j', context => {
    expect(dictated(context).open()).toBeNull();
  });
});

test('told material takes the card that he has gone to enter it with, and none like it', () => {
  const {db, deps, material, dictate} = openToldDays();
  material({name: 'УЗО-25', unit: 'шт'});
  const used: Told = [['', 2, {material_match: null, material_name: 'УЗО', unit: 'шт'}]];
  const line = {name: 'УЗО', material_match: null, qty: 2, unit: 'шт', amount: 0};
  const bought = [{words: 'УЗО', items: [line]}];
  const day = dictate(`${TODAY}T15:00:00.000Z`, [], used, {bought})();
  // The stored mark says that he left to enter this purchase. It ties the told line to a card of
  // the same name that appears afterwards; the similar УЗО-25, which was there before, must not be
  // taken.
  storeDraft(db, day.job.id, {...day.start, wentToEnter: {'bought 0': TODAY}}, deps);
  const taken = () => openDictation(db, day.job.id)!.start.writeoffs[0]!.material_id;
  expect(taken()).toBeNull();
  const card = material({name: 'УЗО', unit: 'шт'});
  expect(taken()).toBe(card);
});

test('told material takes the card that its receipt has brought since', () => {
  const {deps, material, buy, dictate} = openToldDays();
  const name = 'Труба 20';
  const items = [{name, material_match: null, qty: 12, unit: 'м', amount: 0}];
  const used: Told = [['', 12, {material_match: null, material_name: name}]];
  const bought = [{words: 'трубу взял утром', items}];
  const day = dictate(`${TODAY}T15:00:00.000Z`, [], used, {bought});
  expect(day().start.writeoffs[0]!.material_id).toBeNull();
  // The clock moves on first, so that the purchase is booked after the recording. Its card has a
  // longer name than the one that was told, and still gets the line, with the same 12 m bought.
  deps.at(`${TODAY}T16:00:00.000Z`);
  const card = material({name: 'Труба ПНД 20', unit: 'м'});
  buy(card, 12, 255_00);
  expect(day().start.writeoffs[0]!.material_id).toBe(card);
});

// At first only 3 sockets of another make are in stock, so the 12 told ones are lacking and
// switched off. A later card of exactly the told name is taken even with 11 pieces; a card with a
// longer name is taken only when it covers all 12.
test.each([
  ['once what he bought for it is booked', 'Розетка', 12, ['Розетка']],
  ['on the card that it was booked on', 'Розетка Werkel', 12, ['Розетка Werkel']],
  ['though one more is lacking', 'Розетка', 11, ['Розетка']],
  ['not on one of another name, while there is less of it', 'Розетка Werkel', 11, []],
])('sockets that he has put in are written off %s', (_, name, qty, taken) => {
  const {db, deps, house, socket, material, buy, dictate} = openToldDays();
  const old = material({name: 'Розетка Legrand', unit: 'шт'});
  buy(old, 3, 300_00);
  const used: Told = [['', 12, {material_name: 'Розетка', unit: 'шт', reason: 'поставил'}]];
  const {job, start} = dictate(`${TODAY}T15:00:00.000Z`, [[socket, 12]], used)();
  // The default is evaluated at each call, so shown() without an argument reopens the job after
  // the purchase, while shown(start) looks at the earlier draft.
  const shown = (draft = openDictation(db, job.id)!.start) =>
    writtenOff(draft).map(line => listMaterials(db).find(({id}) => id === line.material_id)?.name);
  expect(shown(start)).toEqual([]);
  expect(start.writeoffs[0]!.isLacking).toBe(true);
  // The draft is saved while the line is still lacking. The later card has to reach a line that
  // was stored, not only one that is built anew from the answer.
  storeDraft(db, job.id, start, deps);
  deps.at(`${TODAY}T16:00:00.000Z`);
  buy(material({name, unit: 'шт'}), qty, 180_00, house);
  expect(shown()).toEqual(taken);
});

test('a mixer that he has put in may be the customer’s, though the last one was bought and used up', () => {
  const {db, deps, house, garage, socket, material, buy, dictate} = openToldDays();
  const mixer = material({name: 'Смеситель', unit: 'шт'});
  buy(mixer, 1, 4300_00, garage);
  // The only mixer was bought for the garage and used up there, so nothing is left to put into the
  // house.
  createManualWriteoff(db, {material_id: mixer, qty: 1, object_id: garage}, deps);
  const used: Told = [[mixer, 1, {unit: 'шт', reason: 'поставил'}]];
  const {start} = dictate(`${TODAY}T15:00:00.000Z`, [[socket, 1]], used)();
  expect(start.writeoffs).toMatchObject([{include: false, isLacking: true, material_id: mixer}]);
  // The line opens switched off, because there is nothing to take it from. It is switched on by
  // hand here, since a line that is off raises no issue in the preview.
  const draft = {...start, writeoffs: start.writeoffs.map(line => ({...line, include: true}))};
  const issues = () => previewWriteoffs(db, house, listMaterials(db), draft, TODAY).issues;
  expect(issues()).toMatchObject([{isPerhapsBrought: true}]);
  expect(issues()[0]!.text).toMatch(/списываете 1 .* Если его привёз заказчик/);
  bringByCustomer(db, house, draft, mixer, TODAY, deps);
  expect(issues()).toEqual([]);
});

test('sockets that he has put in are written off before their receipt is booked, if he told of buying them', () => {
  const {socket, material, dictate} = openToldDays();
  const card = material({name: 'Розетка', unit: 'шт'});
  const told = {material_name: 'Розетка', unit: 'шт', reason: 'поставил'};
  const items = [{...told, name: 'розетки', qty: 10, amount: 0, material_match: card}];
  // The second round tells of the same sockets without a purchase. The length of the list, 1 or 0,
  // doubles as the number of lines expected to be written off: 10 told as bought cover the 8 put
  // in, and without them there is no stock.
  for (const bought of [[{words: 'розетки взял утром', items}], []]) {
    const {start} = dictate(`${TODAY}T15:00:00.000Z`, [[socket, 8]], [[card, 8, told]], {bought})();
    expect(writtenOff(start)).toHaveLength(bought.length);
  }
});

// The norm asks for 14 boxes, one for each unit of work, while he named 12. His own figure wins
// and no second line for the norm may appear, whether or not the answer matched the card, and also
// not after 30 are bought and the saved draft is opened again.
test.each([true, false])(
  'sockets that he has put in and that a norm asks for are written off once, matched: %s',
  isMatched => {
    const {db, deps, house, material, buy, workType, priced, dictate} = openToldDays();
    const type = workType('Установка');
    const card = material({name: 'Подрозетник 68 мм', unit: 'шт'});
    db.update(materials).set({preset_key: 'box'}).where(eq(materials.id, card)).run();
    upsertNorm(db, {work_type_id: type, material_id: card, qty_per_unit: 1}, deps);
    const told = {material_name: 'Подрозетник', unit: 'шт', reason: 'поставил'};
    const used: Told = [[isMatched ? card : '', 12, told]];
    const work: Told = [[priced(house, 300_00, type), 14, {unit: 'шт'}]];
    const {job, start} = dictate(`${TODAY}T15:00:00.000Z`, work, used)();
    const shown = (draft = openDictation(db, job.id)!.start) =>
      writtenOff(draft).map(({material_id, qty}) => [material_id, qty]);
    expect(shown(start)).toEqual([[card, '12']]);
    storeDraft(db, job.id, start, deps);
    deps.at(`${TODAY}T16:00:00.000Z`);
    buy(card, 30, 180_00, house);
    expect(shown()).toEqual([[card, '12']]);
  },
);

test('sacks that were told with their purchase are counted by it, unless he has counted them himself', () => {
  const {db, deps, material, buy, dictate} = openToldDays();
  const putty = material({name: 'Шпаклёвка', unit: 'кг'});
  const sacks: Told = [[putty, 4, {unit: 'мешок'}]];
  const {job, start} = dictate(`${TODAY}T15:00:00.000Z`, [], sacks)();
  storeDraft(db, job.id, start, deps);
  // The receipt says 6 sacks where the books received 120 kg, which makes 20 kg a sack. The 4
  // sacks that were told thus become 80 kg, and the reason keeps what was said.
  const told = receiptItem({material_match: putty, qty: 6, unit: 'мешок', price: null});
  const llm_raw = JSON.stringify({...RECEIPT, items: [told]});
  buy(putty, 120, 27_50, null, {source: 'voice_llm', llm_raw});
  const used = () => openDictation(db, job.id)!.start.writeoffs[0]!;
  expect(used()).toMatchObject({qty: '80', unit: 'кг', reason: 'вы сказали 4\u00a0мешка'});
  // A quantity entered by hand must not be counted over again by the purchase, so the 3 stays as
  // it was typed.
  const writeoffs = withWriteoff(db, start.writeoffs, 0, {qty: '3'});
  storeDraft(db, job.id, {...start, writeoffs}, deps);
  expect(used().qty).toBe('3');
});

// The size of the sack comes from the name of the chosen card: 7 × 25 = 175 kg of glue, 7 × 30 =
// 210 kg of plaster. The tape is kept in metres and has no such size, so it goes back to 7 sacks
// without the remark.
test('sacks count by the material that is chosen for them, and anew by each other one', () => {
  const {db, material, dictate} = openToldDays();
  const [glue, plaster, tape] = [
    material({name: 'Клей Ceresit CM 17 25 кг', unit: 'кг'}),
    material({name: 'Ротбанд 30 кг', unit: 'кг'}),
    material({name: 'Лента', unit: 'м'}),
  ];
  const told: Told = [
    [null!, 7, {unit: 'мешок', material_name: 'семнадцатый', reason: 'назвал сам'}],
  ];
  // Kept between the choices on purpose. Each new card has to count from the 7 sacks that were
  // told, not from the kilograms that the previous card gave.
  let {writeoffs} = dictate(`${TODAY}T15:00:00.000Z`, [], told)().start;
  const taken = (material_id: string) => {
    writeoffs = withWriteoff(db, writeoffs, 0, {material_id});
    const {qty, unit, reason} = writeoffs[0]!;
    return [qty, unit, reason];
  };
  const counted = 'назвал сам, вы сказали 7\u00a0мешков';
  expect(taken(glue)).toEqual(['175', 'кг', counted]);
  expect(taken(plaster)).toEqual(['210', 'кг', counted]);
  expect(taken(tape)).toEqual(['7', 'мешок', 'назвал сам']);
  // Once he has entered 160 kg himself, choosing a card again leaves that figure alone, and the
  // reason no longer mentions sacks.
  writeoffs = withWriteoff(db, writeoffs, 0, {qty: '160', unit: 'кг'});
  expect(taken(glue)).toEqual(['160', 'кг', 'назвал сам']);
});

// He enters 150 kg for 6 sacks, which makes 25 kg each, so 2 sacks of the next day are 50 kg. If
// the booked record no longer says 150, or doesn't hold his figure alone, no size is derived and
// the sacks stay as told.
test.each<[string, {room?: string}, number, object]>([
  ['are known the next day, wherever they were bought', {}, 150, {qty: '50', unit: 'кг'}],
  ['tell nothing once the record is corrected', {}, 75, {qty: '2', unit: 'мешок'}],
  [
    'tell nothing where another room’s went by norm',
    {room: 'кухня'},
    150,
    {qty: '2', unit: 'мешок'},
  ],
])('sacks that he has counted himself %s', (_, place, left, next) => {
  const {db, deps, house, material, workType, priced, buy, dictate, book} = openToldDays();
  const putty = material({name: 'Шпаклёвка', unit: 'кг'});
  buy(putty, 300, 20_00);
  const type = workType('Шпаклевание');
  upsertNorm(db, {work_type_id: type, material_id: putty, qty_per_unit: 1}, deps);
  const work = priced(house, 300_00, type);
  const tell = (day: string, qty: number, works: Told) =>
    dictate(`${day}T15:00:00.000Z`, works, [[putty, qty, {unit: 'мешок', ...place}]])();
  // When a room is named, the second work lies in another one and draws putty by the norm, 60 × 1
  // kg. The written-off total then isn't that of the 6 sacks alone.
  const first = tell('2026-03-09', 6, [[work, 30, place], [work, 60, place.room ? {room: 'зал'} : {}]]); // prettier-ignore
  expect(first.start.writeoffs[0]).toMatchObject({qty: '6', unit: 'мешок'});
  const writeoffs = withWriteoff(db, first.start.writeoffs, 0, {qty: '150', unit: 'кг'});
  book(first, {...first.start, writeoffs});
  // Only the corrected row goes through here: the booked output is edited down to 75 kg, which no
  // longer agrees with the 150 that he counted.
  if (left !== 150) {
    const {output, items} = getOutputForEdit(db, listOutputs(db)[0]!.id)!;
    const corrected = {...output, items, writeoffs: [{material_id: putty, qty: left}]};
    updateOutput(db, output.id, corrected, deps);
  }
  expect(tell('2026-03-10', 2, [[work, 1]]).start.writeoffs[0]).toMatchObject(next);
});

// He counts one can as 9 l. If the purchase had a single size, the next 2 cans follow him with 18
// l; if it had cans of 9 and 2,5 l, there is no telling which were used, and the cans stay
// uncounted.
test.each([
  ['of one size', [18], {qty: '18', unit: 'л'}],
  ['of two sizes', [9, 2.5], {qty: '2', unit: 'банка'}],
])('a can that he has counted himself tells of others only where they are %s', (_, sizes, next) => {
  const {db, deps, material, socket, dictate, book} = openToldDays();
  const paint = material({name: 'Краска', unit: 'л'});
  const items = sizes.map(qty => ({material_id: paint, qty, price: 600_00}));
  const llm_raw = JSON.stringify(RECEIPT);
  createManualPurchase(db, {doc_date: '2026-03-08', items, source: 'receipt_llm', llm_raw}, deps);
  const tell = (day: string, qty: number) =>
    dictate(`${day}T15:00:00.000Z`, [[socket, 1]], [[paint, qty, {unit: 'банка'}]])();
  const {start, ...first} = tell('2026-03-09', 1);
  const writeoffs = withWriteoff(db, start.writeoffs, 0, {qty: '9', unit: 'л'});
  book({...first, start}, {...start, writeoffs});
  expect(tell('2026-03-10', 2).start.writeoffs[0]).toMatchObject(next);
});

// Two packs were booked unchanged on a card kept in pieces, so three packs become 3 pieces without
// a question. On a card kept in kilograms the same booking says nothing about weight, and the unit
// stays as it was told.
test.each([
  ['шт', {qty: '3', unit: 'шт'}],
  ['кг', {qty: '3', unit: 'пачки'}],
])('packs that he has booked as so many %s are booked so again: %j', (unit, next) => {
  const {material, buy, socket, dictate, book} = openToldDays();
  const clips = material({name: 'Зажимы', unit});
  buy(clips, 10, 640_00);
  const tell = (day: string, qty: number) =>
    dictate(`${day}T15:00:00.000Z`, [[socket, 1]], [[clips, qty, {unit: 'пачки'}]])();
  book(tell('2026-03-09', 2));
  expect(tell('2026-03-10', 3).start.writeoffs[0]).toMatchObject(next);
});

// Case, spaces, a full stop and grammatical endings make no difference between units, and an empty
// unit raises no doubt. A pack against a piece does, because the number itself may be wrong and
// not merely the word.
test.each([
  ['метров', 'м', null],
  [' Шт. ', 'шт', null],
  ['', 'шт', null],
  ['упаковки', 'уп', null],
  ['рулон', 'рулон', null],
  ['упаковки', 'шт', 'вы сказали «упаковки», на складе «шт» - пересчитайте количество в шт'],
])('a quantity in «%s» of what is counted in «%s»: %s', (said, counted, doubt) => {
  expect(unitDoubt(said, counted)).toBe(doubt);
});

// Counting words are turned into pieces: one ten is 10, one pair is 2. In a correction the earlier
// quantity is told in the same unit and has to be multiplied too, so 2 pairs become 4; otherwise
// the difference would be wrong.
test('work that was told as «десяток» and «пара» is counted', () => {
  const line = (qty: number, unit: string, was_qty?: number) => {
    return {work_name: 'Установка розетки', qty, unit, is_correction: Boolean(was_qty), was_qty};
  };
  const items = [line(1, 'десяток'), line(1, 'пара', 2), line(3, 'шт')];
  const result = VoiceOutputResultSchema.parse({items});
  const lists = {works: [], materials: [], buyable: [], packOf: () => null};
  const drafted = recognisedDraft(result, lists, TODAY).items;
  expect(drafted.map(({qty, unit, corrects}) => [qty, unit, corrects?.was])).toEqual([
    ['10', 'шт', undefined],
    ['2', 'шт', 4],
    ['3', 'шт', undefined],
  ]);
});

// A sheet of 2500 × 1200 mm covers 3 m², so 12 sheets are 36 m² of work, and the norm of 1,05
// makes 37,8 m² of board. With two layers, or a price for each sheet, the area doesn't follow from
// the sheets: the work stays at 12 and the norm gives 12,6.
test.each<[string, object, string, number?]>([
  ['двенадцать листов прикрутила', {qty: '36', asSaid: 'вы сказали 12\u00a0листов'}, '37,8'],
  ['двенадцать листов в два слоя', {qty: '12', unit: 'листов'}, '12,6'],
  ['двенадцать листов, по три тысячи', {qty: '12', unit: 'листов'}, '12,6', 3000_00],
])(
  '«%s» is as much work as the sheets of its norm cover',
  (transcript, work, used, spoken_price) => {
    const {db, deps, material, workType, priced, house, dictate} = openToldDays();
    const type = workType('Монтаж ГКЛ');
    // Set directly on the work type, so that the work is measured in the same unit as the area of
    // its sheets.
    db.update(workTypes).set({unit: 'м²'}).where(eq(workTypes.id, type)).run();
    const sheet = material({name: 'ГКЛ 2500х1200', unit: 'м²'});
    upsertNorm(db, {work_type_id: type, material_id: sheet, qty_per_unit: 1.05}, deps);
    const told: Told = [[priced(house, 1100_00, type), 12, {unit: 'листов', spoken_price}]];
    const {start} = dictate(`${TODAY}T15:00:00.000Z`, told, [], {transcript})();
    expect(start).toMatchObject({items: [work], writeoffs: [{qty: used}]});
  },
);

// A bare name takes a card only if there is exactly one candidate. Two cards of that name, or one
// that another line already holds, leave the line unmatched. A shipped card counts once it has an
// average price, even if its stock is 0.
test.each([
  ['the only card', ['Розетка Legrand Valena бел.', 'Подрозетник 68 мм'], '1', '0'],
  ['none of two', ['Розетка Legrand Valena бел.', 'Розетка Schneider'], null, null],
  ['none that another line has by the norm', ['Розетка Legrand Valena бел.'], '0', null],
  ['no shipped card that was never bought', ['Розетка RJ-45 накладная'], '1', null, 0],
  ['a shipped card that was bought', ['Розетка RJ-45 накладная'], '1', '0', 90_00],
])(
  '«Розетка» that the answer gives no card takes %s of that name',
  (_, names, other, card, price?: number) => {
    // Rows without a price stand for ordinary cards. With a price the card is marked as shipped,
    // and an average price of 0 means that it was never bought.
    const shipped = price === undefined ? {} : {preset_key: 'a', avg_price: price, stock_qty: 0};
    const materials = names.map((name, i) => ({id: String(i), name, unit: 'шт', ...shipped}));
    const line = {material_name: 'розетка', material_match: null, qty: 3, unit: 'шт'};
    const writeoffs = [line, {...line, material_name: 'по норме', material_match: other}];
    const result = VoiceOutputResultSchema.parse({items: [], writeoffs});
    const lists = {works: [], materials, buyable: [], packOf: () => null};
    expect(recognisedDraft(result, lists, TODAY).writeoffs[0]?.material_id).toBe(card);
  },
);

// Against square metres, plain metres from his mouth pass without a question and only linear
// metres are asked about. On a receipt all three are asked about, because there metres are taken
// at their word.
test.each([
  ['вы сказали', [false, false, true]],
  ['в чеке', [true, true, true]],
] as const)('a tiler calls his square metres «метров», a shop does not: %s', (source, isAsked) => {
  const doubts = ['метров', 'м', 'погонных метров'].map(said => unitDoubt(said, 'м²', source));
  expect(doubts.map(doubt => doubt !== null)).toEqual(isAsked);
});

describe('booking', () => {
  // On his own object the typed price counts, 2,5 × 480 = 1200 ₽. On a crew's object the listed
  // price holds whatever was typed, 2,5 × 450 = 1125 ₽. The screen's sum is worked out before
  // posting, so the two are compared independently.
  test.each([
    ['object', 1200_00],
    ['crewObject', 1125_00],
  ] as const)('books on the %s the sum that the screen shows', (whose, sum) => {
    const {db, site, open, edited, post} = dictated({}, whose);
    const edits = {work: {price: '480'}, used: {include: false}};
    const shown = linesTotal(
      workedLines(edited(edits), pricedWorks(db, site), open().isCrewObject),
    );
    post(edits);
    expect([shown, listOutputs(db)[0]!.total]).toEqual([sum, sum]);
  });

  it('writes the buy list, the new price and the output together, and only once', () => {
    const {db, cable, conduit, result, post, card, listedPrice} = dictated();
    // The quantity is a sum, 2+0,5, and is worked out to 2,5; at 480 ₽ that makes 1200. Posting
    // returns the files that are no longer needed: the clip, but not the photo, which now belongs
    // to the output.
    expect(post({work: {updatePrice: true, price: '480', qty: '2+0,5'}})).toEqual([CLIP]);
    expect(getOutputForEdit(db, listOutputs(db)[0]!.id)).toMatchObject({
      output: {
        total: 1200_00,
        work_date: TODAY,
        source: 'voice_llm',
        transcript: 'штробил',
        llm_raw: JSON.stringify(result),
      },
      photos: [PHOTO],
    });
    // The output is booked at the typed 480 ₽, yet the price list takes the 500 ₽ that were
    // spoken. The 30 m of cable are off the stock as well.
    expect([listedPrice(), card(cable)[0]]).toEqual([500_00, 70]);
    expect(listOpenBuy(db)).toMatchObject([{material_id: conduit, qty: 2.5}]);
    // The second posting is refused because the job is already settled, so neither the purchase
    // nor the write-off can be entered twice.
    expectRefused(db, post, 'Эта запись уже проведена или отброшена');
  });

  // Choosing a work for an unmatched line must not remove its mark as a correction, or the
  // corrected quantity would be booked a second time as new work.
  it('books no correction as new work, though its work had to be chosen first', () => {
    const {db, chase, post} = dictated();
    const line = {include: true, corrects: {was: 2}};
    post({work: {...line, ...chosenWork(line, {id: chase, price: 450_00})}});
    expect(listOutputs(db)).toEqual([]);
  });

  it('adds only to the buy list when no work is switched on, and lets the photos go', () => {
    const {db, cable, post, edited, card} = dictated();
    // The date may be missing here, since only purchases are left and they don't need a day of
    // work.
    const edits = {work: {include: false}, used: {include: false}, date: null};
    expect(mainButton(edited(edits), false)).toEqual({
      title: 'Добавить в «Купить»',
      disabled: false,
    });
    const {buys} = edited(edits);
    // Purchases that are already on the list and switched off leave nothing to write, but the
    // button has to stay enabled so that the dictation can be closed.
    const listed = buys.map(line => ({...line, include: false, isListed: true}));
    expect(mainButton({...edited(edits), items: [], writeoffs: [], buys: listed}, true)).toEqual({
      title: 'Готово',
      disabled: false,
    });
    expect(post(edits)).toEqual([CLIP, PHOTO]);
    expect([listOpenBuy(db).length, listOutputs(db).length, card(cable)[0]]).toEqual([1, 0, 100]);
  });

  // Without work there is no output to hold the material, so the 30 m are booked by hand against
  // the object and the day. The photo has nothing to belong to either, and is returned along with
  // the clip.
  it('writes material off by hand that was told without work, and uses a tool', () => {
    const {db, site, cable, post, edited, card} = dictated();
    const edits = {work: {include: false}};
    expect(mainButton(edited(edits), true).title).toBe('Списать и добавить в «Купить»');
    expect(mainButton(edited(edits), false).disabled).toBe(true);
    expect(post(edits)).toEqual([CLIP, PHOTO]);
    expect([listOutputs(db).length, card(cable)[0]]).toEqual([0, 70]);
    expect(spentByHand(db, site, TODAY)).toEqual(new Map([[cable, 30]]));

    const other = dictated();
    const drill = other.material({name: 'Бур', is_reusable: true});
    // A reusable tool goes through the same line, but ends up in use on the object. It needs books
    // of its own, because the first dictation has already been posted.
    other.post({...edits, used: {material_id: drill, qty: '1'}});
    expect(isInUse(other.db, drill, other.site)).toBe(true);
  });

  // Each row spoils one field of an otherwise valid draft. 0,0001 is a positive number but below
  // the three decimals that are kept. 999999999 gets another message than the longer number, as
  // there it is the sum that is refused and not the quantity.
  test.each<[Edits, string]>([
    [{date: null}, 'Проверьте дату работ'],
    [{work: {work_match: null}}, 'Выберите работу из прайса для «Штробил» или снимите галку'],
    [{work: {qty: '0'}}, 'Проверьте объём и цену: «Штробил»'],
    [{work: {qty: '99999999999999'}}, 'Проверьте объём и цену: «Штробил»'],
    [{work: {price: ''}}, 'Проверьте объём и цену: «Штробил»'],
    [{work: {qty: '999999999', updatePrice: true}}, `${TOO_MUCH}: «Штробил»`],
    [{used: {material_id: 'gone'}}, 'Выберите материал для «Кабель» или снимите галку'],
    [{used: {qty: '0,0001'}}, 'Проверьте количество списания: «Кабель»'],
    [{used: {qty: '99999999999999'}}, 'Проверьте количество списания: «Кабель»'],
    [{buyQty: '0'}, 'Проверьте количество: «Гофра»'],
  ])('refuses %j and writes nothing', (edits, message) => {
    const {db, post} = dictated();
    // The draft also has valid lines that could have been written first, so the refusal has to
    // leave the books untouched as a whole.
    expectRefused(db, () => post(edits), message);
  });

  // The doubt gives the quantity in the unit of the books beside the unit that was said. It covers
  // works against the price list and material against the stock, and a line that is switched off
  // raises none.
  it('names what was said in another unit than the books count in, and is booked', () => {
    const {db, site, edited} = dictated();
    const doubts = (edits: Edits) => lineDoubts(db, site, edited(edits));
    const sacks = {qty: '2', unit: 'мешка'};
    expect(doubts({work: {unit: 'кг'}, used: sacks})).toEqual([
      '«Штробил», 2,5 м: вы сказали «кг», в прайсе «м» - пересчитайте количество в м.',
      '«Кабель», 2 м: вы сказали «мешка», на складе «м» - пересчитайте количество в м.',
    ]);
    expect(doubts({used: {...sacks, include: false}})).toEqual([]);
  });

  // Lines are alike if work or material, quantity and room agree. Without a note, a line with no
  // room might lie in the kitchen too, so it is asked about.
  it.each(['items', 'writeoffs'] as const)('asks of %s that stand in a room twice alike', lines => {
    const {db, site, edited} = dictated();
    const start = edited({});
    const [line] = start[lines];
    const doubts = (note: string, ...more: Partial<VoiceLine>[]) => {
      // The added lines copy the first one and need keys of their own, or they couldn't be told
      // apart from it.
      const all = [line, ...more.map((other, i) => ({...line, key: 9 + i, ...other}))];
      return lineDoubts(db, site, {...start, note, [lines]: all}).length;
    };
    expect(doubts('')).toBe(0);
    expect(doubts('', {})).toBe(1);
    expect(doubts('', {room: 'Кухня'})).toBe(1);
    // Sockets and switches are one work in the price list.
    expect(doubts('', {said: 'Выключатель'})).toBe(0);
    // The note supplies the room for lines without one, so the first line is in the bathroom and
    // the second in the kitchen. The third differs in quantity and the fourth is switched off, so
    // no two of them are alike.
    expect(doubts('Ванная', {room: 'Кухня'}, {qty: '7'}, {include: false})).toBe(0);
  });

  // Both works need 5 × 2 = 10 m by their norms, so equal lines are to be expected and aren't
  // asked about. Two lines of 30 m that he named himself may be the same cable told twice, and
  // bring one question.
  it('asks nothing of two works that take as much of a material by its norm', () => {
    const {db, deps, house, socket, breaker, cable, dictate} = openToldDays();
    for (const {work_type_id} of objectWorksByIds(db, [socket, breaker])) {
      upsertNorm(db, {work_type_id, material_id: cable, qty_per_unit: 2}, deps);
    }
    const doubts = (each: number, reason: string) => {
      const works: Told = [[socket, 5], [breaker, 5]]; // prettier-ignore
      const used: Told = [[cable, each, {reason}], [cable, each, {reason}]]; // prettier-ignore
      return lineDoubts(db, house, dictate(`${TODAY}T17:00:00.000Z`, works, used)().start);
    };
    expect(doubts(10, 'по норме')).toEqual([]);
    expect(doubts(30, 'назвал сам')).toEqual([
      expect.stringMatching(/^«Кабель»: 30 м стоит здесь дважды/),
    ]);
  });

  // The preview still has an issue here, but without the offer to enter the material as brought by
  // the customer, which it makes for the same wish on his own object in the next case.
  it('asks for nothing of the customer on a crew’s object, where it could not be entered', () => {
    const {db, deps, site, cable, edited} = dictated({}, 'crewObject');
    const wish = {name: '', material_id: cable, object_id: site, who: 'customer'} as const;
    addBuyItem(db, wish, deps);
    const {issues} = previewWriteoffs(db, site, listMaterials(db), edited({}), TODAY);
    expect(issues.map(({isPerhapsBrought = false}) => isPerhapsBrought)).toEqual([false]);
  });

  it('takes for the customer’s what he was to bring, once he has brought it', () => {
    const {db, deps, site, cable, object, edited, open, at} = dictated();
    const preview = () => previewWriteoffs(db, site, listMaterials(db), edited({}), TODAY);
    const want = (object_id: string, qty: number) =>
      addBuyItem(db, {name: '', material_id: cable, qty, object_id, who: 'customer'}, deps);
    // The first wish belongs to another object and must not matter here. Only the one for this
    // object raises the question, even though 100 m of his own cable are in stock.
    want(object('Дача'), 30);
    expect(preview().issues).toEqual([]);
    want(site, 30);
    expect(preview().issues).toMatchObject([{material_id: cable, isPerhapsBrought: true}]);
    bringByCustomer(db, site, open().start, cable, TODAY, deps);
    expect(preview().issues).toEqual([]);
    expect([...preview().sources.values()]).toEqual(['заказчика 30\u00a0м (0\u00a0₽)']);
    // Bringing it settles the wish for this object and leaves the other open. The cable now comes
    // from the customer at 0 ₽.
    expect([listOpenBuy(db).length, at(cable, site)]).toEqual([1, [0, 30]]);
  });

  // There is no wish and no purchase of the conduit at all. Having nothing of it is enough to
  // suppose that the customer brought it.
  it('takes for the customer’s also what nobody was to bring and the user has never bought', () => {
    const {db, deps, site, conduit, edited} = dictated();
    const used = {material_id: conduit};
    const preview = () =>
      previewWriteoffs(db, site, listMaterials(db), edited({used}), TODAY).issues;
    expect(preview()).toMatchObject([{material_id: conduit, isPerhapsBrought: true}]);
    bringByCustomer(db, site, edited({used}), conduit, TODAY, deps);
    expect(preview()).toEqual([]);
  });

  it('asks for the customer’s own where it was ticked off, by a name without a card', () => {
    const {db, deps, site, cable, edited, open} = dictated();
    const preview = () => previewWriteoffs(db, site, listMaterials(db), edited({}), TODAY).issues;
    const wish = {name: 'кабель', qty: 80, unit: 'м', object_id: site, who: 'customer'} as const;
    // The wish has only a name, and ticking it off creates no stock. It still has to be linked to
    // the cable's card by that name, although the letter case differs.
    setBuyDone(db, addBuyItem(db, wish, deps), true, deps);
    expect(preview()).toMatchObject([{material_id: cable, isPerhapsBrought: true}]);
    bringByCustomer(db, site, open().start, cable, TODAY, deps);
    expect(preview()).toEqual([]);
  });

  it('wants no more of the customer what he has given, unless it is due later or wanted again', () => {
    const {db, deps, house, garage, socket, cable, tape, dictate, book} = openToldDays();
    deps.at('2026-03-10T18:00:00.000Z');
    // The first three wishes are met by what he says was given. The skirting is due a day after
    // the work, and the last two belong to another object and to another buyer, so they have to
    // stay.
    const wishes = [
      {name: 'Плитка настенная', due_date: TODAY},
      {name: 'Кабель', material_id: cable},
      {name: 'Лента', material_id: tape},
      {name: 'Плинтус', due_date: '2026-03-12'},
      {name: 'Плитка', object_id: garage},
      {name: 'Плитка', who: 'self'},
    ] as const;
    for (const wish of wishes) addBuyItem(db, {object_id: house, who: 'customer', ...wish}, deps);
    // The quantity is 0, because he tells only that the customer gave it, not how much. Without a
    // card the wish is found by name, and the short name also covers the longer one on the list.
    const gave = (material_name: string, material_match: string | null = null): Told[number] => {
      return ['', 0, {material_match, material_name, reason: 'дал заказчик'}];
    };
    const used = [gave('плитка'), gave('кабель', cable), gave('лента', tape), gave('плинтус')];
    // The same dictation asks the customer for 5 m more of the tape. Clearing what was given must
    // not clear this new wish, so one line of tape remains.
    const more = {name: 'Лента', material_match: tape, qty: 5, unit: 'м', who: 'customer'};
    const buys = [{...more, due_date: null, note: null}];
    const day = dictate(`${TODAY}T15:00:00.000Z`, [[socket, 2]], used, {buys})();
    deps.at(`${TODAY}T16:00:00.000Z`);
    book(day);
    const left = listOpenBuy(db).map(({name, object_id, who}) => [name, object_id, who]);
    expect(left).toEqual([
      ['Плинтус', house, 'customer'],
      ['Лента', house, 'customer'],
      ['Плитка', garage, 'customer'],
      ['Плитка', house, 'self'],
    ]);
  });

  it('asks no more once his own was used all the same since the customer’s was ticked off', () => {
    const {db, deps, site, cable, edited} = dictated();
    const preview = () => previewWriteoffs(db, site, listMaterials(db), edited({}), TODAY).issues;
    const use = () => createManualWriteoff(db, {material_id: cable, qty: 1, object_id: site}, deps);
    // This use comes before the wish is ticked off and proves nothing, so the question is still
    // asked afterwards. Only the second use, a day after the ticking, shows that he goes on with
    // his own cable.
    use();
    deps.at('2026-03-12T09:00:00.000Z');
    const wish = {name: 'кабель', qty: 80, unit: 'м', object_id: site, who: 'customer'} as const;
    setBuyDone(db, addBuyItem(db, wish, deps), true, deps);
    expect(preview()).toMatchObject([{isPerhapsBrought: true}]);
    deps.at('2026-03-13T09:00:00.000Z');
    use();
    expect(preview()).toEqual([]);
  });

  // One answer covers both lines of the material, 30 + 20 = 50 m, whether the wish named 50 or no
  // quantity. Taking only the first line would leave 20 m in question.
  it.each([undefined, 50])('takes all of it, told of two rooms, where %s was to come', qty => {
    const {db, deps, site, cable, edited, open, at} = dictated();
    addBuyItem(db, {name: '', material_id: cable, qty, object_id: site, who: 'customer'}, deps);
    const [first] = open().start.writeoffs;
    const draft = {...edited({}), writeoffs: [first!, {...first!, key: 1, qty: '20'}]};
    bringByCustomer(db, site, draft, cable, TODAY, deps);
    expect(previewWriteoffs(db, site, listMaterials(db), draft, TODAY).issues).toEqual([]);
    expect(at(cable, site)).toEqual([0, 50]);
  });

  it('asks for the material of what was said and not recognised', () => {
    const {db, deps, id, cable, result, buy, material, open, card} = dictated();
    const [used] = result.writeoffs;
    const writeoffs = [{...used, material_match: null, qty: 33}];
    const result_json = JSON.stringify({...result, writeoffs});
    db.update(llmJobs).set({result_json}).where(eq(llmJobs.id, id)).run();
    // Opened before the thicker cable exists. A card that is entered while the draft is on the
    // screen must still be accepted when it is posted.
    const opened = open();
    const postWith = (material_id: string | null) => {
      const chosen = withWriteoff(db, opened.start.writeoffs, 0, {material_id});
      postDictation(db, opened, {...opened.start, writeoffs: chosen}, TODAY, deps);
    };
    expectRefused(db, () => postWith(null), 'Выберите материал для «Кабель» или снимите галку');
    // A receipt that was booked meanwhile.
    const thicker = material({name: 'Кабель толстый'});
    buy(thicker, 50, 80_00);
    postWith(thicker);
    // The 33 m come off the chosen card only, 50 - 33 = 17, and the other cable keeps its 100.
    expect([card(cable)[0], card(thicker)[0]]).toEqual([100, 17]);
  });

  it('takes a work or a material that has gone since for no match', () => {
    const {db, deps, chase, conduit, open, post} = dictated();
    deleteMaterial(db, conduit, deps);
    removeObjectWork(db, chase, deps);
    // A reopened draft drops the missing work and offers to add it. The posting below uses the
    // snapshot, which still has the old id, so posting has to look the work up again by itself.
    expect(open().start.items).toMatchObject([{work_match: null, adding: true}]);
    expectRefused(db, post, 'Выберите работу из прайса для «Штробил» или снимите галку');
    post({work: {include: false}});
    // The deleted card doesn't block the purchase: it goes on the list by its name alone.
    expect(listOpenBuy(db)).toMatchObject([{name: 'Гофра', material_id: null}]);
  });

  // Either line would fit into the 100 m, but 30 + 80 = 110 don't, so the lines of one material
  // have to be added up before they are compared with the stock. With the second line off, 30 m
  // are covered and nothing is reported.
  it('warns of a material by the sum of its lines that are switched on', () => {
    const {db, site, open} = dictated();
    const {start} = open();
    const line = start.writeoffs[0]!;
    const preview = (second: Partial<VoiceWriteoffLine>) => {
      const writeoffs = [line, {...line, key: 1, ...second}];
      return previewWriteoffs(db, site, listMaterials(db), {...start, writeoffs}, null);
    };
    expect(preview({qty: '80'}).issues[0]?.text).toContain('100\u00a0м, списываете 110');
    const {issues, sources, less} = preview({qty: '80', include: false});
    expect([issues, sources]).toEqual([[], new Map([[0, 'со склада 30\u00a0м']])]);
    expect(less()).toEqual({spent: [], lacking: []});
  });
});

it('asks about material that is named alone after the work of the day has taken it', () => {
  const {db, site, open, post} = dictated();
  const {start} = open();
  post();
  // Previews the draft as it was before posting. Told without its work, the cable might be the
  // same 30 m that the work of that day has just taken; told along with work, it counts as further
  // use and isn't questioned.
  const told = (include: boolean) => {
    const items = start.items.map(line => ({...line, include}));
    const {issues} = previewWriteoffs(db, site, listMaterials(db), {...start, items}, TODAY);
    return issues.map(({text}) => text);
  };
  expect(told(false)).toEqual([expect.stringContaining('уже списано с работой')]);
  expect(told(true)).toEqual([]);
});

describe('discarding', () => {
  it('can be taken back, with the clip, the photos and all that was corrected', () => {
    const {db, deps, id, edited, open, post} = dictated();
    // Saved first, because only a stored draft can come back with the job. The comparison after
    // the restoring covers the photo and the clip's path as well.
    storeDraft(db, id, edited({}), deps);
    const {start, job} = open();
    discardJob(db, id, deps);
    expectRefused(db, post, 'Эта запись уже проведена или отброшена');
    restoreFromTrash(db, listTrash(db, deps)[0]!.id, deps);
    expect(open()).toMatchObject({start, job: {payload_uri: job.payload_uri}});
    post();
  });

  // A booked job is final: discarding it changes nothing and puts nothing in the trash, and
  // storing a draft answers false instead of throwing.
  it('leaves a job alone that was booked, and stores no draft there', () => {
    const {db, deps, id, edited, post} = dictated();
    post();
    const booked = getJob(db, id);
    discardJob(db, id, deps);
    expect(storeDraft(db, id, edited({}), deps)).toBe(false);
    expect([getJob(db, id), listTrash(db, deps)]).toEqual([booked, []]);
  });
});

// A quantity of 1 without a unit is taken for a lump sum and counted as one piece, and a spoken
// unit is brought to its short form. For 50 without a unit nothing can be concluded, so the unit
// stays empty.
test.each([
  ['a lump sum', '', '1', 'шт'],
  ['metres', 'метров', '1', 'м'],
  ['an area without its unit', '', '50', ''],
])('a new work that was told as %s is added in its unit', (_, unit, qty, expected) => {
  expect(unitToAdd({unit, qty})).toBe(expected);
});
