/*
 * Takes lists of works through planning, the user's answers and saving against an in-memory
 * database, and compares the whole price list that results. Imported files, dictation and the
 * template are three routes with the same shape, so `load` can put one case through any of them.
 * Later tests load several lists into one database, because what was saved and answered before
 * decides how the next list is matched and what is asked. Cases state prices in rubles, while
 * works and the database hold hundredths, so helpers multiply by 100 on the way in and divide on
 * the way out.
 */
import {expect, test} from 'vitest';
import {mergeWorkTypes} from '#/assistant/audit/merge-works';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import type {ReviewRow} from '#/domain';
import {bulk, openRows} from '#/domain';
import {applyPriceChanges} from '#/ledger/prices/default-prices';
import {createWorkType, listWorkTypes, renameWorkType} from '#/ledger/prices/work-types';
import {forgetSuccessors} from '#/ledger/successors';
import {buildPricesContext} from '#/recognition/contexts';
import type {PriceImportResult} from '#/server/formats/price-import';
import {PriceImportResultSchema} from '#/server/formats/price-import';
import {fixedDeps, memoryDb} from '../../../tests/support';
import {applyImport} from './apply-import';
import type {ImportPlan, SourceNames} from './price-import';
import {planImport, planRows} from './price-import';
import {
  answerSimilar,
  asOtherWork,
  countChanges,
  leaveOut,
  NOWHERE,
  setRowPrice,
  setRowUnit,
  toggleAccept,
} from './review-row';
import {
  answerHeading,
  answerPlace,
  answerUnit,
  headingQuestions,
  placeQuestions,
  takeColumn,
} from './shared-answers';
import {countDictated, dictatedRows, dictatedToSave} from './voice-prices';

type Work = PriceImportResult['works'][number];
type Prices = Record<string, number>;

/**
 * A work that raises no doubt by itself: it has a unit and a high confidence. `more` is spread
 * last, so a case overrides just what it is about, such as an empty unit or a confidence of 0.5.
 * `work('Покраска', 250)` has the price 25000.
 */
const work = (name: string, rubles: number, more: Partial<Work> = {}): Work => ({
  ...{name, work_match: null, unit: 'м²', price: rubles * 100, confidence: 0.95},
  ...more,
});

/** The works of each heading with their prices in rubles. */
const under = (lists: Record<string, Prices>, more: Partial<Work> = {}) =>
  Object.entries(lists).map(([section, prices]) =>
    Object.entries(prices).map(([name, rubles]) => work(name, rubles, {section, ...more})),
  );

const WALLS = {Грунтовка: 60, Штукатурка: 500, Шпаклёвка: 300, Покраска: 250};
const CEILING = {Грунтовка: 80, Штукатурка: 700, Шпаклёвка: 400, Покраска: 300};
/**
 * Gives the names that works get when their heading has to tell them apart: «Грунтовка» under
 * «Стены» becomes «Грунтовка (Стены)». The prices stay as they are.
 */
const named = (prices: Prices, heading: string) =>
  Object.fromEntries(
    Object.entries(prices).map(([name, price]) => [`${name} (${heading})`, price]),
  );
/**
 * Eight works, since each of the four names has a different price under the two headings. Loaded
 * into an empty list together, neither heading may keep the bare name.
 */
const BOTH = {...named(WALLS, 'Стены'), ...named(CEILING, 'Потолок')};

interface List {
  /** The price list as it was. */
  had?: Prices;
  /**
   * One array for each page or heading. They are flattened before planning, so only `src`,
   * `section` and the like still tell where a work came from.
   */
  pages: Work[][];
  /** The names that the user is asked about, and what he says. */
  asks?: string[];
  /**
   * Is applied to each row left over from the first save, and must settle it: `load` fails if a
   * row is still open afterwards.
   */
  says?: (row: ReviewRow) => ReviewRow;
  /**
   * The whole list at the end, in rubles. A work too many fails the case just as a wrong price
   * does.
   */
  then: Prices;
}

/**
 * Plans the works against the database as it is now. `count` tells how many changes the rows
 * promise, and `save` writes what is settled and returns the open rows as `rest`, so that they can
 * be answered and saved in a second go.
 */
type Way = (
  db: Database,
  works: Work[],
) => {
  rows: readonly ReviewRow[];
  count: (rows: readonly ReviewRow[]) => number;
  save: (
    rows: readonly ReviewRow[],
    deps: ServiceDeps,
  ) => {saved: number; rest: readonly ReviewRow[]};
};

/**
 * The works pass through the schema first, so a badly formed case fails here and not somewhere in
 * the planning. `files` gives the file name for each number in `src`.
 */
function planOf(db: Database, works: Work[], files?: SourceNames) {
  const nothing = {materials: [], norms: [], warnings: []};
  return planImport(db, PriceImportResultSchema.parse({works, ...nothing}), files);
}

const fromFile: Way = (db, works) => {
  const plan = planOf(db, works);
  return {
    rows: plan.rows,
    count: rows => total(countChanges(rows)),
    save: (rows, deps) => savePlan(db, {...plan, rows}, deps),
  };
};

/**
 * `applyImport` gives no `rest` when everything was settled; the empty array lets callers treat
 * both outcomes alike.
 */
function savePlan(db: Database, plan: ImportPlan, deps: ServiceDeps) {
  const {added, replaced, rest} = applyImport(db, plan, deps);
  return {saved: added + replaced, rest: rest?.rows ?? []};
}

const fromDictation: Way = (db, works) => {
  // Dictation calls the name `work_name`; all other fields go over unchanged, so the same case can
  // serve both routes.
  const prices = works.map(({name: work_name, ...said}) => ({work_name, ...said}));
  const context = buildPricesContext(db);
  return {
    rows: dictatedRows({transcript: '', prices, warnings: []}, context),
    count: rows => total(countDictated(rows)),
    save(rows, deps) {
      // The context is built anew at each save, because the first save may have added or changed
      // works since the rows were made, and the second has to be compared with the list as it then
      // stands.
      const {changes, rest} = dictatedToSave(rows, buildPricesContext(db));
      const {added, updated} = applyPriceChanges(db, changes, deps);
      return {saved: added + updated, rest};
    },
  };
};

/**
 * Only name, unit and price survive in a template row: headings, confidence and the model's match
 * are dropped. With `id` null a row can be tied to a known work by its name alone.
 */
const fromTemplate: Way = (db, works) => {
  const rows = works.map(({name, unit, price}, n) => ({key: `t${n}`, id: null, name, unit, price}));
  const plan = {materials: [], norms: [], warnings: [], files: {}};
  return {
    rows: planRows(db, rows, 'excel'),
    count: own => total(countChanges(own)),
    save: (own, deps) => savePlan(db, {...plan, rows: own}, deps),
  };
};

const total = ({added, replaced}: {added: number; replaced: number}) => added + replaced;

/** Loads the list, saves, answers what is still asked, and saves again. */
function load({had = {}, pages, asks = [], says = row => row, then}: List, way: Way) {
  // Each call has a database of its own, so one case can be run by several routes without the
  // first leaving prices for the next.
  const db = memoryDb();
  const deps = fixedDeps();
  for (const [name, rubles] of Object.entries(had)) {
    createWorkType(db, {name, unit: 'м²', default_price: rubles * 100}, deps);
  }
  const {rows, count, save} = way(db, pages.flat());
  const names = (asked: Iterable<ReviewRow>) => [...asked].map(({name}) => name).sort();
  // Both sides are sorted, because a case says which works are asked about and not in which order.
  // A case without `asks` demands that nothing is asked.
  expect(names(openRows(rows))).toEqual([...asks].sort());

  const first = save(rows, deps);
  // What the count announced must be what was written. Open rows belong in neither number; they
  // have to come back in `rest`, as the next check demands.
  expect(first.saved).toBe(count(rows));
  expect(names(first.rest)).toEqual([...asks].sort());

  const answered = first.rest.map(says);
  expect(openRows(answered).size).toBe(0);
  const second = save(answered, deps);
  // After the answers the second save must write what was counted and leave nothing. The count may
  // be 0: after `leaveOut` there is nothing to save, yet the row no longer counts as open.
  expect([second.saved, second.rest]).toEqual([count(answered), []]);
  const list = listWorkTypes(db).map(({name, default_price}) => [name, default_price / 100]);
  expect(Object.fromEntries(list)).toEqual(then);
}

/**
 * Pages are numbered from 1, and the number replaces any `src` the works had. With two headings
 * the walls get `[1]` and the ceiling `[2]`.
 */
const onPages = (...pages: Work[][]) =>
  pages.map((works, index) => works.map(own => ({...own, src: [index + 1]})));

const ROOMS = ['Кухня', 'Спальня', 'Зал', 'Прихожая', 'Ванная'];
/**
 * Repeats the same works under five headings on a single page, one array for each room. «Ванная»
 * comes last, so `slice(0, 4)` drops it and a case can put its own painting there: at 400 it
 * becomes a work of its own beside the usual 250, while 17 600 has to be asked about.
 */
const inRooms = (prices: Prices) =>
  under(Object.fromEntries(ROOMS.map(room => [room, prices])), {src: [1]});

// A heading enters a name only where it is needed. «Покраска» costs 250 in each of five rooms and
// stays one work, but 250 under «Стены» and 300 under «Потолок» make two. If one heading isn't
// enough, the one above it helps, and works already known keep the names they have.
test.each<[string, List]>([
  [
    'one page with headings',
    {pages: under({Стены: WALLS, Потолок: CEILING}, {src: [1]}), then: BOTH},
  ],
  [
    'a page for each heading',
    {pages: onPages(...under({Стены: WALLS, Потолок: CEILING})), then: BOTH},
  ],
  [
    'the same, loaded again a month later at higher prices',
    {
      had: BOTH,
      pages: onPages(...under({СТЕНЫ: {...WALLS, Грунтовка: 70}, ПОТОЛОК: CEILING})),
      then: {...BOTH, 'Грунтовка (Стены)': 70},
    },
  ],
  ['an estimate by rooms', {pages: inRooms(WALLS), then: WALLS}],
  ['an estimate by rooms of known works', {had: WALLS, pages: inRooms(WALLS), then: WALLS}],
  [
    'an estimate with a dearer room',
    {
      pages: [
        ...inRooms(WALLS).slice(0, 4),
        [work('Покраска', 400, {section: 'Ванная', src: [1]})],
      ],
      then: {...WALLS, 'Покраска (Ванная)': 400},
    },
  ],
  [
    'an estimate where the sum of a line was read as its price',
    {
      pages: [
        ...inRooms(WALLS).slice(0, 4),
        [work('Покраска', 17_600, {section: 'Ванная', src: [1]})],
      ],
      asks: ['Покраска (Ванная)'],
      says: leaveOut,
      then: WALLS,
    },
  ],
  [
    'the ceiling at its known price, and walls that the list lacks',
    {
      had: {Грунтовка: 80},
      pages: under({Стены: {Грунтовка: 60}, Потолок: {Грунтовка: 80}}, {src: [1]}),
      then: {Грунтовка: 80, 'Грунтовка (Стены)': 60},
    },
  ],
  [
    'headings that only the one above tells apart',
    {
      pages: [
        [work('Простая', 500, {section: 'Стены', chapter: '1. Штукатурка'})],
        [work('Простая', 300, {section: 'Стены', chapter: '2. Шпаклёвка'})],
      ],
      then: {'Простая (Штукатурка)': 500, 'Простая (Шпаклёвка)': 300},
    },
  ],
  [
    'headings that tell apart only together',
    {
      pages: ['Дом', 'Баня'].map((chapter, n) => [
        work('Окраска', 100 + n, {section: 'Стены', chapter}),
        work('Окраска', 200 + n, {section: 'Потолок', chapter}),
      ]),
      then: {
        ...{'Окраска (Дом, Стены)': 100, 'Окраска (Дом, Потолок)': 200},
        ...{'Окраска (Баня, Стены)': 101, 'Окраска (Баня, Потолок)': 201},
      },
    },
  ],
  [
    'the second part of a list, where works are others',
    {
      had: {Грунтовка: 60},
      pages: under({Потолок: {Грунтовка: 80, Побелка: 90}}),
      asks: ['Грунтовка'],
      says: asOtherWork,
      then: {Грунтовка: 60, 'Грунтовка (Потолок)': 80, Побелка: 90},
    },
  ],
  [
    'the whole of a list that was loaded in parts',
    {
      had: {...WALLS, ...named(CEILING, 'Потолок')},
      pages: under({Стены: {...WALLS, Грунтовка: 65}, Потолок: CEILING}),
      then: {...WALLS, ...named(CEILING, 'Потолок'), Грунтовка: 65},
    },
  ],
  [
    'a list with two price columns',
    {
      pages: [
        Object.entries(WALLS).flatMap(([name, rubles]) => [
          work(name, rubles, {src: [1], column: 'Эконом'}),
          work(name, rubles * 2, {src: [1], column: 'Премиум'}),
        ]),
      ],
      asks: Object.keys(WALLS),
      // Each name comes twice, at 250 and 500 for «Покраска», but is asked about once. Choosing a
      // column settles the row with the price of that column.
      says: row => takeColumn(row, 'Эконом'),
      then: WALLS,
    },
  ],
])('%s', (_, list) => load(list, fromFile));

const SAID = Object.entries(WALLS).map(([name, rubles]) => work(name, rubles));

// The limits show in the numbers: «Покраска» from 100 to 170 has to be confirmed, while
// «Грунтовка» from 60 to 70 goes through. A missing unit is asked about only for a work the list
// doesn't know, as a known one brings its own.
test.each<[string, List]>([
  ['new works', {pages: [SAID], then: WALLS}],
  ['the same a month later', {had: WALLS, pages: [SAID], then: WALLS}],
  [
    'a price up by 70 %, meant',
    {
      had: {...WALLS, Покраска: 100},
      pages: [[work('Покраска', 170), work('Грунтовка', 70)]],
      asks: ['Покраска'],
      says: toggleAccept,
      then: {...WALLS, Покраска: 170, Грунтовка: 70},
    },
  ],
  [
    'a price up by 70 %, misread',
    {
      had: WALLS,
      pages: [[work('Покраска', 2500)]],
      asks: ['Покраска'],
      says: leaveOut,
      then: WALLS,
    },
  ],
  [
    'works that read badly',
    {
      had: {Покраска: 250},
      pages: [[work('Покраска', 270, {confidence: 0.5}), work('Побелка', 90, {confidence: 0.5})]],
      asks: ['Побелка', 'Покраска'],
      says: toggleAccept,
      then: {Покраска: 270, Побелка: 90},
    },
  ],
  [
    '«договорная»',
    {
      pages: [[work('Вывоз мусора', 0, {confidence: 0.4}), work('Побелка', 90)]],
      asks: ['Вывоз мусора'],
      // In hundredths, so 900 rubles. The row came with a price of 0 and low confidence, and a
      // typed price settles both doubts.
      says: row => setRowPrice(row, 90_000),
      then: {'Вывоз мусора': 900, Побелка: 90},
    },
  ],
  [
    'a work without a unit',
    {
      pages: [[work('Точка света', 700, {unit: ''}), work('Побелка', 90)]],
      asks: ['Точка света'],
      says: row => setRowUnit(row, 'точка'),
      then: {'Точка света': 700, Побелка: 90},
    },
  ],
  [
    'a known work without a unit',
    {had: WALLS, pages: [[work('Покраска', 270, {unit: ''})]], then: {...WALLS, Покраска: 270}},
  ],
  [
    'a known work that the model recognises by another name, without a unit',
    {
      had: {'Покраска (Стены)': 250},
      pages: [
        [
          work('покраска стен', 270, {
            unit: '',
            work_match: '01900000-0000-7000-8000-000000000001',
          }),
        ],
      ],
      then: {'Покраска (Стены)': 270},
    },
  ],
  [
    'a work like a known one',
    {
      had: {'Покраска стен': 250},
      pages: [[work('Покраска', 300)]],
      asks: ['Покраска'],
      // `true` means that it is another work, so «Покраска» is added at 300 and «Покраска стен»
      // keeps its 250.
      says: row => answerSimilar(row, true),
      then: {'Покраска стен': 250, Покраска: 300},
    },
  ],
])('%s by file and by voice', (_, list) => {
  load(list, fromFile);
  load(list, fromDictation);
});

// «Штробление» rises from 350 to 600 and «Щит» from 4000 to 7000, both by more than 70 %, so they
// wait for a confirmation. «Розетка» goes from 500 to 550 and is saved in the first go.
test('prices typed into the own template are all saved, the doubtful ones once they are confirmed', () => {
  const had = {Штробление: 350, Розетка: 500, Щит: 4000};
  const then = {Штробление: 600, Розетка: 550, Щит: 7000};
  const typed = Object.entries(then).map(([name, rubles]) => work(name, rubles));
  const asks = ['Штробление', 'Щит'];
  load({had, pages: [typed], asks, says: toggleAccept, then}, fromTemplate);
});

/** One price list, loaded on a day of its own. */
interface Loading {
  works: Work[];
  files?: SourceNames;
  /** The headings or names that are asked about. */
  asks?: string[];
  /**
   * Gets all rows of the plan, not only the open ones, because one answer may settle a whole
   * heading or page.
   */
  says?: (rows: readonly ReviewRow[]) => readonly ReviewRow[];
}

const nothingSaid = (rows: readonly ReviewRow[]) => rows;
const headed = (lists: Record<string, Prices>) => under(lists, {src: [1]}).flat();
/**
 * Each list gets a page number of its own, which is also its key in `files`: the second list has
 * `src` `[2]` and belongs to file 2.
 */
const unheaded = (...lists: Prices[]) =>
  lists.flatMap((prices, n) =>
    Object.entries(prices).map(([name, rubles]) => work(name, rubles, {src: [n + 1]})),
  );
/**
 * The default of 10 rubles keeps even the cheapest wall work, from 60 to 70, below the rise that
 * has to be confirmed. A case that asks nothing would otherwise fail for its prices and not for
 * its matching.
 */
const raised = (prices: Prices, by = 10) =>
  Object.fromEntries(Object.entries(prices).map(([name, price]) => [name, price + by]));
/**
 * Says that the works under this heading are not the known ones of the same name, so they are
 * added with the heading in their names.
 */
const others = (heading: string) => (rows: readonly ReviewRow[]) =>
  answerHeading(rows, heading, 'other');
const allOf = (heading: string) => (rows: readonly ReviewRow[]) => {
  const [asked, ...more] = placeQuestions(rows);
  // There must be exactly one question, still unanswered. A missing one fails here too, as its
  // answer would be undefined and not null, which is why `asked!` can be used below.
  expect([asked?.answer, more]).toEqual([null, []]);
  const answered = answerPlace(rows, asked!, heading);
  // An answered question stays in the list with its answer, so the user can still see and change
  // it.
  expect(placeQuestions(answered)[0]?.answer).toBe(heading);
  return answered;
};
/**
 * What is left when the walls were saved first: they had no rival and keep the bare names, and
 * only the ceiling bears its heading. «Грунтовка» is 60 and «Грунтовка (Потолок)» is 80, unlike in
 * `BOTH`.
 */
const CEILING_LATER = {...WALLS, ...named(CEILING, 'Потолок')};
/**
 * Has only two of the four works. A photo later placed under «Фасад» must therefore change these
 * two and add the other two under the same heading.
 */
const FACADE = {Грунтовка: 90, Штукатурка: 800};

// The loadings of a case share one database and their order matters: an answer given in one must
// spare the question in the next. In the case with several photos the rises are 10, 11 and 12, so
// the final prices show which loading wrote them: the walls end at 11 and the ceiling at 12.
test.each<[string, Loading[], Prices]>([
  [
    'the walls today and the ceiling next week',
    [
      {works: headed({Стены: WALLS})},
      {works: headed({ПОТОЛОК: CEILING}), asks: Object.keys(CEILING), says: others('Потолок')},
    ],
    CEILING_LATER,
  ],
  [
    'the same lists at raised prices a month later',
    [
      {works: headed({Стены: WALLS})},
      {works: headed({Потолок: CEILING}), asks: Object.keys(CEILING), says: others('Потолок')},
      {works: headed({'1. СТЕНЫ': raised(WALLS)})},
      {works: headed({'2. Потолок:': raised(CEILING, 20)})},
    ],
    {...raised(WALLS), ...named(raised(CEILING, 20), 'Потолок')},
  ],
  [
    'the walls again, with the ceiling for the first time',
    [
      {works: headed({Стены: WALLS})},
      {works: headed({Стены: raised(WALLS), Потолок: raised(CEILING)})},
    ],
    {...raised(WALLS), ...named(raised(CEILING), 'Потолок')},
  ],
  [
    'a further part of a list whose works bear their headings',
    [{works: headed({Стены: WALLS, Потолок: CEILING})}, {works: headed({Фасад: FACADE})}],
    {...BOTH, ...named(FACADE, 'Фасад')},
  ],
  [
    'two files that are called by their headings',
    [{works: unheaded(WALLS, CEILING), files: {1: 'Стены.xlsx', 2: 'Потолок.xlsx'}}],
    BOTH,
  ],
  [
    'files that are called price lists of their headings, and a month later by month and copy',
    [
      {
        works: unheaded(WALLS, CEILING),
        files: {1: 'Прайс на стены.xlsx', 2: 'Прайс на потолок (1).xlsx'},
      },
      {
        works: unheaded(raised(WALLS), raised(CEILING)),
        files: {1: 'Стены апрель.xlsx', 2: 'Потолок (2).xlsx'},
      },
    ],
    {...named(raised(WALLS), 'Стены'), ...named(raised(CEILING), 'Потолок')},
  ],
  [
    'the walls, the ceiling, and a copy of the ceiling at raised prices',
    [
      {works: unheaded(WALLS), files: {1: 'Стены.xlsx'}},
      {
        ...{works: unheaded(CEILING), files: {1: 'Потолок.xlsx'}},
        ...{asks: Object.keys(CEILING), says: others('Потолок')},
      },
      {works: unheaded(raised(CEILING)), files: {1: 'Потолок (1).xlsx'}},
    ],
    {...WALLS, ...named(raised(CEILING), 'Потолок')},
  ],
  [
    'photos without their headings, of works that the list has under several',
    [
      {works: unheaded(WALLS), files: {1: 'Стены.xlsx'}},
      {
        ...{works: unheaded(CEILING), files: {1: 'Потолок.xlsx'}},
        ...{asks: Object.keys(CEILING), says: others('Потолок')},
      },
      {works: unheaded(WALLS), files: {1: 'IMG_1.jpg'}},
      ...['Потолок', 'Стены', 'Потолок'].map((heading, n) => ({
        works: unheaded(raised(heading === 'Стены' ? WALLS : CEILING, 10 + n)),
        files: {1: 'IMG_1.jpg'},
        ...{asks: Object.keys(WALLS), says: allOf(heading)},
      })),
    ],
    {...raised(WALLS, 11), ...named(raised(CEILING, 12), 'Потолок')},
  ],
  [
    'a photo of a third heading, which lacks some of the works, and one of none',
    [
      {works: headed({Стены: WALLS, Потолок: CEILING, Фасад: FACADE})},
      {works: unheaded(raised(WALLS)), asks: Object.keys(WALLS), says: allOf('Фасад')},
      {works: unheaded({Грунтовка: 55}), asks: ['Грунтовка'], says: allOf(NOWHERE)},
    ],
    {
      ...{...BOTH, ...named(raised(WALLS), 'Фасад')},
      Грунтовка: 55,
    },
  ],
  [
    'a list that tells its works apart by their names',
    [
      {works: unheaded({Грунтовка: 60, 'Грунтовка (Потолок)': 80})},
      {works: unheaded({Грунтовка: 65, 'Грунтовка (Потолок)': 85})},
    ],
    {Грунтовка: 65, 'Грунтовка (Потолок)': 85},
  ],
  [
    'one list, a month later with the month in its name',
    [
      {works: unheaded(WALLS), files: {1: 'Отделка.xlsx'}},
      {works: unheaded(raised(WALLS)), files: {1: 'Отделка июль.xlsx'}},
    ],
    raised(WALLS),
  ],
  [
    'such files one after the other',
    [
      {works: unheaded(WALLS), files: {1: 'Стены.xlsx'}},
      {
        ...{works: unheaded(CEILING), files: {1: 'Потолок.pdf'}},
        ...{asks: Object.keys(CEILING), says: others('Потолок')},
      },
    ],
    CEILING_LATER,
  ],
  [
    'demolition, whose works are named by what is taken off',
    [
      {works: headed({Демонтаж: {Обои: 170, 'Демонтаж дверей': 320}, Стены: {Обои: 400}})},
      {works: headed({ДЕМОНТАЖ: {Обои: 180, Плинтус: 50}})},
    ],
    {'Обои (Демонтаж)': 180, 'Демонтаж дверей': 320, 'Обои (Стены)': 400, 'Плинтус (Демонтаж)': 50},
  ],
  [
    'a list without headings at raised prices',
    [
      {works: unheaded(WALLS), files: {1: 'Прайс январь.xlsx'}},
      {works: unheaded(raised(WALLS)), files: {1: 'стр-1.jpg'}},
    ],
    raised(WALLS),
  ],
  [
    'an estimate by rooms at raised prices',
    [{works: inRooms(WALLS).flat()}, {works: inRooms(raised(WALLS)).flat()}],
    raised(WALLS),
  ],
  [
    'a work that is known by another name, once it was recognised',
    [
      {works: unheaded({'Монтаж раковины': 2000})},
      {
        works: unheaded({'Монтаж раковины с тумбой': 2100}),
        asks: ['Монтаж раковины с тумбой'],
        // `false` means that it is the same work. The price goes to «Монтаж раковины», and the
        // next loading finds it by the longer name without asking, at 2200.
        says: rows => rows.map(row => answerSimilar(row, false)),
      },
      {works: unheaded({'Монтаж раковины с тумбой': 2200})},
    ],
    {'Монтаж раковины': 2200},
  ],
  [
    'the ceiling, where the walls have longer names',
    [
      {works: headed({Стены: {'Грунтовка стен': 50}})},
      {
        works: headed({Потолок: {Грунтовка: 70}}),
        asks: ['Грунтовка'],
        // The opposite answer has to last as well: next time «Грунтовка» under «Потолок» goes from
        // 70 to 75 and leaves «Грунтовка стен» alone.
        says: rows => rows.map(row => answerSimilar(row, true)),
      },
      {works: headed({Стены: {'Грунтовка стен': 55}, Потолок: {Грунтовка: 75}})},
    ],
    {'Грунтовка стен': 55, 'Грунтовка (Потолок)': 75},
  ],
])('%s: each work keeps its own price', (_, loadings, then) => {
  const db = memoryDb();
  const deps = fixedDeps();
  for (const {works, files, asks = [], says = nothingSaid} of loadings) {
    const plan = planOf(db, works, files);
    // Here the order counts too: the open rows must come as `asks` lists them.
    expect([...openRows(plan.rows)].map(({name}) => name)).toEqual(asks);
    // Answers come before the only save, so nothing may be left over. A row still open would show
    // up here by name.
    expect(savePlan(db, {...plan, rows: says(plan.rows)}, deps).rest).toEqual([]);
  }
  const list = listWorkTypes(db).map(({name, default_price}) => [name, default_price / 100]);
  expect(Object.fromEntries(list)).toEqual(then);
});

test('of two photos without headings each is asked about, and none takes the other’s prices', () => {
  const db = memoryDb();
  const deps = fixedDeps();
  savePlan(db, planOf(db, headed({Стены: WALLS})), deps);
  const {rows: first, ...rest} = planOf(db, headed({Потолок: CEILING}));
  savePlan(db, {...rest, rows: others('Потолок')(first)}, deps);
  // The ceiling is page 1 and the walls page 2, the reverse of the order in which they were saved.
  // Neither file name gives a heading, so only the answers can put the prices right.
  const plan = planOf(db, unheaded(raised(CEILING), raised(WALLS)), {1: '1.jpg', 2: '2.jpg'});
  const pages = placeQuestions(plan.rows);
  expect(pages.map(({rows}) => rows.length)).toEqual([4, 4]);
  // The questions are read anew from the rows of each step, since an answer returns new rows. The
  // index still fits because the answered first page keeps its place in front of the second.
  const rows = ['Потолок', 'Стены'].reduce<readonly ReviewRow[]>(
    (old, heading, page) => answerPlace(old, placeQuestions(old)[page]!, heading),
    plan.rows,
  );
  expect(savePlan(db, {...plan, rows}, deps)).toEqual({saved: 8, rest: []});
  const list = listWorkTypes(db).map(({name, default_price}) => [name, default_price / 100]);
  expect(Object.fromEntries(list)).toEqual({
    ...raised(WALLS),
    ...named(raised(CEILING), 'Потолок'),
  });
});

test('a notebook without units needs two answers, and none a month later', () => {
  const notebook = {'Штукатурка откосов': 600, Унитаз: 2500, Смеситель: 900, Штробление: 350};
  const db = memoryDb();
  const deps = fixedDeps();
  createWorkType(db, {name: 'Штукатурка стен', unit: 'м²', default_price: 50_000}, deps);
  const works = Object.entries(notebook).map(([name, rubles]) => work(name, rubles, {unit: ''}));
  const plan = planOf(db, works);
  // The known «Штукатурка стен» lends no unit by itself: the plastering of the slopes is asked
  // about along with the other three.
  expect(openRows(plan.rows).size).toBe(4);
  // `null` lets a row take the unit of the known work it resembles. That settles «Штукатурка
  // откосов» with м² and leaves three rows.
  const alike = answerUnit(plan.rows, null);
  expect(openRows(alike).size).toBe(3);
  // «м» goes to the three rows for now, and then «Штробление» gets «точка» as a unit of its own.
  const measured = answerUnit(alike, 'м').map(row =>
    row.name === 'Штробление' ? setRowUnit(row, 'точка') : row,
  );
  // A later shared answer replaces the earlier one, so «Унитаз» and «Смеситель» change from «м» to
  // «шт». It must not touch «точка», set on the row itself, nor the м² taken from a like work.
  savePlan(db, {...plan, rows: answerUnit(measured, 'шт')}, deps);
  expect(listWorkTypes(db).map(({name, unit}) => `${name}, ${unit}`)).toEqual([
    ...['Смеситель, шт', 'Унитаз, шт', 'Штробление, точка'],
    ...['Штукатурка откосов, м²', 'Штукатурка стен, м²'],
  ]);
  // The works still lack their units and cost 10 rubles more. Now that all four are known, the
  // saved units apply: four prices are replaced and no work is added.
  const later = planOf(
    db,
    works.map(own => ({...own, price: own.price + 1000})),
  );
  expect([openRows(later.rows).size, countChanges(later.rows)]).toEqual([
    0,
    {added: 0, replaced: 4},
  ]);
});

test('the ceiling may also be where the known prices have risen, and the user can change his mind', () => {
  const db = memoryDb();
  savePlan(db, planOf(db, headed({Стены: WALLS})), fixedDeps());
  const {rows} = planOf(db, headed({Потолок: CEILING}));
  const [question, ...more] = headingQuestions(rows);
  expect([question?.heading, question?.rows.length, question?.answer, more]).toEqual([
    ...['Потолок', 4, null],
    [],
  ]);
  // Accepting everything at once must not answer this question: it would write the ceiling's
  // prices over the walls'.
  expect(bulk(rows, 'all').some(({accept}) => accept)).toBe(false);
  // At its current price a row changes nothing, whichever work is meant, so the question
  // disappears. Each row has a `current` here because all four names are known from the walls.
  const unchanged = rows.map(row => setRowPrice(row, row.current!.price));
  expect([openRows(unchanged).size, headingQuestions(unchanged)]).toEqual([0, []]);
  const other = answerHeading(rows, 'Потолок', 'other');
  // Starts from the rows already answered with «other», so it also proves that the first answer
  // leaves no trace: four additions turn into four replacements.
  const same = answerHeading(other, 'Потолок', 'same');
  expect([other, same].map(own => headingQuestions(own)[0]?.answer)).toEqual(['other', 'same']);
  expect([other, same].map(countChanges)).toEqual([
    {added: 4, replaced: 0},
    {added: 0, replaced: 4},
  ]);
});

/** The app has started anew since, and no object has either work. */
function joinedBooks() {
  const db = memoryDb();
  const deps = fixedDeps();
  const priced = (name: string, rubles: number) =>
    createWorkType(db, {name, unit: 'м²', default_price: rubles * 100}, deps);
  const [kept, dropped] = [priced('Монтаж смесителя', 1200), priced('Установка смесителя', 1500)];
  // A function and not done at once, because one test has to rename and load the dropped work
  // before it is joined. After `forgetSuccessors` its name must still lead to the kept work, so
  // that link can't rest on what the call clears.
  const join = () => {
    mergeWorkTypes(db, kept, dropped, deps);
    forgetSuccessors();
  };
  const prices = () =>
    listWorkTypes(db).map(({name, default_price}) => [name, default_price / 100]);
  return {db, deps, dropped, join, prices};
}

test.each([fromFile, fromDictation, fromTemplate])(
  'the name of a joined work brings its price to the kept one',
  way => {
    const {db, deps, join, prices} = joinedBooks();
    join();
    const {rows, save} = way(db, [work('Установка смесителя', 1600)]);
    // The row already bears the name of the kept work and is accepted, so the user sees where the
    // price will go and isn't asked.
    expect(rows).toMatchObject([{status: 'change', name: 'Монтаж смесителя', accept: true}]);
    save(rows, deps);
    expect(prices()).toEqual([['Монтаж смесителя', 1600]]);

    // When a list has both names, the joined one can't simply bring its price: 1600 and 1800 would
    // compete for one work. So the second is asked about, and as another work it is added again.
    // The first is unchanged, hence one saved change.
    const both = way(db, [work('Монтаж смесителя', 1600), work('Установка смесителя', 1800)]);
    expect([...openRows(both.rows)].map(({name}) => name)).toEqual(['Установка смесителя']);
    const answered = both.rows.map(row => answerSimilar(row, true));
    expect(both.save(answered, deps)).toEqual({saved: 1, rest: []});
    expect(prices()).toEqual([
      ['Монтаж смесителя', 1600],
      ['Установка смесителя', 1800],
    ]);
  },
);

test('the line of a list goes on to mean a work that was renamed and joined to another', () => {
  const {db, deps, dropped, join, prices} = joinedBooks();
  const load = (rubles: number) => savePlan(db, planOf(db, [work('Кран', rubles)]), deps);
  // The list has to be loaded while the work is called «Кран», so that this line gets tied to it.
  // Afterwards neither work bears that name, and only the remembered line can lead the price of
  // 1600 through the renaming and the join to «Монтаж смесителя».
  renameWorkType(db, dropped, 'Кран', deps);
  load(1400);
  renameWorkType(db, dropped, 'Установка смесителя', deps);
  join();
  load(1600);
  // A single entry also shows that the second loading didn't add «Кран» as a new work.
  expect(prices()).toEqual([['Монтаж смесителя', 1600]]);
});
