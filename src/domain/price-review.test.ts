/*
 * Runs incoming rows through `buildReview` against a small price list and checks which known work
 * each row meets, at what price, and whether it is accepted without asking. The source passed
 * along matters: an id from the template counts for more than one proposed for a file or a
 * dictation, and a preset is not accepted by itself. Rows from several files go through
 * `mergeSources` first. The last group takes finished review rows on to `bulk`, `disputedRows` and
 * `reviewChanges`, where accepted rows become updates and new works.
 */
import {describe, expect, it, test} from 'vitest';
import {withHeading} from './price-headings';
import {buildReview, bulk, disputedRows, reviewChanges} from './price-review';
import type {ReviewRow} from './price-review';
import {mergeSources} from './price-review-rows';
import type {IncomingRow} from './price-review-rows';

const socket = {id: 'socket', name: 'Монтаж розетки', unit: 'шт', price: 40000};
const cable = {id: 'cable', name: 'Прокладка кабеля', unit: 'м', price: 10000};
const known = [socket, cable];

/**
 * The key is the name, so two rows of one name share it unless `more` brings another. Without
 * `src`, `lines` or `section` a row belongs to no file and no heading.
 */
function incoming(
  name: string,
  price: number | null,
  more: Partial<IncomingRow> = {},
): IncomingRow {
  return {key: name, id: null, name, unit: 'шт', price, ...more};
}

/**
 * Fails if the row is split or dropped, so a test that uses it also checks that one row in gives
 * one row out.
 */
function reviewOne(row: IncomingRow, source: Parameters<typeof buildReview>[2] = 'file') {
  const [only, ...others] = buildReview([row], known, source);
  expect(others).toEqual([]);
  return only!;
}

describe('one row against the price list', () => {
  // The known socket costs 40000, so a rise by half ends at 60000: 55000 is accepted at once, and
  // 60001 is the first whole price beyond it.
  test.each<[string, IncomingRow, Partial<ReviewRow>]>([
    [
      'the same price',
      incoming('монт. розетки', 40000),
      {status: 'same', accept: false, flags: []},
    ],
    ['a new price', incoming('Монтаж розетки', 55000), {status: 'change', accept: true, flags: []}],
    [
      'a price that grew by more than half',
      incoming('Монтаж розетки', 60001),
      {status: 'change', accept: false, flags: ['big_change']},
    ],
    [
      'a price read with doubt',
      incoming('Монтаж розетки', 50000, {confidence: 0.69}),
      {status: 'change', accept: false, flags: ['low_confidence']},
    ],
    [
      'no price',
      incoming('Монтаж розетки', null),
      {status: 'same', price: 40000, accept: false, flags: ['no_price']},
    ],
    [
      'another unit',
      incoming('Монтаж розетки', 50000, {unit: 'м'}),
      {status: 'similar', candidate: socket, current: null, unit: 'м', score: 1, accept: false},
    ],
    [
      'a new work',
      incoming(' Установка щита ', 500000),
      {status: 'new', name: 'Установка щита', accept: true, score: 0, flags: []},
    ],
    [
      'a new work in a unit of its own',
      incoming('Установка щита', 500000, {unit: 'погонный метр'}),
      {status: 'new', unit: 'шт', accept: false, flags: ['bad_unit']},
    ],
    [
      'a new work without a price',
      incoming('Установка щита', 0),
      {status: 'new', price: 0, accept: false, flags: ['no_price']},
    ],
  ])('%s', (_, row, expected) => {
    // Only the listed fields are compared, but a listed array must match in full: `flags: []`
    // means that there is no flag at all.
    expect(reviewOne(row)).toMatchObject(expected);
  });

  it('shows a known work under its own name and unit', () => {
    // The unit «м.п.» counts as the known «м», and the rise from 10000 to 12000 is small enough to
    // be accepted. The row as it came stays under `incoming`.
    const row = incoming('Прокл. кабеля', 12000, {id: 'cable', unit: 'м.п.'});
    expect(reviewOne(row, 'voice')).toEqual({
      key: row.key,
      status: 'change',
      name: 'Прокладка кабеля',
      unit: 'м',
      price: 12000,
      current: cable,
      candidate: null,
      score: 1,
      accept: true,
      asNew: false,
      flags: [],
      incoming: row,
    });
  });

  it('asks when the id that a server proposes contradicts the name, but trusts the template', () => {
    // The name has nothing in common with the socket's, hence the score of 0: the id is the only
    // tie between them.
    const row = incoming('Укладка плитки', 50000, {id: 'socket'});
    expect(reviewOne(row, 'file')).toMatchObject({status: 'similar', candidate: socket, score: 0});
    expect(reviewOne(row, 'excel')).toMatchObject({status: 'change', current: socket});
    // Here id and name agree, but the unit is not one the list can use, which is enough to ask.
    const wrongUnit = incoming('Монтаж розетки', 50000, {id: 'socket', unit: 'рулон'});
    expect(reviewOne(wrongUnit, 'voice')).toMatchObject({status: 'similar', flags: ['bad_unit']});
  });

  it('never accepts a price of a preset by itself', () => {
    // From a file even the higher 55000 is accepted, so it is the source that makes the difference
    // here.
    expect(reviewOne(incoming('Монтаж розетки', 50000), 'preset').accept).toBe(false);
  });

  it('takes any price for a work that had none as a big change', () => {
    // With a known price of 0 there is nothing to measure a rise against, so even a price of 1 has
    // to be confirmed.
    const [row] = buildReview(
      [incoming('Выезд', 1)],
      [{...socket, name: 'Выезд', price: 0}],
      'file',
    );
    expect(row).toMatchObject({status: 'change', accept: false, flags: ['big_change']});
  });
});

// The list number and the colon go. Capitals are lowered only where the whole heading is in
// capitals, and a longer word without a vowel, such as «ГКЛ», keeps them; the one-letter «С» does
// not.
test.each([
  ['1. СТЕНЫ:', 'Стены'],
  ['РАБОТЫ С ГКЛ', 'Работы с ГКЛ'],
  ['Санузел 2 этажа', 'Санузел 2 этажа'],
])('a work bears the heading %s as «%s»', (section, heading) => {
  expect(withHeading(incoming('Грунтовка', 100, {section})).name).toBe(`Грунтовка (${heading})`);
});

describe('several files', () => {
  // Each argument is the price in one file, numbered from 1. The spelling of the name alternates
  // and the confidence falls by 0.1 from file to file, so a merged row shows which file each of
  // its values came from.
  function prices(...files: (number | null)[]) {
    const sources = files.map((price, i) => ({
      rows: [
        incoming(i % 2 ? 'монтаж розетки' : 'Монт. розетки', price, {confidence: 0.9 - i / 10}),
      ],
      order: i + 1,
    }));
    // Reversed so that the files arrive in the wrong order: the result has to follow `order` and
    // not the place in the array.
    return buildReview(mergeSources(sources.reverse()), known, 'file');
  }

  it('takes the price of the latest file and tells that they differ', () => {
    // Each price was given once, so the later file decides. The key still comes from the first
    // file, and the confidence is the lowest of the two, 0.8.
    expect(prices(50000, 52000)).toMatchObject([
      {
        key: '1:Монт. розетки',
        price: 52000,
        accept: true,
        flags: ['price_conflict'],
        incoming: {
          src: [1, 2],
          confidence: 0.8,
          variants: [
            {price: 50000, src: [1], count: 1},
            {price: 52000, src: [2], count: 1},
          ],
        },
      },
    ]);
  });

  it('takes the price that most files give', () => {
    // 50000 was given twice and 52000 once, so the count goes before the later file; the file
    // without a price has no vote.
    expect(prices(50000, 50000, null, 52000)).toMatchObject([{price: 50000}]);
    expect(prices(50000, 50000)[0]?.flags).toEqual([]);
  });

  it('counts the variants that one source has already found', () => {
    const variants = [
      {price: 45000, src: [3], count: 2},
      {price: 50000, src: [7], count: 0},
    ];
    // The file numbers 3 and 7 inside the variants give way to the number of the source itself, 2.
    const [row] = mergeSources([{rows: [incoming('Щит', 45000, {variants})], order: 2}]);
    expect(row?.variants?.map(own => own.src)).toEqual([[2], [2]]);
    // The count of 0 is raised to 1, and the second row adds another, so both prices stand at 2.
    // Both were last seen in source 2 as well, and then the variant that comes later, 50000, is
    // taken.
    expect(buildReview([row!, incoming('щит', 50000)], [], 'file')).toMatchObject([
      {incoming: {price: 50000, variants: [{count: 2}, {count: 2}]}},
    ]);
  });
});

describe('one list', () => {
  const listed = (name: string, price: number, section?: string, src = 1) =>
    incoming(name, price, {section, src: [src], unit: 'м', key: `${section} ${name}`});
  const shown = (rows: IncomingRow[], refs = known) =>
    buildReview(rows, refs, 'file').map(({status, name, price}) => [status, name, price]);

  it('lends its headings to the names that repeat under them', () => {
    // Three prices under the bare «Грунтовка» leave two in conflict, and the headings leave none,
    // so each takes its own along. «Штукатурка» has one price and needs no heading.
    const rows = [
      listed('Грунтовка', 5000, '1. Стены:'),
      listed('Штукатурка', 60000, '1. Стены:'),
      listed('грунтовка', 7000, '2. Потолок:'),
      listed('Грунтовка', 9000, 'Фасад', 2),
    ];
    const first = [
      ['new', 'Грунтовка (Стены)', 5000],
      ['new', 'Штукатурка', 60000],
      ['new', 'грунтовка (Потолок)', 7000],
      ['new', 'Грунтовка (Фасад)', 9000],
    ];
    expect(shown(rows)).toEqual(first);
    const refs = first.map(([, name, price], id) => ({
      ...{id: String(id), unit: 'м'},
      ...{name: String(name), price: Number(price)},
    }));
    // Loading the same list again, in another order, must find each work under the name it was
    // given the first time.
    expect(shown(rows.reverse(), refs).every(([status]) => status === 'same')).toBe(true);
    // One price alone would call for no heading, but the name with its heading is already known.
    // «Штукатурка» below is known by its bare name, so another heading doesn't make it another
    // work.
    expect(shown([listed('Грунтовка', 5500, 'Стены')], refs)).toEqual([
      ['change', 'Грунтовка (Стены)', 5500],
    ]);
    expect(shown([listed('Штукатурка', 60000, 'Потолок')], refs)).toEqual([
      ['same', 'Штукатурка', 60000],
    ]);
  });

  it.each([
    ['a new work', 'Щит'],
    ['a known one', 'Монтаж розетки'],
  ])('that gives %s two prices leaves the choice to the user', (_, name) => {
    // Both prices come from source 1, so no later file can settle it. The price is emptied, and
    // even accepting all in bulk leaves the row alone. It must not pass for `same` either, as a
    // known work without a price otherwise does.
    const prices = [30000, 45000].map(price => incoming(name, price, {src: [1]}));
    const rows = buildReview(prices, known, 'file');
    expect(rows).toMatchObject([{price: 0, accept: false, flags: ['no_price', 'price_conflict']}]);
    expect(rows[0]?.status).not.toBe('same');
    expect(bulk(rows, 'all')[0]?.accept).toBe(false);
  });

  it('gives a work the one price that it has, though another line has none', () => {
    // Both 0 and `null` mean that no price was given, so they neither contradict 450000 nor
    // outvote it.
    const rows = [0, 450000, null].map(price => incoming('Щит', price, {src: [1]}));
    expect(buildReview(rows, known, 'file')).toMatchObject([
      {price: 450000, accept: true, flags: []},
    ]);
  });

  it('keeps apart what only a sign tells apart', () => {
    // Were the signs dropped when names are compared, these two would become one work with two
    // prices.
    const rows = ['Щит <5 кг', 'Щит >5 кг'].map((name, i) => incoming(name, 1000 * (i + 1)));
    expect(shown(rows)).toEqual([
      ['new', 'Щит <5 кг', 1000],
      ['new', 'Щит >5 кг', 2000],
    ]);
  });

  it('means the known work of a name, whatever id the model gives it', () => {
    const row = incoming('Монтаж розетки', 50000, {id: 'cable'});
    expect(reviewOne(row)).toMatchObject({status: 'change', current: socket});
  });
});

test.each(['file', 'voice'] as const)(
  'two works of a %s that the model ties to one known work stay two',
  source => {
    // Rows are joined by name and unit as well as by id, so the shared id doesn't merge them. The
    // row that bears the known name gets the work, and the other is only asked about.
    const rows = [
      incoming('Монтаж розетки', 50000, {id: 'socket'}),
      incoming('Монтаж выключателя', 45000, {id: 'socket'}),
    ];
    expect(buildReview(rows, known, source)).toMatchObject([
      {status: 'change', current: socket, price: 50000, accept: true},
      {status: 'similar', name: 'Монтаж выключателя', price: 45000, accept: false},
    ]);
  },
);

test('of two rows on one known work the user is asked about the one of another name', () => {
  const rows = [
    incoming('Монтаж розетки', 50000),
    incoming('Розетка, монтаж', 52000, {id: 'socket'}),
    incoming('Прокладка кабеля', 12000, {unit: 'м'}),
  ];
  expect(buildReview(rows, known, 'voice')).toMatchObject([
    {status: 'change', current: socket, accept: true},
    {status: 'similar', candidate: socket, accept: false},
    {current: cable, accept: true, flags: []},
  ]);
});

test('the second half of a price is not the first, which the answer took it for', () => {
  // Unit, price and proposed id all agree, and only the ordinal differs. Taken for the first half,
  // the row would seem to bring nothing new, and the second payment would be lost.
  const first = {id: 'first', name: 'Электрика, первая половина', unit: 'компл', price: 45000_00};
  const row = {...incoming('Электрика, вторая половина', 45000_00), id: 'first', unit: 'компл'};
  expect(buildReview([row], [first], 'voice')).toMatchObject([{status: 'new', name: row.name}]);
});

test.each([
  [[100, 125], 'similar'],
  [[100, 125, 160], 'new'],
])('a known duct is asked about for two diameters, and is none of three: %j', (sizes, status) => {
  const duct = {id: 'duct', name: 'Монтаж воздуховода', unit: 'м', price: 165000};
  const rows = sizes.map((size, i) =>
    incoming(`Монтаж воздуховода d ${size}`, 90000 + 10000 * i, {unit: 'м'}),
  );
  expect(buildReview(rows, [duct], 'file').map(row => row.status)).toEqual(sizes.map(() => status));
});

describe('the edited template', () => {
  const outlet = {id: 'a', name: 'Розетка', unit: 'шт', price: 50000};
  // Two works share a name and differ in unit, so the name alone can't tell which of them a row
  // means.
  const outletPoint = {id: 'b', name: 'Розетка', unit: 'точка', price: 70000};
  const lamp = {id: 'c', name: 'Светильник', unit: 'шт', price: 60000};
  const refs = [outlet, outletPoint, lamp];

  function review(...rows: [id: string | null, name: string, unit: string, price: number][]) {
    const template = rows.map(([id, name, unit, price], i) => ({
      key: `t${i}`,
      id,
      name,
      unit,
      price,
    }));
    return buildReview(template, refs, 'excel').map(row => [
      row.status,
      row.current?.id,
      row.price,
    ]);
  }

  it('keeps a renamed work', () => {
    expect(review(['a', 'Точка подключения', 'шт', 55000])).toEqual([['change', 'a', 55000]]);
  });

  it('takes a copied row with another name or unit for a work of its own', () => {
    // The copy stands first, yet the row that still reads like the known work keeps the id. The
    // other loses it and is judged by its name.
    expect(
      review(['a', 'Щит распределительный', 'шт', 70000], ['a', 'Розетка', 'шт', 50000]),
    ).toEqual([
      ['new', undefined, 70000],
      ['same', 'a', 50000],
    ]);
    // Without the id, the copy in metres still bears the name of a known work, so it is asked
    // about instead of being new.
    expect(review(['c', 'Светильник', 'шт', 60000], ['c', 'Светильник', 'м', 20000])).toEqual([
      ['same', 'c', 60000],
      ['similar', undefined, 20000],
    ]);
  });

  it('gives each price to its own work when the hidden ids have slipped', () => {
    // The row with id `a` reads exactly like work `b`, and the one with `b` like `c`. The text
    // wins, so 75000 is compared with 70000 and 65000 with 60000.
    expect(review(['a', 'Розетка', 'точка', 75000], ['b', 'Светильник', 'шт', 65000])).toEqual([
      ['change', 'b', 75000],
      ['change', 'c', 65000],
    ]);
  });
});

describe('the accepted rows', () => {
  const change = reviewOne(incoming('Монтаж розетки', 50000));
  const similar = reviewOne(incoming('Монтаж розетки', 30000, {unit: 'м'}));
  const created = reviewOne(incoming('Установка щита', 500000, {presetKey: 'panel'}));
  const unpriced = reviewOne(incoming('Замер', null));

  it('become one change for each work', () => {
    // The first two rows agree on 50000 for the socket and make one update. The answer `asNew`
    // turns the third into a work of its own, and the two spellings of the panel make one. What
    // isn't accepted or has no price writes nothing.
    const rows = [
      change,
      {...similar, price: change.price, accept: true},
      {...similar, accept: true, asNew: true},
      created,
      {...created, name: ' установка  щита. '},
      {...created, accept: false, name: 'Другая работа'},
      {...unpriced, accept: true},
    ];
    expect(reviewChanges(rows)).toEqual({
      updates: [{work_type_id: 'socket', old_price: 40000, price: 50000}],
      creates: [
        {name: 'Монтаж розетки', unit: 'м', price: 30000},
        {name: 'Установка щита', unit: 'шт', price: 500000, presetKey: 'panel'},
      ],
    });
  });

  it.each([
    ['a known work', {...similar, accept: true}, change],
    ['a new one', created, {...created, name: 'установка щита', price: 1}],
  ])('write nothing where they give %s two prices', (_, one, other) => {
    // The third row is there to show that a dispute holds back only its own work.
    const rows = [one, other, {...created, name: 'Замер'}];
    expect([...disputedRows(rows)]).toEqual([one, other]);
    expect(reviewChanges(rows)).toMatchObject({updates: [], creates: [{name: 'Замер'}]});
  });

  it('give no work another price than the one that a further row confirms', () => {
    // This row changes nothing and isn't accepted, yet it speaks for 40000, so the other row's
    // 30000 is disputed. Only the row that would write something is reported.
    const confirmed = reviewOne(incoming('Монтаж розетки', 40000));
    const other = {...similar, accept: true};
    expect([...disputedRows([confirmed, other])]).toEqual([other]);
    expect(reviewChanges([confirmed, other]).updates).toEqual([]);
    // It shows the known 40000 too, but only because its own price is missing, so it confirms
    // nothing and there is no dispute.
    const unread = reviewOne(incoming('Монтаж розетки', null));
    expect(disputedRows([unread, other]).size).toBe(0);
  });

  it('are chosen in bulk', () => {
    const same = reviewOne(incoming('Монтаж розетки', 40000));
    const answered = {...similar, accept: true};
    const nameless = reviewOne(incoming(' ', 500));
    const other = [similar, created, unpriced, nameless];
    // In this order: unchanged, changed, answered as the known work, answered as a new one,
    // unanswered, new, without a price, without a name. An open question stays open even when all
    // are accepted, and `new_only` takes just the fourth and the sixth.
    const rows = [same, change, answered, {...answered, asNew: true}, ...other];
    const accepted = (mode: Parameters<typeof bulk>[1]) => bulk(rows, mode).map(row => row.accept);
    expect(accepted('all')).toEqual([false, true, true, true, false, true, false, false]);
    expect(accepted('new_only')).toEqual([false, false, false, true, false, true, false, false]);
    expect(accepted('none')).toEqual(rows.map(() => false));
  });
});
