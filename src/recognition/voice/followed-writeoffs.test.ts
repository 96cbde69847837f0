/*
 * Checks how the materials of a dictated day follow its works: what a norm asks for is added,
 * counted again when a work changes, and left out where something he told stands for it. Each test
 * opens its own books, sets a norm for a type of work, and puts in a dictation with its works and
 * used materials. The draft read from it is then changed, stored, opened again, moved to another
 * object or booked. What is compared is either the write-off lines of the draft or the rows that
 * booking has left in the ledger. Expected amounts are the norm times the amount of work, unless
 * he named his own.
 */
import {changedLine} from '#/ui/kit/line-key';
import {eq} from 'drizzle-orm';
import {describe, expect, it, test} from 'vitest';
import {outputs, writeoffs} from '#/db/schema/ledger';
import type {JobContext} from '#/ledger/jobs/jobs';
import {enqueueJob, settleJob, takeJob} from '#/ledger/jobs/jobs';
import {upsertNorm} from '#/ledger/prices/norms';
import {objectWorksByIds} from '#/ledger/prices/object-price-list';
import {listMaterials} from '#/ledger/stock/materials';
import type {Told} from '../../../tests/books/told-days';
import {openToldDays} from '../../../tests/books/told-days';
import {openWorkBooks} from '../../../tests/books/work-books';
import {openDictation, storeDraft} from './dictation';
import type {VoiceConfirmDraft, VoiceWorkLine} from './draft';
import {included, writtenOff} from './draft';
import {staleWriteoffs, withUsual, withWorks, withWriteoff} from './followed-writeoffs';
import {moveDictation} from './other-object';

/**
 * Marks an amount as his own word. Such an amount is kept when the works change, while one with
 * the reason «по норме» is counted again.
 */
const NAMED = {reason: 'назвал сам'};

/** Laying forty metres, which takes a metre of the thin cable and a clip each by the norm. */
function dictated(
  isMatched: boolean,
  used: {said: string; card?: string; unit?: string; qty?: number},
) {
  const {db, deps, object, workType, priced, material} = openWorkBooks();
  const [house, garage] = [object(), object('Гараж')];
  const laying = workType('Прокладка');
  // Both objects price the same type of work, so a day that is moved finds its counterpart there,
  // and the norm, which hangs on the type, still holds.
  const works = {house: priced(house, 100, laying), garage: priced(garage, 100, laying)};
  const cards = new Map(
    [
      {name: 'Кабель 1,5', unit: 'м'},
      {name: 'Кабель 2,5', unit: 'м'},
      {name: 'Клипса', unit: 'шт'},
      {name: 'Труба', unit: 'м'},
    ].map(card => [card.name, material(card)]),
  );
  for (const name of ['Кабель 1,5', 'Клипса']) {
    const norm = {work_type_id: laying, material_id: cards.get(name)!, qty_per_unit: 1};
    upsertNorm(db, norm, deps);
  }
  // Unmatched, the work has no type and so no norm can apply until a test chooses one through
  // change.
  const work_match = isMatched ? works.house : null;
  const worked = {work_name: 'проложил', work_match, price: 0, amount: 0, spoken_price: null};
  // Where a case gives no card, the line stays without a material, and only its spoken name and
  // unit can tell what it is.
  const material_match = cards.get(used.card ?? '') ?? null;
  const {said: material_name, unit = 'м', qty = 44} = used;
  const result = {
    transcript: '',
    items: [{...worked, qty: 40, unit: 'м', confidence: 1}],
    writeoffs: [{material_name, material_match, qty, unit, reason: ''}],
    buys: [],
    warnings: [],
  };
  const context = {kind: 'voice_output', object_id: house, ctx: {}} as JobContext;
  // The job goes through its whole life here, queued, taken and settled as done, because
  // openDictation reads the draft from the stored result.
  const id = enqueueJob(db, {payload_uri: null, context}, deps);
  takeJob(db, id, 0);
  settleJob(db, id, {status: 'done', result_json: JSON.stringify(result)});

  const open = () => openDictation(db, id)!;
  // Changes the only work and stores the draft, so that the next call goes on from it. It returns
  // the names of the lines that would be written off; a line that is not included, such as one of
  // zero, doesn't show.
  const change = (changed: Partial<VoiceWorkLine>) => {
    const {start} = open();
    const draft = withWorks(db, start, changedLine(start.items, 0, changed));
    storeDraft(db, id, draft, deps);
    return included(draft.writeoffs).map(line => line.said);
  };
  // Passes on the draft as it was last stored, so what was changed before the move goes along with
  // it.
  const move = (to: 'house' | 'garage') =>
    moveDictation(db, open(), open().start, {house, garage}[to], deps);
  return {works, change, move};
}

// A told cable stands for the norm's cable, whether it has the same card, another one, none at all
// or an odd unit, so only the clip is added. A pipe stands for neither, and both materials of the
// norm come beside it.
test.each([
  [{said: 'кабель', card: 'Кабель 2,5'}, ['Кабель', 'Клипса']],
  [{said: 'кабель 2,5', unit: 'метров'}, ['Кабель 2,5', 'Клипса']],
  [{said: 'кабель', card: 'Кабель 1,5'}, ['Кабель', 'Клипса']],
  [{said: 'кабель 4', unit: 'бухта', qty: 1}, ['Кабель 4', 'Клипса']],
  [{said: 'труба', card: 'Труба'}, ['Труба', 'Кабель 1,5', 'Клипса']],
])('a work that is chosen takes what its norm asks for beside %o', (used, then) => {
  const {works, change} = dictated(false, used);
  expect(change({work_match: works.house})).toEqual(then);
  // A second change must neither add the norm's lines again nor bring back the cable that was
  // replaced.
  expect(change({qty: '4'})).toEqual(then);
});

// Zero metres told means that none of his is used. The line has to stay in the draft, though not
// included, since it is what keeps the norm's cable from being added at each change and after each
// move.
test('the customer’s own cable stays out on another object, too, and back again', () => {
  const {change, move} = dictated(true, {said: 'кабель', card: 'Кабель 1,5', qty: 0});
  expect(change({qty: '20'})).toEqual(['Клипса']);
  move('garage');
  expect(change({qty: '21'})).toEqual(['Клипса']);
  move('house');
  expect(change({qty: '22'})).toEqual(['Клипса']);
});

// By the norm, two sockets at 2 m each take 4 m, whatever amount was told, and the cable bought
// for the garage is taken. The 5 m that he named himself keep both their amount and their card.
test.each([
  ['по норме', 4, true],
  ['назвал сам', 5, false],
])(
  'a told day takes cable «%s»: what lies on the object comes before the warehouse',
  (reason, qty, isLying) => {
    const {db, deps, garage, garageSocket, cable, material, buy, dictate} = openToldDays();
    const {work_type_id} = objectWorksByIds(db, [garageSocket])[0]!;
    upsertNorm(db, {work_type_id, material_id: cable, qty_per_unit: 2}, deps);
    const lying = material({name: 'Кабель ВВГ'});
    buy(lying, 50, 70_00, garage);
    const day = dictate(
      '2026-03-10T17:00:00.000Z',
      [[garageSocket, 2]],
      [[cable, 5, {reason}]],
      {},
      garage,
    )();
    expect(day.start.writeoffs).toMatchObject([
      {material_id: isLying ? lying : cable, qty: String(qty)},
    ]);
  },
);

// A stored draft doesn't freeze the choice of material. The thick cable stands in only while
// nothing nearer to the norm lies on the object; once the thin one is bought for it, opening the
// same day again takes that.
test('a day that was looked at before its cable was entered takes that, as one that is opened now', () => {
  const {db, deps, garage, garageSocket, material, buy, dictate} = openToldDays();
  const {work_type_id} = objectWorksByIds(db, [garageSocket])[0]!;
  const [thin, thick] = ['Кабель ВВГ 3х1,5', 'Кабель ВВГ 3х2,5'].map(name => material({name}));
  upsertNorm(db, {work_type_id, material_id: thin!, qty_per_unit: 2}, deps);
  buy(thick!, 50, 70_00, garage);
  const tell = dictate('2026-03-10T17:00:00.000Z', [[garageSocket, 2]], [], {}, garage);
  const {job, start} = tell();
  // Opens the day anew at each call, so it sees both the stored draft and the books as they are
  // now.
  const taken = () => openDictation(db, job.id)!.start.writeoffs.map(line => line.material_id);
  expect(taken()).toEqual([thick]);
  storeDraft(db, job.id, start, deps);
  expect(taken()).toEqual([thick]);
  buy(thin!, 50, 60_00, garage);
  expect(taken()).toEqual([thin]);
});

// Two sockets at 5 m make the 10 m. With one socket left the norm gives 1 × 5 = 5, but ten metres
// that he named stay ten.
test.each([
  ['назвал сам', '10'],
  ['по норме', '5'],
])('ten metres «%s» are %s once half of the work was done', (reason, qty) => {
  const {db, deps, socket, cable, dictate} = openToldDays();
  const {work_type_id} = objectWorksByIds(db, [socket])[0]!;
  upsertNorm(db, {work_type_id, material_id: cable, qty_per_unit: 5}, deps);
  const {start} = dictate('2026-03-10T17:00:00.000Z', [[socket, 2]], [[cable, 10, {reason}]])(); // prettier-ignore
  const corrected = withWorks(db, start, changedLine(start.items, 0, {qty: '1'}));
  expect(corrected.writeoffs.map(line => line.qty)).toEqual([qty]);
  // Neither line may be reported as out of step with the works: one has followed them, and the
  // other doesn't depend on them.
  expect(staleWriteoffs(db, listMaterials(db), corrected)).toEqual([]);
});

// At 2 m a socket the kitchen takes 10 × 2 = 20 and the hall 20 × 2 = 40, together 60. An amount
// named for the whole day replaces the 60; one named for the kitchen replaces its 20 and leaves
// the hall its 40. A correction of yesterday counts for nothing today, and a zero takes the cable
// out altogether.
test.each<[string, used: [qty: number, more: object][], written: string[]]>([
  ['nothing', [], ['60']],
  ['its own sum of one room', [[20, {reason: 'по норме'}]], ['60']],
  ['what he has used in all', [[45, NAMED]], ['45']],
  ['what he has used in one room', [[25, {...NAMED, room: 'кухня'}]], ['25', '40']],
  ['what was wrong yesterday', [[7, {...NAMED, is_correction: true}]], ['60']],
  ['none, as it was the customer’s', [[0, {reason: 'дал заказчик'}]], []],
])('of cable for two rooms the answer has %s: %j', (_, used, written) => {
  const {db, deps, socket, cable, material, dictate} = openToldDays();
  const {work_type_id} = objectWorksByIds(db, [socket])[0]!;
  upsertNorm(db, {work_type_id, material_id: cable, qty_per_unit: 2}, deps);
  const works: Told = [[socket, 10, {room: 'Кухня'}], [socket, 20, {room: 'Зал'}]]; // prettier-ignore
  for (const card of [cable, material({name: 'Кабель ВВГ 3х2,5'})]) {
    const told = used.map(([qty, more]): Told[0] => [card, qty, more]);
    const {start} = dictate('2026-03-10T17:00:00.000Z', works, told)();
    expect(writtenOff(start).map(({qty}) => qty)).toEqual(written);
  }
});

// The norm asks for 30 × 1.05 = 31.5. A sewer pipe is no replacement for a water pipe, so the
// norm's line stays in full; a pipe of the same kind in another size, or tile glue of another
// maker, takes its place and no line is left.
test.each([
  ['Труба ППР 20 мм', 'Труба канализационная 110 мм', 2, '31.5'],
  ['Труба ППР 20 мм', 'Труба ППР 25 мм', 30, null],
  ['Клей плиточный Knauf Flex', 'Клей плиточный Ceresit CM11', 30, null],
])('of what a norm asks for, «%s», «%s», %i of it, leaves %s', (normed, name, qty, left) => {
  const {db, deps, socket, material, dictate} = openToldDays();
  const {work_type_id} = objectWorksByIds(db, [socket])[0]!;
  const unit = normed.startsWith('Труба') ? 'м' : 'кг';
  const card = material({name: normed, unit});
  upsertNorm(db, {work_type_id, material_id: card, qty_per_unit: 1.05}, deps);
  const used: Told = [[material({name, unit}), qty, {unit}]];
  const {start} = dictate('2026-03-10T17:00:00.000Z', [[socket, 30]], used)();
  const byNorm = start.writeoffs.find(({normOf}) => normOf === card);
  // The amount is text and may have a decimal comma, so it is brought to a point first. No line
  // for the norm's card gives null.
  expect(byNorm?.qty.replace(',', '.') ?? null).toBe(left);
});

describe('what a day takes in place of a norm’s material', () => {
  const openNormed = () => {
    const books = openToldDays();
    const {db, deps, socket, cable, material, buy} = books;
    const {work_type_id} = objectWorksByIds(db, [socket])[0]!;
    upsertNorm(db, {work_type_id, material_id: cable, qty_per_unit: 1}, deps);
    // Buys 50 of a new material for the given object, or for none where the place is null.
    const brought = (name: string, place: string | null) => {
      const card = material({name});
      buy(card, 50, 70_00, place);
      return card;
    };
    return {...books, brought};
  };

  // The cable that lies in the house replaces the norm's in both rooms, and booking splits it by
  // their works: 20 sockets and 10 sockets at 1 m each, every part under the output of its own
  // room.
  it('is shared by its rooms', () => {
    const {db, house, socket, brought, dictate, book} = openNormed();
    const lying = brought('Кабель ВВГ', house);
    const works: Told = [
      [socket, 20, {room: 'Кухня'}],
      [socket, 10, {room: 'Зал'}],
    ];
    book(dictate('2026-03-10T17:00:00.000Z', works, [])());
    const {material_id, qty} = writeoffs;
    const used = db.select({note: outputs.note, material_id, qty}).from(writeoffs);
    expect(used.innerJoin(outputs, eq(outputs.id, writeoffs.output_id)).all()).toEqual([
      {note: 'Кухня', material_id: lying, qty: 20},
      {note: 'Зал', material_id: lying, qty: 10},
    ]);
  });

  // The 24 m named for the kitchen replace its 20 by the norm and go no further: the other two
  // rooms keep the norm's own cable, 10 and 5. The room matches although it was told in lower
  // case.
  it('is of the other rooms only where one of them was named with its own', () => {
    const {db, socket, cable, brought, dictate, book} = openNormed();
    const thick = brought('Кабель ВВГ 3х2,5', null);
    const works: Told = [[socket, 20, {room: 'Кухня'}], [socket, 10, {room: 'Зал'}], [socket, 5, {room: 'Холл'}]]; // prettier-ignore
    for (const card of [thick, cable]) {
      const day = dictate('2026-03-10T17:00:00.000Z', works, [[card, 24, {...NAMED, room: 'кухня'}]]); // prettier-ignore
      book(day());
    }
    const {material_id, qty} = writeoffs;
    const used = db.select({note: outputs.note, material_id, qty}).from(writeoffs);
    const rest = [
      {note: 'Зал', material_id: cable, qty: 10},
      {note: 'Холл', material_id: cable, qty: 5},
    ];
    // Both days are read at once, in the order they were booked: first the one with the thick
    // cable, then the one with the norm's own.
    expect(used.innerJoin(outputs, eq(outputs.id, writeoffs.output_id)).all()).toEqual([
      {note: 'Кухня', material_id: thick, qty: 24},
      ...rest,
      {note: 'Кухня', material_id: cable, qty: 24},
      ...rest,
    ]);
  });

  it('is of the other rooms only, too, where it is of another maker', () => {
    const {db, deps, socket, material, dictate, book} = openToldDays();
    const {work_type_id} = objectWorksByIds(db, [socket])[0]!;
    const [flex, other] = ['Клей плиточный Knauf Flex', 'Клей плиточный Ceresit CM11'].map(name =>
      material({name, unit: 'кг'}),
    ) as [string, string];
    upsertNorm(db, {work_type_id, material_id: flex, qty_per_unit: 1}, deps);
    const works: Told = [[socket, 20, {room: 'Кухня'}], [socket, 10, {room: 'Зал'}]]; // prettier-ignore
    const used: Told = [[other, 24, {...NAMED, unit: 'кг', room: 'кухня'}]];
    book(dictate('2026-03-10T17:00:00.000Z', works, used)());
    const {material_id, qty} = writeoffs;
    const taken = db.select({note: outputs.note, material_id, qty}).from(writeoffs);
    expect(taken.innerJoin(outputs, eq(outputs.id, writeoffs.output_id)).all()).toEqual([
      {note: 'Кухня', material_id: other, qty: 24},
      {note: 'Зал', material_id: flex, qty: 10},
    ]);
  });

  // On the first day he uses frames and strikes out the norm's cable. That must not make frames a
  // substitute for cable, so the next day still offers both.
  it('is nothing that he has named besides', () => {
    const {socket, cable, brought, dictate, book} = openNormed();
    const frame = brought('Рамка', null);
    const tell = (day: number, qty: number) => {
      return dictate(`2026-03-${day}T17:00:00.000Z`, [[socket, qty]], [[frame, qty]])();
    };
    const first = tell(10, 6);
    // Relies on the order of the draft: what he named comes first, then what the norm adds.
    const [named, byNorm] = first.start.writeoffs;
    book(first, {...first.start, writeoffs: [named!, {...byNorm!, include: false}]});
    expect(tell(11, 4).start.writeoffs).toMatchObject([{material_id: frame}, {material_id: cable}]);
  });

  it('is also taken for a work that is chosen later, unless he takes the norm’s back', () => {
    const {db, house, socket, breaker, cable, brought, dictate} = openNormed();
    const lying = brought('Кабель ВВГ', house);
    const {start} = dictate('2026-03-10T17:00:00.000Z', [[breaker, 5]], [])();
    const choose = (draft: VoiceConfirmDraft, changed: Partial<VoiceWorkLine>) =>
      withWorks(db, draft, changedLine(draft.items, 0, changed), house);
    const chosen = choose(start, {work_match: socket});
    expect(chosen.writeoffs).toMatchObject([{material_id: lying, qty: '5'}]);
    // Putting the norm's cable back is his own choice. A later change of the work may count its
    // amount again, 6 × 1 = 6, but must not swap the material for the one lying in the house.
    const back = withWriteoff(db, chosen.writeoffs, chosen.writeoffs[0]!.key, {material_id: cable});
    const more = choose({...chosen, writeoffs: back}, {qty: '6'});
    expect(more.writeoffs).toMatchObject([{material_id: cable, qty: '6'}]);
    // Looking for the usual material once more must leave the lines as they are, or his choice
    // would be lost at the next opening.
    expect(withUsual(db, house, more)).toEqual(more.writeoffs);
  });

  // The cable was bought for the garage, so in the house the day falls back to the norm's card,
  // and on its return the garage's own is taken again.
  it('stays on the object that the day has left', () => {
    const {db, deps, garage, house, garageSocket, cable, brought, dictate} = openNormed();
    const lying = brought('Кабель ВВГ', garage);
    const day = dictate('2026-03-10T17:00:00.000Z', [[garageSocket, 2]], [], {}, garage)();
    // The order matters: the second move starts from the draft that the first one has stored,
    // which makes it a real way back.
    const taken = [house, garage].map(place => {
      const told = openDictation(db, day.job.id)!;
      moveDictation(db, told, told.start, place, deps);
      return openDictation(db, day.job.id)!.start.writeoffs.map(line => line.material_id);
    });
    expect(taken).toEqual([[cable], [lying]]);
  });
});
