/*
 * Checks how a price agreed for a whole job relates to the single works recorded around it, over
 * three periods in a row. `openWiredFlat` opens books with chases already cut, and its `send`
 * bills a period with some lines left out, halved or joined by typed ones. Later periods then show
 * the effect: `hints` warns of works standing beside a price, and `offers` lists what earlier
 * bills left out. The wording carries the verdict: «Если это за то же» means a price may already
 * cover the works, «Если пора это выставить» that they are simply unbilled.
 */
import {describe, expect, test} from 'vitest';
import type {Period, ReportLine} from '#/domain';
import {extraLine, markAdjusted, overrideLinePrice, workIn} from '#/domain';
import {createReport} from '#/reports/records/records';
import {sendReport} from '#/reports/sending/sent-reports';
import {openReportBooks} from '../../../tests/books/report-books';
import {leftOutBefore, startLines} from './draft-lines';
import {leftOutWarning, withUid} from './edited-lines';
import {neverBilled} from './never-billed';
import {takeAsInPrice, takeAsNotOwed, takenForPrices} from './not-owed';
import {besidePrices, billsOfRooms} from './room-prices';
import {waitingRooms} from './waiting-rooms';

/**
 * The periods adjoin without overlapping, and the books are opened on 16 April, after the last has
 * ended. Work is recorded on a period's first day, so it falls into exactly one of them.
 */
const FIRST = {from: '2026-04-01', to: '2026-04-05'};
const SECOND = {from: '2026-04-06', to: '2026-04-10'};
const THIRD = {from: '2026-04-11', to: '2026-04-15'};

/** An electrician has cut the chases, and bills them with a price for more. */
function openWiredFlat(lamps = 0) {
  const {db, deps, site, priced, work} = openReportBooks('2026-04-16T09:00:00.000Z');
  const lamp = priced('Монтаж люстры', 1_200_00);
  // 30 m at 350 make 10 500, a sum that many expectations below build on. These chases carry no
  // room.
  work(priced('Штробление', 350_00, 'м'), 30, FIRST.from);
  if (lamps > 0) work(lamp, lamps, FIRST.from);
  // Starts the period's lines anew on each call, so the hints reflect the work recorded and the
  // bills sent up to that moment.
  const hints = (period: Period) =>
    besidePrices(startLines(db, site, period), billsOfRooms(db, site)).map(({text}) => text);
  const waiting = (period: Period) =>
    waitingRooms(leftOutBefore(db, site, period), {
      lines: startLines(db, site, period).map(withUid),
      markup: {work: 0, material: 0},
    });
  // Amounts are printed with no-break spaces; plain ones let the tests match sums such as «90 000
  // ₽» literally.
  const offers = (period: Period) =>
    waiting(period).map(({text}) => text.replaceAll('\u00a0', ' '));
  // `out` names lines to bill at quantity 0, `own` adds typed lines, and `half` changes the
  // quantity or price of one named line. A name in `out` is left out in every room, and it wins
  // over a quantity given in `half`.
  const send = (
    period: Period,
    out: readonly string[],
    own: readonly ReportLine[] = [],
    half?: {name: string; qty?: number; price?: number},
  ) => {
    const begun = startLines(db, site, period).map(line => {
      // The default applies only where `qty` is undefined, so a `half` with quantity 0 really
      // leaves its line out.
      const {qty = line.qty_billed, price} = half?.name === line.name ? half : {};
      const billed = markAdjusted({...line, qty_billed: out.includes(line.name) ? 0 : qty});
      return price ? overrideLinePrice(billed, price) : billed;
    });
    const lines = [...begun, ...own];
    const id = createReport(db, site, () => lines, deps, period);
    sendReport(db, id, {period, lines, format: 'pdf'}, deps);
    return id;
  };
  return {db, deps, site, priced, work, lamp, hints, waiting, offers, send};
}

// A price of 90 000 for all the wiring goes out without the chases. It then has to speak for work
// of later days too, whether or not lamps were billed on top of it.
test.each([
  ['Электрика под ключ', 0],
  ['Электрика под ключ', 2],
  ['Вся электрика с материалом', 0],
  ['Вся электрика в квартире', 2],
  ['Электромонтаж по договору', 0],
  ['Электрика, первая половина', 0],
])('work of the days after «%s», with %i lamps on top of it, is named beside it', (name, lamps) => {
  const {priced, work, lamp, hints, offers, send} = openWiredFlat(lamps);
  work(priced(name, 90_000_00), 1, FIRST.from);
  expect(hints(FIRST)).toEqual([expect.stringContaining(`Рядом с «${name}» выставлены`)]);
  send(FIRST, ['Штробление']);

  work(priced('Электроточка', 500_00), 18, SECOND.from);
  work(lamp, 1, SECOND.from);
  // 18 points at 500 and one lamp at 1 200 make the 10 200; destructuring also proves that there
  // is a single hint.
  const [hint, ...more] = hints(SECOND);
  expect([hint, more]).toEqual([expect.stringMatching(/уже стоит .* на 10\s200/), []]);
  const charged = `${name}, 90 000 ₽. Если это за то же, не добавляйте.`;
  for (const offer of offers(SECOND)) expect(offer).toContain(charged);

  // What was taken out of that bill is no work which waits, either.
  send(SECOND, ['Электроточка']);
  expect(offers(THIRD)).toEqual([expect.stringContaining(charged)]);
});

// The chases are billed first, so the price stands alone on the second bill. With no work beside
// it there, it is taken to cover what follows, whether it was typed or recorded.
test.each([true, false])('an agreed price stands for more before any work: typed %s', isTyped => {
  const {priced, work, hints, send} = openWiredFlat();
  send(FIRST, []);
  if (!isTyped) work(priced('Электрика под ключ', 90_000_00), 1, SECOND.from);
  send(SECOND, [], isTyped ? [extraLine('Электрика под ключ', 'усл', 1, 90_000_00)] : []);
  work(priced('Электроточка', 500_00), 18, THIRD.from);
  expect(hints(THIRD)).toEqual([expect.stringContaining('уже стоит «Электрика под ключ»')]);
});

test('a sum that is called like any work stands for what was taken out beside it', () => {
  const {priced, work, hints, offers, send} = openWiredFlat();
  work(priced('Электромонтаж', 90_000_00), 1, FIRST.from);
  // The name alone could be any single job, so nothing is asked yet. Taking the chases out beside
  // it is what shows that the sum covers other work.
  expect(hints(FIRST)).toEqual([]);
  send(FIRST, ['Штробление']);
  work(priced('Электроточка', 500_00), 18, SECOND.from);
  expect(hints(SECOND)).toEqual([expect.stringContaining('уже стоит «Электромонтаж»')]);
  expect(offers(SECOND)).toEqual([expect.stringContaining('Если это за то же, не добавляйте')]);
});

test('so does a line of the user’s own', () => {
  const {priced, work, hints, send} = openWiredFlat();
  send(FIRST, ['Штробление'], [extraLine('Электрика', 'усл', 1, 90_000_00)]);
  work(priced('Электроточка', 500_00), 18, SECOND.from);
  expect(hints(SECOND)).toEqual([expect.stringContaining('уже стоит «Электрика»')]);
});

// Each row breaks one condition. The first leaves the other works billed, so the price evidently
// didn't include them. The door at 9 000 is below the 10 500 taken out beside it. The points are
// priced by the piece, 18 of them. «Монтаж щита» names a particular job and not a whole trade.
test.each<[string, name: string, price: number, qty: number, out: string[]]>([
  ['was billed beside other work', 'Электрощит под ключ', 20_000_00, 1, []],
  ['comes to less than that', 'Дверь под ключ', 9_000_00, 1, ['Штробление']],
  ['is for a piece', 'Электроточка под ключ', 3_000_00, 18, ['Штробление']],
  ['is called like any work', 'Монтаж щита', 20_000_00, 1, ['Штробление']],
])('a price that %s stands for no later work', (_, name, price, qty, out) => {
  const {priced, work, hints, offers, send} = openWiredFlat(2);
  work(priced(name, price), qty, FIRST.from);
  send(FIRST, out);
  work(priced('Покраска', 500_00, 'м²'), 18, SECOND.from);
  expect(hints(SECOND)).toEqual([]);
  // With nothing left out there is no offer, and the joined text is empty. Otherwise the neutral
  // wording must appear, since no price covers the chases.
  expect(offers(SECOND).join()).toMatch(out.length > 0 ? /Если пора это выставить/ : /^$/);
});

// The first row bills half of a price by quantity, so its other 45 000 must be offered apart from
// the chases. The second bills an advance in full and leaves no such remainder.
test.each([
  ['Электромонтаж', 'Электромонтаж'],
  ['Вся электрика, аванс', 'Вся электрика, остаток'],
])('the rest of a price is no work that «%s» stands for', (first, second) => {
  const {priced, work, hints, offers, send} = openWiredFlat();
  const isHalf = first === second;
  work(priced(first, 90_000_00), 1, FIRST.from);
  send(FIRST, ['Штробление'], [], isHalf ? {name: first, qty: 0.5} : undefined);
  const [works, half] = offers(SECOND);
  expect(works).toMatch(/Штробление, 30 м\. .* Если это за то же/);
  expect(half ?? '').toMatch(isHalf ? / 45 000 ₽: Электромонтаж.* Если пора/ : /^$/);
  work(priced('Электроточка', 500_00), 200, SECOND.from);
  work(priced(second, 90_000_00), 1, SECOND.from);
  // 200 points at 500 make 100 000. The remaining part of the price, recorded on the same day,
  // must not be added to that sum.
  expect(hints(SECOND)).toEqual([expect.stringMatching(`«${second}».* на 100\\s000`)]);
});

test('what he doesn’t owe beside the first half of a price is never offered again', () => {
  const {db, deps, priced, work, waiting, offers, send} = openWiredFlat();
  work(priced('Вся электрика', 90_000_00), 1, FIRST.from);
  send(FIRST, ['Штробление'], [], {name: 'Вся электрика', qty: 0.5});
  work(priced('Электроточка', 500_00), 18, SECOND.from);
  // Two groups wait: the chases, which the price may cover, and the unbilled half. Both are read
  // before the first is dismissed, so `half` can still be billed afterwards.
  const [works, half] = waiting(SECOND);
  takeAsNotOwed(db, works!.left, deps);
  expect(offers(SECOND)).toEqual([expect.stringContaining('Вся электрика')]);
  // Billing the offered charges as they are settles the half. As the chases were dismissed, the
  // third period has nothing left to offer.
  send(SECOND, [], half!.charges);
  expect(offers(THIRD)).toEqual([]);
});

// Points and lamps are both left out of the second bill, but just the points are recorded as part
// of the price. So the lamps alone, 2 at 1 200, remain to be offered and counted as perhaps
// unbilled.
test('works that he has taken out as a part of a price are asked about no more', () => {
  const {db, deps, site, priced, work, lamp, offers, send} = openWiredFlat();
  work(priced('Вся электрика', 90_000_00), 1, FIRST.from);
  send(FIRST, [], []);
  work(priced('Электроточка', 500_00), 18, SECOND.from);
  work(lamp, 2, SECOND.from);
  const lines = startLines(db, site, SECOND);
  const points = lines.filter(({name}) => name === 'Электроточка');
  const id = send(SECOND, ['Электроточка', 'Монтаж люстры']);
  // The decision is stored against a report, so the bill has to exist and give its id first.
  takeAsInPrice(db, id, points, deps);
  expect(offers(THIRD)).toEqual([expect.stringMatching(/ 2 400 ₽: Монтаж люстры, 2/)]);
  expect(neverBilled(db, site, THIRD.to).perhaps).toBe(2_400_00);

  const out = points.map(line => withUid(markAdjusted({...line, qty_billed: 0})));
  const bill = {lines: out, markup: {work: 0, material: 0}, includeMaterials: true};
  expect(leftOutWarning(bill)).toContain('Новый отчёт предложит это добавить');
  // The same lines get another warning once the other bills and the recorded decision are passed
  // in: it no longer promises that a new report will offer them, but asks whether they belong to
  // the price.
  const others = billsOfRooms(db, site, {reportId: id, hasPrice: false});
  expect(leftOutWarning(bill, others, takenForPrices(db, id))).toMatch(/Если это не входит в цену/);
});

// The chases are recorded as part of a price, yet the bill that went out holds none. The decision
// then has nothing to rest on, so the 10 500 is offered and counted again.
test('works that were taken out as a part of a price wait again once that has gone', () => {
  const {db, deps, site, priced, work, offers, send} = openWiredFlat();
  work(priced('Покраска', 500_00, 'м²'), 18, FIRST.from);
  const [chases] = startLines(db, site, FIRST).filter(({name}) => name === 'Штробление');
  // He has deleted his line «Электрика под ключ» before the bill went out.
  const id = send(FIRST, ['Штробление']);
  takeAsInPrice(db, id, [chases!], deps);
  expect(offers(SECOND)).toEqual([expect.stringContaining('Штробление')]);
  expect(neverBilled(db, site, THIRD.to).perhaps).toBe(10_500_00);
});

// Half of 60 000 is still owed. The sum must stay at 30 000, which shows that neither the chases
// nor the 15 000 of filling in a room is offered with it.
test('the other half of a price for the flat is to be billed, also beside rooms that are part of it', () => {
  const {priced, work, offers, send} = openWiredFlat();
  work(priced('Квартира под ключ', 60_000_00), 1, FIRST.from);
  work(priced('Шпаклёвка', 300_00, 'м²'), 50, FIRST.from, {note: 'Зал'});
  send(FIRST, ['Штробление', 'Шпаклёвка'], [], {name: 'Квартира под ключ', qty: 0.5});
  expect(offers(SECOND)).toEqual([
    expect.stringMatching(/ 30 000 ₽: .*Квартира под ключ, 0,5 шт\. Если пора это выставить/),
  ]);
});

// The remainder is named after the typed part: first half turns into second, advance into balance,
// and a plain «половина» stays as it is. Where the half was given by quantity, the name is kept
// and another 0.5 waits at the full price.
test.each<[string, typed: string, qty: number, price: number]>([
  ['Вся электрика, вторая половина', 'Вся электрика, первая половина', 1, 45_000_00],
  ['Электрика под ключ, половина', 'Электрика под ключ, половина', 1, 45_000_00],
  ['Электрика под ключ, остаток 50%', 'Электрика под ключ, аванс 50%', 1, 45_000_00],
  ['Электрика, вторая половина', 'Электрика, первая половина', 1, 45_000_00],
  ['Вся электрика', 'Вся электрика', 0.5, 90_000_00],
])('«%s» waits where «%s» was typed as a line of one’s own', (rest, first, qty, price) => {
  const {waiting, send} = openWiredFlat();
  send(FIRST, ['Штробление'], [extraLine(first, 'усл', qty, price)]);
  // The chases wait as well; picking the kind 'extra' leaves just the remainder that was derived
  // from a typed line.
  const halves = (period: Period) =>
    waiting(period).flatMap(({charges}) => charges.filter(({kind}) => kind === 'extra'));
  const left = halves(SECOND);
  expect(left).toMatchObject([{name: rest, qty_billed: qty, price_billed: price}]);
  send(SECOND, [], left);
  expect(halves(THIRD)).toEqual([]);
});

// Here the half is made by lowering the price from 90 000 to 45 000 at quantity 1, so the rest is
// 1 at 45 000. Billing the offered line settles it, and so does a typed one under either of the
// two names.
test.each([null, 'Вся электрика, остаток', 'Электрика, вторая половина'])(
  'the rest of «Вся электрика» waits where the first half was typed as its price, until it is billed: %s',
  typed => {
    const {priced, work, waiting, send} = openWiredFlat();
    work(priced('Вся электрика', 90_000_00), 1, FIRST.from);
    send(FIRST, ['Штробление'], [], {name: 'Вся электрика', price: 45_000_00});
    const halves = (period: Period) =>
      waiting(period).flatMap(({charges}) => charges.filter(({name}) => name === 'Вся электрика'));
    const left = halves(SECOND);
    expect(left).toMatchObject([{qty_billed: 1, price_billed: 45_000_00}]);
    send(SECOND, [], typed ? [extraLine(typed, 'усл', 1, 45_000_00)] : left);
    expect(halves(THIRD)).toEqual([]);
  },
);

// The recorded second half matches the 45 000 still owed, so that is not offered a second time;
// the chases alone remain.
test('a second half that is recorded as work of its own is that half', () => {
  const {priced, work, offers, send} = openWiredFlat();
  work(priced('Вся электрика', 90_000_00), 1, FIRST.from);
  send(FIRST, ['Штробление'], [], {name: 'Вся электрика', price: 45_000_00});
  work(priced('Вся электрика, вторая половина', 45_000_00), 1, SECOND.from);
  expect(offers(SECOND)).toEqual([expect.stringContaining('Штробление, 30 м')]);
});

// 50 lamps at 1 200 make 60 000, more than the 45 000 billed. A first half still covers them,
// whereas a full price below the works taken out beside it would not. With no lamps, their name in
// `out` matches no line.
test.each([0, 50])(
  'the first half of a price stands for all work, also beside %i lamps for more than it comes to',
  lamps => {
    const {priced, work, hints, send} = openWiredFlat(lamps);
    const half = extraLine('Вся электрика, первая половина', 'усл', 1, 45_000_00);
    send(FIRST, ['Штробление', 'Монтаж люстры'], [half]);
    work(priced('Электроточка', 500_00), 18, SECOND.from);
    expect(hints(SECOND)).toEqual([expect.stringContaining('уже стоит «Вся электрика, первая')]);
  },
);

test.each(['Электрика под ключ', 'Вся электрика'])(
  '«%s» in a room stands for the works there, as that of another room does for its own',
  name => {
    const {priced, work, lamp, hints, offers, send} = openWiredFlat();
    const [kitchen, bath, hall] = ['Кухня', 'Санузел', 'Зал'].map(note => ({note}));
    const [wiring, pipes] = [priced(name, 40_000_00), priced('Вся сантехника', 60_000_00)];
    const pipe = priced('Разводка трубы', 400_00, 'м');
    // Half a unit is recorded and billed in full, giving 20 000, so no remainder is owed for the
    // kitchen.
    work(wiring, 0.5, FIRST.from, kitchen);
    work(lamp, 1, FIRST.from, kitchen);
    work(pipes, 1, FIRST.from, bath);
    work(pipe, 20, FIRST.from, bath);
    expect(hints(FIRST)).toEqual([
      expect.stringMatching(`Рядом с «Кухня · ${name}» выставлены другие работы на 1\\s200\\s`),
      expect.stringMatching(/Рядом с «Санузел · Вся сантехника» выставлены .* на 8\s000\s/),
    ]);
    // The names are left out in both rooms. From here each room's price answers for the later
    // works of that room.
    send(FIRST, ['Монтаж люстры', 'Разводка трубы']);

    work(lamp, 2, SECOND.from, kitchen);
    work(pipe, 10, SECOND.from, bath);
    // The hall has no price of its own, so its 6 000 of lamps raises no hint and is later offered
    // in the neutral wording.
    work(lamp, 5, SECOND.from, hall);
    expect(hints(SECOND)).toEqual([
      expect.stringMatching(`уже стоит «Кухня · ${name}», а здесь .* на 2\\s400\\s`),
      expect.stringMatching(/уже стоит «Санузел · Вся сантехника», а здесь .* на 4\s000\s/),
    ]);
    send(SECOND, ['Монтаж люстры', 'Разводка трубы']);
    expect(offers(THIRD)).toEqual([
      expect.stringMatching(`Кухня · .*выставлено: ${name}, 20 000 ₽. Если это за то же`),
      expect.stringMatching(/Санузел · .*выставлено: Вся сантехника, 60 000 ₽. Если это за то же/),
      expect.stringMatching(/Зал · .* Если пора это выставить/),
    ]);
  },
);

// Were the 30 000 for wiring counted as work beside the plumbing, the sum would be 31 200. Just
// the lamp's 1 200 is expected.
test('prices of two trades in one room are no works of each other', () => {
  const {priced, work, lamp, hints} = openWiredFlat();
  const bath = {note: 'Санузел'};
  work(priced('Вся сантехника', 60_000_00), 1, FIRST.from, bath);
  work(priced('Вся электрика', 30_000_00), 1, FIRST.from, bath);
  work(lamp, 1, FIRST.from, bath);
  expect(hints(FIRST)).toEqual([expect.stringMatching(/ на 1\s200\s/)]);
});

/** «Вся плитка» and «Вся сантехника» are agreed, and their works recorded by the metre. */
function openBathroom(metres: number) {
  const books = openWiredFlat();
  const {priced, work} = books;
  work(priced('Вся плитка', 85_000_00), 1, FIRST.from);
  work(priced('Вся сантехника', 60_000_00), 1, FIRST.from);
  work(priced('Укладка плитки', 1_800_00, 'м²'), 20, FIRST.from);
  // The length of pipe is what the tests vary; tiles at 36 000, chases at 10 500 and the toilet at
  // 3 000 stay fixed.
  work(priced('Разводка трубы', 400_00, 'м'), metres, FIRST.from);
  work(priced('Установка унитаза', 3_000_00), 1, FIRST.from);
  return books;
}

// With 60 m the sum is 24 000 for pipe, 10 500 for chases and 3 000 for the toilet: 37 500. Works
// are named from the dearest down, which is why the chases lead at 20 m and the pipe leads at 60.
// Tiles are kept apart, in a hint that names both prices.
test.each([
  ['less than either', 20, '21 500', 'Штробление, Разводка трубы, Установка унитаза'],
  ['more than one of them', 60, '37 500', 'Разводка трубы, Штробление, Установка унитаза'],
  ['more than either', 200, '93 500', 'Разводка трубы, Штробление, Установка унитаза'],
])('works for %s may be in the price of a trade that none names', (_, metres, sum, named) => {
  const {hints} = openBathroom(metres);
  expect(hints(FIRST).map(text => text.replaceAll('\u00a0', ' '))).toEqual([
    `Рядом с «Вся сантехника» выставлены другие работы на ${sum} ₽: ${named}. Если они входят в цену, уберите их.`,
    'Рядом с «Вся плитка», «Вся сантехника» выставлены другие работы на 36 000 ₽: Укладка плитки. Если они входят в цену, уберите их.',
  ]);
});

test('a price for all of a trade is no work that an earlier one for another may include', () => {
  const {priced, work, hints, send} = openWiredFlat();
  work(priced('Вся плитка', 85_000_00), 1, FIRST.from);
  send(FIRST, ['Штробление']);
  work(priced('Вся сантехника', 60_000_00), 1, SECOND.from);
  work(priced('Разводка трубы', 400_00, 'м'), 200, SECOND.from);
  // The pipe alone makes 80 000; the 60 000 agreed for plumbing must not be counted into it.
  expect(hints(SECOND)).toEqual([expect.stringMatching(/ на 80\s000\s₽: Разводка трубы\. /)]);
});

// The four works left out make 36 000 + 24 000 + 3 000 + 10 500 = 73 500, which the tiling price
// may cover. The plumbing price is a debt of its own: all 60 000 if it was left out, or 30 000 if
// half was billed.
test.each([
  ['waits', {name: 'Вся сантехника', qty: 0}, '60 000'],
  ['is billed by half', {name: 'Вся сантехника', price: 30_000_00}, '30 000'],
])('the price of a trade that %s is owed beside that of another one', (_, part, rest) => {
  const {offers, send} = openBathroom(60);
  send(FIRST, ['Укладка плитки', 'Разводка трубы', 'Установка унитаза', 'Штробление'], [], part);
  expect(offers(SECOND)).toEqual([
    expect.stringMatching(/ на 73 500 ₽: .* Если это за то же, не добавляйте\.$/),
    `Из прошлых отчётов убрано на ${rest} ₽: Вся сантехника, 1 шт. Если пора это выставить, добавьте сюда.`,
  ]);
});

describe('«Вся плитка» that was agreed below what its metres cost', () => {
  // 20 m² at 1 500 come to 30 000, above the agreed 25 000, so a price below its own works is
  // tried here.
  function openTiledBath() {
    const books = openWiredFlat();
    const {db, deps, site, priced, work, send} = books;
    const tiling = priced('Укладка плитки', 1_500_00, 'м²');
    work(priced('Вся плитка', 25_000_00), 1, FIRST.from);
    work(tiling, 20, FIRST.from);
    const sendWithout = (half?: number) => {
      // Takes in the chases as well as the tiles, so that after `takeAsInPrice` neither is left to
      // be offered.
      const works = startLines(db, site, FIRST).filter(({name}) => name !== 'Вся плитка');
      const part = half ? {name: 'Вся плитка', price: half} : undefined;
      const id = send(FIRST, ['Укладка плитки', 'Штробление'], [], part);
      takeAsInPrice(db, id, works, deps);
    };
    return {...books, tiling, sendWithout};
  }

  test('is asked about beside them', () => {
    expect(openTiledBath().hints(FIRST)).toEqual([
      expect.stringMatching(
        /^Рядом с «Вся плитка» выставлены другие работы на 30\s000\s₽: Укладка плитки\./,
      ),
    ]);
  });

  // What was taken into the price stays settled, but 5 m² laid afterwards, 7 500, is asked about
  // anew.
  test('includes what he has taken out, and perhaps what is done later', () => {
    const {work, tiling, hints, offers, sendWithout} = openTiledBath();
    sendWithout();
    expect(offers(SECOND)).toEqual([]);
    work(tiling, 5, SECOND.from);
    expect(hints(SECOND)).toEqual([expect.stringMatching(/уже стоит «Вся плитка».* на 7\s500/)]);
  });

  // 12 500 of the 25 000 was billed, so exactly the other 12 500 is offered, without the works
  // taken into the price.
  test('is owed in full after its first half', () => {
    const {offers, sendWithout} = openTiledBath();
    sendWithout(12_500_00);
    expect(offers(SECOND)).toEqual([expect.stringMatching(/ на 12 500 ₽: Вся плитка/)]);
  });

  // 20 m² are recorded. Billing all 20 reads as putting them back, so the question isn't repeated;
  // billing 5 while the rest stays out reads as new metres, and it is.
  test.each<[string, qty: number, asked: string[]]>([
    ['no more where he has put them back', 20, []],
    ['again where there are more since', 5, ['Укладка плитки']],
  ])('is asked about beside metres that he had taken out %s', (_, qty_billed, asked) => {
    const {db, site} = openTiledBath();
    const lines = startLines(db, site, FIRST).map(line =>
      line.name === 'Укладка плитки' ? markAdjusted({...line, qty_billed}) : line,
    );
    // The third argument gives the works that had been taken out before; here that is said of
    // every line, with no earlier bills to weigh in.
    const found = besidePrices(lines, [], lines.map(workIn)).flatMap(({works}) => works);
    expect(found.map(({name}) => name)).toEqual(asked);
  });
});

describe('«Вся плитка» beside the works of other trades', () => {
  // Opens its own books without chases. Tiles come to 22 500, painting to 14 700 and the door to 3
  // 500, beside a price of 45 000 that is either recorded or typed.
  const openFinishedFlat = (name = 'Вся плитка', isTyped = false) => {
    const books = openReportBooks('2026-04-16T09:00:00.000Z');
    const {db, deps, site, priced, work} = books;
    const [tiling, painting, door] = [
      priced('Укладка плитки', 1_500_00, 'м²'),
      priced('Покраска стен в 2 слоя', 350_00, 'м²'),
      priced('Установка межкомнатной двери', 3_500_00),
    ];
    if (!isTyped) work(priced(name, 45_000_00, 'компл'), 1, FIRST.from);
    work(tiling, 15, FIRST.from);
    work(painting, 42, FIRST.from);
    work(door, 1, FIRST.from);
    const own = isTyped ? [extraLine(name, 'усл', 1, 45_000_00)] : [];
    // A typed price isn't recorded work, so it has to be added by hand, and to the first period
    // only. The comparison is by identity: pass the `FIRST` constant, not a copy.
    const begin = (period: Period) => [
      ...startLines(db, site, period),
      ...(period === FIRST ? own : []),
    ];
    const asked = (period: Period) =>
      besidePrices(begin(period), billsOfRooms(db, site)).flatMap(({works}) =>
        works.map(line => line.name),
      );
    /** Presses «Убрать эти работы» wherever that is offered, and leaves out these works himself. */
    const send = (period: Period, waiting: readonly string[] = []) => {
      const begun = begin(period);
      // `works` holds the very line objects of `begun`, and `includes` below compares by identity.
      // Calling `begin` again for the second step would match nothing.
      const works = besidePrices(begun, billsOfRooms(db, site)).flatMap(note => note.works);
      const lines = begun.map(line =>
        works.includes(line) || waiting.includes(line.name)
          ? markAdjusted({...line, qty_billed: 0})
          : line,
      );
      const id = createReport(db, site, () => lines, deps, period);
      if (works.length > 0) takeAsInPrice(db, id, works, deps);
      sendReport(db, id, {period, lines, format: 'pdf'}, deps);
      return {id, lines};
    };
    const offers = (period: Period) =>
      waitingRooms(leftOutBefore(db, site, period), {
        lines: [],
        markup: {work: 0, material: 0},
      }).map(({text}) => text.replaceAll('\u00a0', ' '));
    return {...books, tiling, painting, door, asked, send, offers};
  };

  // However the tiling price is phrased, it must not draw in the painting or the door, neither on
  // the same bill nor later. Two more metres of tiles do bring the question back.
  test.each([
    ['Вся плитка', false],
    ['Вся плитка', true],
    ['Плитка под ключ', false],
    ['Вся плитка в санузле', false],
    ['Укладка плитки полностью', false],
    ['Вся плитка, первая половина', false],
  ])('«%s», typed: %s, may include the tiles only', (name, isTyped) => {
    const {work, tiling, door, painting, asked, send} = openFinishedFlat(name, isTyped);
    expect(asked(FIRST)).toEqual(['Укладка плитки']);
    send(FIRST);
    work(door, 1, SECOND.from);
    work(painting, 5, SECOND.from);
    expect(asked(SECOND)).toEqual([]);
    work(tiling, 2, SECOND.from);
    expect(asked(SECOND)).toEqual(['Укладка плитки']);
  });

  // Two trades in one name, all the finishing or the whole flat reach beyond tiles, so the tiles,
  // the painting and the door are all asked about.
  test.each([
    ['Плитка и сантехника под ключ'],
    ['Вся отделка'],
    ['Отделочные работы полностью'],
    ['Вся квартира'],
  ])('«%s» may include them all', name => {
    expect(openFinishedFlat(name).asked(FIRST)).toHaveLength(3);
  });

  // The price itself carries no room, but its name matches one. It then covers the works noted
  // there and leaves out the three recorded without a room.
  test('the price for a room may include all that is done there, whatever it is called', () => {
    const {priced, work, asked} = openFinishedFlat('Мансарда под ключ');
    const there = {note: 'Мансарда'};
    work(priced('Утепление мансарды', 600_00, 'м²'), 30, FIRST.from, there);
    work(priced('Монтаж люка', 2_000_00), 1, FIRST.from, there);
    expect(asked(FIRST)).toEqual(['Утепление мансарды', 'Монтаж люка']);
  });

  test.each([
    ['Вся плитка', false],
    ['Вся плитка', true],
    ['Плитка под ключ', false],
  ])('«%s», typed: %s, takes no painting that waits', (name, isTyped) => {
    const {db, site, send, offers} = openFinishedFlat(name, isTyped);
    // The tiles go into the price through the hint, while the painting and the door are left out
    // by hand. Those two, 14 700 + 3 500 = 18 200, stay owed in the neutral wording.
    send(FIRST, ['Покраска стен в 2 слоя', 'Установка межкомнатной двери']);
    expect(offers(SECOND)).toEqual([
      expect.stringMatching(/ на 18 200 ₽: .* Если пора это выставить, добавьте сюда\.$/),
    ]);
    expect(neverBilled(db, site, THIRD.to).perhaps).toBe(18_200_00);
  });

  test.each([true, false])(
    'the draft names what was taken out, beside a typed price: %s',
    isTyped => {
      const {db, send} = openFinishedFlat('Вся плитка', isTyped);
      const {id, lines} = send(FIRST);
      const bill = {lines: lines.map(withUid), markup: {work: 0, material: 0}};
      // Passing the decisions stored for this report lets the warning name the 15 m² of tiles at 1
      // 500, 22 500 in all.
      const text = leftOutWarning({...bill, includeMaterials: true}, [], takenForPrices(db, id));
      expect(text?.replaceAll('\u00a0', ' ')).toContain('убрано на 22 500 ₽: Укладка плитки.');
    },
  );
});

describe('one sum for a set', () => {
  const hall = {note: 'Коридор'};
  // Filling at 4 800 and painting at 3 360 make the 8 160 for the ceiling; the skirting in the
  // same room is there to stay out of it.
  const openCeiling = () => {
    const books = openWiredFlat();
    const {priced, work} = books;
    const painting = priced('Покраска потолка', 280_00, 'м²');
    work(priced('Шпаклёвка потолка', 400_00, 'м²'), 12, FIRST.from, hall);
    work(painting, 12, FIRST.from, hall);
    work(priced('Монтаж плинтуса', 200_00, 'м'), 10, FIRST.from, hall);
    return {...books, painting};
  };

  // A set counts as a price for other works only when it is a single one, measured in «компл», and
  // named after the surface itself. Two sets, a piece, another object, or a ceiling mentioned just
  // in brackets raise no hint.
  test.each([
    ['Отделка потолка', 'компл', 1, 'Шпаклёвка потолка, Покраска потолка'],
    ['Потолок', 'компл', 1, 'Шпаклёвка потолка, Покраска потолка'],
    ['Отделка потолка', 'компл', 2, null],
    ['Люк потолка', 'шт', 1, null],
    ['Монтаж щита', 'компл', 1, null],
    ['Монтаж короба (до потолка)', 'компл', 1, null],
  ] as const)('«%s», %s, %i, may be the price of %s', (name, unit, qty, works) => {
    const {priced, work, hints} = openCeiling();
    work(priced(name, 20_000_00, unit), qty, FIRST.from, hall);
    expect(hints(FIRST).map(text => text.replaceAll('\u00a0', ' '))).toEqual(
      works
        ? [
            `Рядом с «Коридор · ${name}» выставлены другие работы на 8 160 ₽: ${works}. Если они входят в цену, уберите их.`,
          ]
        : [],
    );
  });

  test('includes what he has taken out, and perhaps what is done later', () => {
    const {db, deps, site, priced, work, painting, hints, offers, send} = openCeiling();
    work(priced('Отделка потолка', 20_000_00, 'компл'), 1, FIRST.from, hall);
    const out = ['Шпаклёвка потолка', 'Покраска потолка'];
    const works = startLines(db, site, FIRST).filter(({name}) => out.includes(name));
    // `send` runs inside the call and supplies the report id; the two ceiling works are then
    // recorded as part of that bill's price.
    takeAsInPrice(db, send(FIRST, out), works, deps);
    expect(offers(SECOND)).toEqual([]);
    work(painting, 5, SECOND.from, hall);
    // Wallpaper in the same room is no ceiling work, so the hint holds just the 5 m² of painting,
    // 1 400.
    work(priced('Обои', 300_00, 'м²'), 5, SECOND.from, hall);
    expect(hints(SECOND)).toEqual([
      expect.stringMatching(
        /уже стоит «Коридор · Отделка потолка».* на 1\s400\s₽: Покраска потолка\./,
      ),
    ]);
  });
});

// Demolition is dearer than the lamp and billed in the same room, yet its name claims no whole
// trade, so the lamp is offered as plainly unbilled.
test('works of a room that isn’t finished wait, whatever was billed there', () => {
  const {priced, work, lamp, offers, send} = openWiredFlat();
  const bath = {note: 'Санузел'};
  work(priced('Демонтаж', 15_000_00), 1, FIRST.from, bath);
  work(lamp, 1, FIRST.from, bath);
  send(FIRST, ['Монтаж люстры']);
  expect(offers(SECOND)).toEqual([expect.stringContaining('Если пора это выставить')]);
});

// Half of the kitchen's 40 000 is billed, and a balance of 20 000 closes it only in the same room.
// Recorded for the hall, it leaves the kitchen's half waiting in the third period.
test.each<[string, note: string, isOwnLine: boolean, isOpen: boolean]>([
  ['its room', 'Кухня', false, false],
  ['its room, as a line of one’s own', 'Кухня', true, false],
  ['another room', 'Зал', false, true],
])('the rest of a price for a room that is billed in %s', (_, note, isOwnLine, isOpen) => {
  const {priced, work, waiting, send} = openWiredFlat();
  const [name, rest] = ['Электрика под ключ', 'Электрика, остаток'];
  work(priced(name, 40_000_00), 1, FIRST.from, {note: 'Кухня'});
  send(FIRST, [], [], {name, price: 20_000_00});
  const halves = (period: Period) => waiting(period).flatMap(({charges}) => charges);
  expect(halves(SECOND)).toMatchObject([{name, price_billed: 20_000_00}]);
  if (!isOwnLine) work(priced(rest, 20_000_00), 1, SECOND.from, {note});
  // A typed line carries its room in `zone`, while recorded work carries it in `note`; both must
  // lead to the same match.
  send(SECOND, [], isOwnLine ? [{...extraLine(rest, 'усл', 1, 20_000_00), zone: note}] : []);
  expect(halves(THIRD)).toHaveLength(isOpen ? 1 : 0);
});
