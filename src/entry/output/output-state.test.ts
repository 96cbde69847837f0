/*
 * Checks, on plain objects without a database, how a form state arises from a draft or a saved
 * record, how edits change it, and how it becomes a draft or ledger input again. The functions
 * return states, so the cases chain them directly and feed one result into the next. Where `toBe`
 * is used, the very same object has to come back, which shows that nothing was touched. The later
 * groups cover material that follows the volumes, new material, and the figures and texts of a
 * move.
 */
import {describe, expect, it} from 'vitest';
import {formatRub} from '#/domain';
import type {ManualOutputDraft} from '#/ledger/output/output-drafts';
import type {NormMaterials} from '#/ledger/output/norm-material';
import type {OutputForEdit, OutputMoveLine} from '#/ledger/output/output-edits';
import {movedOutput, moveQuestion, takenAlong, withoutNorm} from './output-move';
import type {OutputState} from './output-state';
import {
  changeWorks,
  chooseObject,
  copiedOutput,
  draftOf,
  editedOutput,
  newOutput,
  ofToday,
  pickWork,
  outputInput,
  unpickWork,
  withNewMaterial,
  withTypedWriteoff,
} from './output-state';
import type {PickedWorks, Volumes} from './output-works';

const TODAY = '2026-03-10';
const NEW = {mode: 'new', day: TODAY} as const;
/**
 * Its day lies before TODAY and it was saved on that day, so it counts as an older draft. Optional
 * parts such as `picked`, `woFor` and `newWork` are filled, so that the round trip shows if one
 * gets lost.
 */
const DRAFT: ManualOutputDraft = {
  date: '2026-03-08',
  note: '2-й этаж',
  qty: {cable: '12,5'},
  picked: ['point'],
  wo: {wire: '13'},
  woOff: {clip: true},
  woSwap: {wire: 'wire2'},
  woFor: {wire: {cable: '100'}},
  extraWo: [{material_id: null, qty: '3', qtyFor: {cable: '100'}}],
  photos: ['file:///1.jpg'],
  newWork: {name: 'Штроба', unit: 'м', price: '', qty: '', alsoDefault: true},
  saved_at: '2026-03-08T15:00:00.000Z',
};

/**
 * Cable and wire stand in two lines each to show the summing: 100 + 20 = 120 and 60 + 45.5 =
 * 105.5.
 */
const SAVED = {
  output: {
    id: 'output',
    object_id: 'house',
    work_date: '2026-03-01',
    note: 'подвал',
    source: 'voice',
    transcript: 'сто метров кабеля',
  },
  items: [
    {object_work_id: 'cable', qty: 100, price: 9000},
    {object_work_id: 'socket', qty: 2.5, price: 70000},
    {object_work_id: 'cable', qty: 20, price: 9000},
  ],
  writeoffs: [
    {material_id: 'wire', qty: 60},
    {material_id: 'wire', qty: 45.5},
    {material_id: 'foam', qty: 3},
  ],
  photos: ['file:///1.jpg'],
  tools: ['drill'],
} as unknown as OutputForEdit;

describe('a new output', () => {
  it('goes on with its draft and gives the same draft back', () => {
    const {saved_at, ...content} = DRAFT;
    const state = newOutput('house', DRAFT, TODAY);
    expect(state).toMatchObject({draft: {saved_at}, entry: {date: '08.03.2026'}});
    // The keys that the form gives to extra lines must be gone again, or this comparison would
    // fail.
    expect(draftOf(state.entry)).toEqual(content);
  });

  it('is of today once the last work of an older draft is gone', () => {
    // With nothing picked, the volume of cable alone keeps the draft's day in place.
    const old = newOutput('house', {...DRAFT, picked: []}, TODAY);
    expect(ofToday(old, TODAY)).toBe(old);
    const emptied = changeWorks(
      old,
      works => unpickWork(works, 'cable'),
      () => new Map(),
    );
    // The draft was saved on 8 March, so on that same day its date and note hold even without
    // works.
    expect(ofToday(emptied, '2026-03-08').entry).toBe(emptied.entry);
    expect(ofToday(emptied, TODAY).entry).toMatchObject({date: '10.03.2026', note: ''});
  });

  // A field that still equals the draft's 8 March or «2-й этаж» is reset, and one that differs
  // counts as typed since. The second row changes only the day, so the note is emptied.
  it.each([
    [{date: '09.03.2026', note: 'Спальня'}, {}],
    [{date: '09.03.2026'}, {note: ''}],
    [{note: 'Спальня'}, {date: '10.03.2026'}],
  ])('keeps of its day and room what was typed since: %j', (typed, others) => {
    const old = newOutput('house', DRAFT, TODAY);
    const emptied = {...old, entry: {...old.entry, ...typed, qty: {}, picked: []}};
    expect(ofToday(emptied, TODAY).entry).toMatchObject({...typed, ...others});
  });

  it('takes a day that was typed into a draft along to another object', () => {
    const old = newOutput('house', DRAFT, TODAY);
    const dated = {...old, entry: {...old.entry, date: '09.03.2026'}};
    expect(chooseObject(dated, 'garage', null, NEW).entry.date).toBe('09.03.2026');
  });

  it('leaves everything of one object behind for another', () => {
    const old = newOutput('house', DRAFT, TODAY);
    const other = chooseObject(old, 'garage', null, NEW);
    // Equality with an empty form shows that volumes, write-offs, photos, note and the draft's day
    // are all gone.
    expect(draftOf(other.entry)).toEqual({
      ...draftOf(newOutput(null, null, TODAY).entry),
    });
    expect(other.draft).toBeNull();
    expect(draftOf(chooseObject(other, 'house', DRAFT, NEW).entry)).toEqual(draftOf(old.entry));
    // For the same object the null draft is ignored, so what was entered isn't wiped.
    expect(chooseObject(old, 'house', null, NEW)).toBe(old);
  });

  it('keeps a note typed before its first object was chosen', () => {
    const empty = newOutput(null, null, TODAY);
    const noted = {...empty, entry: {...empty.entry, note: 'подвал'}};
    // The note is carried over only because no object was chosen yet; coming from another object
    // it would be dropped.
    expect(chooseObject(noted, 'house', null, NEW).entry.note).toBe('подвал');
  });
});

describe('a saved output', () => {
  it('is edited at its own prices, with lines of one work as one', () => {
    const {entry, prices} = editedOutput(SAVED);
    // Quantities become text with a decimal comma, and the drill from `tools` joins the write-offs
    // as 1.
    expect(entry).toMatchObject({
      date: '01.03.2026',
      note: 'подвал',
      qty: {cable: '120', socket: '2,5'},
      wo: {wire: '105,5', foam: '3', drill: '1'},
      photos: SAVED.photos,
    });
    expect(prices).toEqual({cable: 9000, socket: 70000});
  });

  it('is copied for today without note, photos and prices', () => {
    const {entry, prices} = copiedOutput(SAVED, TODAY);
    expect(entry).toMatchObject({date: '10.03.2026', note: '', photos: [], qty: {cable: '120'}});
    // No price of its own means that the price list applies.
    expect(prices).toEqual({});
  });

  it('keeps its works that left the price list, unless it moves', () => {
    const state = editedOutput(SAVED);
    // The ids are taken line by line from the record, so cable appears twice.
    expect(outputInput(state, [], [], SAVED)).toMatchObject({
      object_id: 'house',
      work_date: '2026-03-01',
      allow_removed_work_ids: ['cable', 'socket', 'cable'],
    });
    // Even an empty plan sets `move`, and that alone empties the list of allowed works.
    const moved = movedOutput(state, {id: 'garage', name: 'Гараж'}, []);
    expect(outputInput(moved, [], [], SAVED).allow_removed_work_ids).toEqual([]);
  });
});

describe('new volumes', () => {
  /** The norm asks for 1.05 m of wire a metre, and for a drill. */
  const normsOf = (qty: Volumes) => {
    // An empty text counts as 0 and yields no norms at all, while 130 asks for 136.5 of wire.
    const laid = Number(qty.cable);
    const norm = (is_reusable: boolean, taken: number) => ({material: {is_reusable}, qty: taken});
    const norms = {wire: norm(false, laid * 1.05), drill: norm(true, laid)};
    return new Map(laid ? Object.entries(norms) : []) as unknown as NormMaterials;
  };
  const copy = copiedOutput(SAVED, TODAY);
  const choices = {woOff: {clip: true}, extraWo: [{key: 0, material_id: 'foam', qty: '1'}]};
  // The copy has 120 of cable, for which the norm asks 126 of wire: 126 passes as the norm's own
  // figure, 90 as typed by hand.
  const opened = (wire: string) => {
    const wo = {...copy.entry.wo, wire};
    return {...copy, entry: {...copy.entry, ...choices, wo}};
  };
  const type = (text: string, state: OutputState = opened('126')) =>
    changeWorks(state, old => ({...old, qty: {...old.qty, cable: text}}), normsOf);

  it('take along what the norm gave, and leave all that was typed or switched', () => {
    expect(type('130').entry).toMatchObject({qty: {cable: '130'}, woOff: {clip: true}});
    // The drill goes as well, though its 1 is far from the norm's 120, since it is marked
    // reusable; foam has no norm and stays.
    expect(type('130').entry.wo).toEqual({foam: '3'});
    expect(type('').entry.wo).toEqual({foam: '3'});
    expect(type('130', opened('90')).entry.wo).toEqual({foam: '3', wire: '90'});
  });

  it('are told from those for which a quantity was typed', () => {
    const {qty} = copy.entry;
    // The second edit must not replace the remembered volumes: wire was entered for 120 of cable,
    // not for the 1 in between.
    const {entry} = type('13', type('1', opened('90')));
    expect(entry).toMatchObject({woFor: {wire: qty, foam: qty}, extraWo: [{qtyFor: qty}]});
    // A newly typed quantity is meant for the volumes in view, so wire forgets its older ones and
    // foam keeps them.
    expect(withTypedWriteoff(entry, 'wire', '13').woFor).toEqual({foam: qty});
  });

  it('are none when only a work is picked', () => {
    const state = opened('126');
    // A blank volume makes `pickWork` hand back the same `qty` object, by which `changeWorks`
    // knows that no write-off has to follow.
    const pick = (old: PickedWorks) => pickWork(old, 'new', ' ');
    const picked = changeWorks(state, pick, normsOf);
    expect(picked.entry).toEqual({...state.entry, picked: ['new']});
  });
});

it('writes off what a quantity is typed for, though the line was off', () => {
  const {entry} = newOutput('house', DRAFT, TODAY);
  expect(entry.woOff).toEqual({clip: true});
  // The switch becomes an explicit false; the key isn't removed.
  expect(withTypedWriteoff(entry, 'clip', '4')).toMatchObject({
    wo: {clip: '4'},
    woOff: {clip: false},
  });
});

// Null stands for an extra line still without a material. The second row has an open list too, and
// the waiting line wins over it.
it.each([
  ['in place of the one whose list is open', [], true, {clip: 'made'}, []],
  ['into the line that waits for one', [null], true, {}, ['made']],
  ['into a line of its own', ['foam'], false, {}, ['foam', 'made']],
])('takes new material %s', (_, lines, isOpen, woSwap, extra) => {
  const {entry} = newOutput('house', null, TODAY);
  const extraWo = lines.map((material_id, key) => ({key, material_id, qty: ''}));
  const made = {id: 'made', name: 'Хомут', unit: 'шт'};
  const swapped = isOpen ? {id: 'clip', qty: 2} : undefined;
  const taken = withNewMaterial({...entry, extraWo}, made, null, swapped);
  expect(taken.woSwap).toEqual(woSwap);
  expect(taken.extraWo.map(line => line.material_id)).toEqual(extra);
});

describe('a move to another object', () => {
  // By default a work is one that the other object lacks, with neither a price line nor a price
  // there.
  const line = (id: string, name: string, prices: Partial<OutputMoveLine>): OutputMoveLine => ({
    from_object_work_id: id,
    work_type_id: id,
    name,
    unit: 'м',
    old_price: 9000,
    new_price: null,
    to_object_work_id: null,
    ...prices,
  });
  const plan = [
    line('cable', 'Кабель', {new_price: 10000, to_object_work_id: 'cable2'}),
    line('socket', 'Розетка', {old_price: 70000}),
  ];

  it('says what becomes of the prices', () => {
    expect(moveQuestion('Гараж', plan, 'Запись в отчёте.').split('\n')).toEqual([
      'Выработка уйдёт на «Гараж» тем же числом, материал спишется с него и склада. Что взято на прежнем объекте, уйдёт вместе с ней, если там нет своего.',
      '',
      'Цены по прайсу «Гараж»:',
      `• Кабель: ${formatRub(9000)} → ${formatRub(10000)}`,
      '',
      'Нет в прайсе «Гараж» - добавлю по старой цене:',
      `• Розетка - ${formatRub(70000)} за м`,
      '',
      'Запись в отчёте.',
    ]);
  });

  it('names what goes along with the work that is at the wrong place', () => {
    const others = (of: readonly OutputMoveLine[], wrong?: string) =>
      takenAlong(of, wrong)?.split('.')[0];
    expect(others(plan, 'cable')).toBe('Вместе с «Кабель» уйдёт и остальное: «Розетка»');
    // Without a wrong work, or with that work alone in the plan, there is no text.
    expect([others(plan), others(plan.slice(0, 1), 'cable')]).toEqual([undefined, undefined]);
  });

  it('names the material of other days that was told beside that work', () => {
    const material = (name: string, more: object) => ({
      ...{material: {name, unit: 'уп'}, qty: 16, off: false, normId: undefined},
      ...more,
    });
    // «Кабель» has a norm and «Плинтус» is off, which leaves only «Ламинат» to be named.
    const lines = [
      material('Ламинат', {}),
      material('Кабель', {normId: 'norm'}),
      material('Плинтус', {off: true}),
    ] as unknown as Parameters<typeof withoutNorm>[0];
    const texts = [plan.slice(0, 1), plan].map(of =>
      takenAlong(of, 'cable', withoutNorm(lines))?.split('.')[0]?.replaceAll('\u00a0', ' '),
    );
    expect(texts).toEqual([
      'Вместе с «Кабель» уйдёт и материал: «Ламинат» 16 уп',
      'Вместе с «Кабель» уйдёт и остальное: «Розетка», «Ламинат» 16 уп',
    ]);
  });

  it('carries volumes to the works and prices of that object, and nothing without a volume', () => {
    const state = editedOutput(SAVED);
    // A work with an empty volume isn't in the plan, so its key must not turn up on the other
    // object.
    const entry = {...state.entry, qty: {...state.entry.qty, idle: ''}};
    const moved = movedOutput({...state, entry}, {id: 'garage', name: 'Гараж'}, plan);
    expect(moved).toMatchObject({objectId: 'garage', prices: {cable2: 10000, socket: 70000}});
    // Cable takes the id of its counterpart; socket has none and keeps its own id, with its old
    // price of 70000.
    expect(moved.entry.qty).toEqual({cable2: '120', socket: '2,5'});
    expect(moved.move?.note).toBe(
      'Перенесено на «Гараж». Цен по прайсу объекта: 1, добавлено в его прайс: 1. Проверьте суммы и сохраните.',
    );
  });

  it('is short about equal prices', () => {
    // The id changes but the price doesn't, so the line counts neither as changed nor as missing.
    const same = [line('cable', 'Кабель', {new_price: 9000, to_object_work_id: 'cable2'})];
    const moved = movedOutput(editedOutput(SAVED), {id: 'garage', name: 'Гараж'}, same);
    expect(moved.move?.note).toBe('Перенесено на «Гараж», цены те же. Сохраните изменения.');
    // The null warning adds no blank paragraph, so one line is left.
    expect(moveQuestion('Гараж', same, null)).not.toContain('\n');
  });
});
