/*
 * Checks that an entry typed wrong and corrected later leaves the books as they would be had it
 * been typed right at once. The same run of purchases, uses and pauses is played twice on fresh
 * books, once with the mistake and its correction and once without, and the costs per object, the
 * cards and the quantities per place must be equal. The expected figures are therefore never
 * written down; the second run supplies them. Manual write-offs and work entries go through the
 * same steps and differ only in how they are entered and corrected.
 */
import {expect, test} from 'vitest';
import {getObjectFinance} from '#/ledger/objects/object-finance';
import {getOutputForEdit, planOutputMove, updateOutput} from '#/ledger/output/output-edits';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {updateWriteoff} from '#/ledger/stock/writeoff-edits';
import {expectPlacesMatchCards} from '../../../tests/books/books';
import {editBooks} from '../../../tests/books/edited-books';

type Stuff = 'cable' | 'pipe' | 'drill';

/** What was used where, as it is typed into one entry. */
interface Typed {
  /**
   * Left out, it means the house, both when the entry is made and when it is corrected.
   */
  site?: 'house' | 'dacha';
  used: [Stuff, number][];
}

const NOTHING: Typed = {used: []};
const TEN: Typed = {used: [['cable', 10]]};

/**
 * Both sides hold exactly one use, because a manual write-off is built from the first use alone;
 * an empty list would break it.
 */
const MISTAKES: Record<string, [typed: Typed, right: Typed]> = {
  'too much': [{used: [['cable', 100]]}, TEN],
  'too little': [TEN, {used: [['cable', 100]]}],
  'another object': [{...TEN, site: 'dacha'}, TEN],
  'another material': [{used: [['pipe', 10]]}, TEN],
};

/**
 * A work entry carries a list of uses, so it can also be corrected from none to one, or by a line
 * more or less, even of the same material.
 */
const MISTAKES_IN_WORK: typeof MISTAKES = {
  ...MISTAKES,
  'no material': [NOTHING, TEN],
  'a material too few': [TEN, {used: [...TEN.used, ['pipe', 7]]}],
  'a material too many': [{used: [...TEN.used, ['pipe', 7]]}, TEN],
  'one line instead of two': [TEN, {used: [...TEN.used, ['cable', 5]]}],
  'no tool': [TEN, {used: [...TEN.used, ['drill', 1]]}],
  'a tool on another object': [
    {used: [['drill', 1]], site: 'dacha'},
    {used: [['drill', 1]], site: 'house'},
  ],
};

/** Weeks of which the first entry is corrected at the end, or was right at once. */
function weeks(isWork: boolean, typed: Typed, right = typed) {
  const {cable, later, writeOff, ...books} = editBooks();
  const {db, deps, material, object, workType, priced, work} = books;
  const stuff = {
    cable,
    pipe: material({name: 'Труба'}),
    drill: material({name: 'Бур', is_reusable: true}),
  };
  const sites = {house: object('Дом'), dacha: object('Дача')};
  const chasing = workType();
  const lines = {
    house: priced(sites.house, 100, chasing),
    dacha: priced(sites.dacha, 100, chasing),
  };
  const buy = (qty: number, price: number, place?: string) => {
    const items = Object.values(stuff).map(material_id => ({material_id, qty, price}));
    books.buy(1, 1, place, {items});
  };
  const usesOf = ({used}: Typed) => used.map(([name, qty]) => ({material_id: stuff[name], qty}));

  function enter(entry: Typed): string {
    const {site = 'house'} = entry;
    if (isWork) return work(sites[site], lines[site], {writeoffs: usesOf(entry)});
    return createManualWriteoff(db, {...usesOf(entry)[0]!, object_id: sites[site]}, deps);
  }

  function correct(id: string): void {
    const {site = 'house'} = right;
    const object_id = sites[site];
    if (!isWork) return void updateWriteoff(db, id, {...usesOf(right)[0]!, object_id}, deps);
    const {output, items} = getOutputForEdit(db, id)!;
    // The items still belong to the old object's line, so a changed object needs a plan for moving
    // them, made before the output is saved; for the same object the list stays empty.
    const moves = output.object_id === object_id ? [] : planOutputMove(db, items, object_id);
    updateOutput(db, id, {...output, object_id, items, writeoffs: usesOf(right)}, deps, moves);
  }

  buy(200, 45_00);
  // The house gets 20 of its own: an entry of 10 cables stays within them, one of 100 goes beyond.
  buy(20, 45_00, sites.house);
  later();
  const entry = enter(typed);
  // The dearer purchase falls between entry and correction, so the average depends on how much was
  // used before it: 210 cables remain to be blended with it after a use of 10, but 120 after a use
  // of 100.
  buy(100, 54_00);
  writeOff(15, sites.house);
  later();
  // Compared by identity: the run without a mistake gets the same object twice through the default
  // parameter and skips the correction.
  if (right !== typed) correct(entry);
  writeOff(5, sites.house);
  expectPlacesMatchCards(db);
  return {
    costs: Object.values(sites).map(site => getObjectFinance(db, site).material),
    averages: Object.values(stuff).map(id => books.card(id)),
    places: Object.values(stuff).map(id =>
      [null, ...Object.values(sites)].map(place => books.at(id, place)),
    ),
  };
}

test.each([
  ...Object.entries(MISTAKES).map(([name, told]) => ['material', name, false, ...told] as const),
  ...Object.entries(MISTAKES_IN_WORK).map(([name, told]) => ['work', name, true, ...told] as const),
])(
  'a corrected entry of %s costs what it would, typed right: %s',
  (_, __, isWork, typed, right) => {
    expect(weeks(isWork, typed, right)).toEqual(weeks(isWork, right));
  },
);
