/*
 * Checks the way of dictated purchases onto the buy list. `voiceBuyDrafts` turns spoken lines into
 * drafts, and `saveVoiceBuys` writes those that are switched on, inside a transaction that the
 * caller opens. The drafts depend on the materials, the day, the size of a pack and the wishes
 * already listed, which the tests pass in. The choice of due days and the day that counts as today
 * are checked on their own.
 */
import {expect, it, test} from 'vitest';
import {addBuyItem, listOpenBuy} from '#/ledger/buying/buy-list';
import {listMaterials} from '#/ledger/stock/materials';
import type {VoiceOutputBuy} from '#/ledger/jobs/voice-output-result';
import {expectRefused, openBooks} from '../../tests/books/books';
import {dueOptions, saveVoiceBuys, voiceBuyDrafts, voiceToday} from './voice-buys';

const TODAY = '2026-03-10';

/**
 * The cases below override only what they are about. The spaces around the name must be gone from
 * the draft.
 */
const line: VoiceOutputBuy = {
  name: ' Гофра ',
  material_match: null,
  qty: null,
  unit: null,
  who: 'self',
  due_date: null,
  note: null,
};

// A match counts only when its id is among the materials, here just 'm'; the same name in another
// case counts too. 4 кг of a material counted in шт can't be its quantity, so the quantity stays
// empty and «4 кг» goes into the note, before «белый». 0.1 + 0.2 is 0.30000000000000004 in
// floating point and has to read '0,3'.
test.each<[string, Partial<VoiceOutputBuy>, object]>([
  ['a new item', {}, {include: true, name: 'Гофра', qty: '', material_id: null}],
  ['a material', {material_match: 'm', unit: ' Шт.'}, {material_id: 'm', unit: 'шт'}],
  ['a material without a unit', {material_match: 'm'}, {material_id: 'm', unit: 'шт'}],
  ['sacks of pieces', {material_match: 'm', unit: 'мешка', qty: 4}, {qty: '4', note: null}],
  [
    'another unit',
    {material_match: 'm', unit: 'кг', qty: 4, note: 'белый'},
    {material_id: 'm', unit: 'шт', qty: '', note: '4\u00a0кг, белый'},
  ],
  ['the very name of a material', {name: 'кабель'}, {material_id: 'm', unit: 'шт'}],
  ['an unknown match', {material_match: 'x', unit: 'шт'}, {material_id: null, unit: 'шт'}],
  ['nothing for a quantity', {qty: 0}, {qty: ''}],
  ['a fraction', {qty: 0.25}, {qty: '0,25'}],
  ['a quantity that was worked out', {qty: 0.1 + 0.2}, {qty: '0,3'}],
  ['a day past', {due_date: '2026-03-09'}, {due_date: null}],
  ['a day that there is not', {due_date: '2026-13-45'}, {due_date: null}],
  ['today', {due_date: TODAY, note: ' '}, {due_date: TODAY, note: null}],
  ['no name', {name: ' '}, {include: false}],
])('a dictated line with %s', (_, spoken, draft) => {
  // The changed line comes second, so key 1 shows that the key is the position. The function that
  // gives null stands for a pack size nobody knows.
  const drafts = voiceBuyDrafts(
    [line, {...line, ...spoken}],
    [{id: 'm', name: 'Кабель', unit: 'шт'}],
    TODAY,
    () => null,
  );
  expect(drafts[1]).toMatchObject({key: 1, who: 'self', ...draft});
});

// The list already wants 100. The same 100 or no quantity at all adds nothing, so the draft is
// switched off; 150, another buyer or another name switches it on.
test.each<[string, Partial<VoiceOutputBuy>, boolean]>([
  ['the same again', {qty: 100}, false],
  ['it without a quantity', {}, false],
  ['more of it', {qty: 150}, true],
  ['it for the customer to bring', {qty: 100, who: 'customer'}, true],
  ['something else', {name: 'Щит'}, true],
])('%s is said of what the list has', (_, said, include) => {
  const {db, deps} = openBooks();
  addBuyItem(db, {name: 'гофра', qty: 100, who: 'self'}, deps);
  const [draft] = voiceBuyDrafts([{...line, ...said}], [], TODAY, () => null, listOpenBuy(db));
  expect(draft!.include).toBe(include);
});

// The list has two wishes for one material, 3 and 10, and `was_qty` tells which is meant: 3
// becomes 5, or 10 becomes 2, and the other stays. With only a new day said, the wish for 3 takes
// it and keeps its quantity. A correction that matches nothing is added as a new wish.
test.each<[string, Partial<VoiceOutputBuy>, object[]]>([
  ['more', {qty: 5, was_qty: 3}, [{qty: 5}, {qty: 10}]],
  ['less, by its card', {qty: 2, was_qty: 10, material_match: 'card'}, [{qty: 3}, {qty: 2}]],
  ['another day', {due_date: '2026-03-12'}, [{qty: 3, due_date: '2026-03-12'}, {qty: 10}]],
  ['what it hasn’t', {name: 'Щит', qty: 1}, [{qty: 3}, {qty: 10}, {name: 'Щит', qty: 1}]],
])('a wish that is put right takes the place of the old one: %s', (_, said, left) => {
  const {db, deps, material} = openBooks();
  const material_id = material({name: 'Автомат 16 А', unit: 'шт'});
  const note = 'ABB';
  for (const qty of [3, 10]) addBuyItem(db, {name: '', material_id, qty, note, who: 'self'}, deps);
  const told = {...line, name: 'Автомат 16 А', is_correction: true, ...said};
  const match = {material_match: said.material_match ? material_id : null};
  const materials = listMaterials(db);
  const drafts = voiceBuyDrafts(
    [{...told, ...match}],
    materials,
    TODAY,
    () => null,
    listOpenBuy(db),
  );
  db.transaction(tx => saveVoiceBuys(tx, null, drafts, deps));
  // Sorted by id, so that the expectations don't depend on the order in which the list is given.
  const wanted = listOpenBuy(db).sort((a, b) => (a.id < b.id ? -1 : 1));
  expect(wanted).toMatchObject(left);
  // Neither note nor unit was dictated, so they have to survive from the old wish.
  expect(wanted.slice(0, 2)).toMatchObject([{note, unit: 'шт'}, {note}]);
});

// The last day of a year makes tomorrow fall into the next one. A set day that is already offered
// isn't repeated; another goes to the end, labelled with its date.
test('a due day is chosen among the near ones and the one that is set', () => {
  const near = [
    {value: 'none', label: 'Без срока'},
    {value: '2026-12-31', label: 'Сегодня'},
    {value: '2027-01-01', label: 'Завтра'},
  ];
  expect(dueOptions('2026-12-31')).toEqual(near);
  expect(dueOptions('2026-12-31', '2027-01-01')).toEqual(near);
  expect(dueOptions('2026-12-31', '2027-01-05')).toEqual([
    ...near,
    {value: '2027-01-05', label: '05.01.2027'},
  ]);
});

it('puts the lines that are switched on onto the buy list', () => {
  const {db, deps, object} = openBooks();
  const site = object();
  const [draft] = voiceBuyDrafts([line], [], TODAY, () => null);
  const save = (...changes: Partial<typeof draft>[]) =>
    db.transaction(tx =>
      saveVoiceBuys(
        tx,
        site,
        changes.map(change => ({...draft!, ...change})),
        deps,
      ),
    );
  // One bad quantity refuses the whole save, although the first line is fine.
  for (const qty of ['0', '-1', 'много']) {
    expectRefused(db, () => save({}, {name: 'Щит', qty}), 'Проверьте количество: «Щит»');
  }
  // A line that is switched off isn't checked, so its «много» is no obstacle, and it isn't counted
  // in the 2. '2,5' is stored as 2.5, an empty quantity as null.
  expect(save({qty: '2,5'}, {include: false, qty: 'много'}, {name: 'Щит', who: 'customer'})).toBe(
    2,
  );
  expect(listOpenBuy(db)).toMatchObject([
    {name: 'Гофра', qty: 2.5, object_id: site, who: 'self'},
    {name: 'Щит', qty: null, object_id: site, who: 'customer'},
  ]);
});

// With 25 кг to a sack, 4 sacks are a wish for 100 кг, and buying 75 leaves 25. Without a pack
// size the sacks only go into the note, and the same purchase closes the wish.
test.each<[string, number | null, object[], object[]]>([
  ['as many sacks are left to buy', 25, [{qty: 100, note: 'мешок по 25\u00a0кг'}], [{qty: 25}]],
  [
    'any purchase will do, where nobody knows a sack',
    null,
    [{qty: null, note: '4\u00a0мешка'}],
    [],
  ],
])('of a wish in sacks %s', (_, pack, wanted, left) => {
  const {db, deps, material, buy} = openBooks();
  const glue = material({name: 'Клей', unit: 'кг'});
  const told = {...line, name: 'Клей', material_match: glue, qty: 4, unit: 'мешок'};
  // The default is worked out at each call, so the second `say()` sees the wish that the first one
  // has put on the list.
  const say = (listed = listOpenBuy(db)) =>
    voiceBuyDrafts([told], [{id: glue, name: 'Клей', unit: 'кг'}], TODAY, () => pack, listed);
  db.transaction(tx => saveVoiceBuys(tx, null, say(), deps));
  expect(listOpenBuy(db)).toMatchObject(wanted);
  expect(say()).toMatchObject([{isListed: true}]);
  buy(glue, 75, 17_60);
  expect(listOpenBuy(db)).toMatchObject(left);
});

// Half an hour after midnight «сегодня» still means the day before, Saturday the 14th; by 05:30
// the new day counts.
test.each([
  ['2026-03-15T05:30:00+03:00', '2026-03-15', 'воскресенье'],
  ['2026-03-15T00:30:00+03:00', '2026-03-14', 'суббота'],
])('at %s, «сегодня» is %s', (moment, today, weekday) => {
  expect(voiceToday(new Date(moment))).toEqual({today, weekday});
});
