/*
 * Gives a test an endless random run of chores over drafts, wishes and purchases. Each call of the
 * returned function picks a name and hands back the chore unrun, so the caller holds the name
 * before anything can throw. The chores work together through `wishes`, the ids of the added buy
 * items, and `cards`, the counter that keeps new material names apart.
 */
import {addBuyItem, deleteBuyItem, setBuyDone, updateBuyItem} from '#/ledger/buying/buy-list';
import type {PlaceId} from '#/ledger/stock/places';
import {startLines} from '#/reports/lines/draft-lines';
import {deleteDraft, reportForPeriod, saveDraft} from '#/reports/records/records';
import type {openBooks} from './books';
import type {Dice} from './random-bookkeeping';

const PERIOD = {from: '2026-02-01', to: '2026-03-02'};

interface Choices {
  sites: string[];
  anyPlace: () => PlaceId;
  anyRecord: (kind: 'purchases') => string | null;
}

/** What goes on beside the records: report drafts, the buy list, new cards. Gives the next of it. */
export function paperwork(
  {db, deps, material, buy}: ReturnType<typeof openBooks>,
  dice: Dice,
  {sites, anyPlace, anyRecord}: Choices,
): () => {name: string; run: () => void} {
  const wishes: string[] = [];
  const wish = () => ({name: 'Клеммы', who: 'self' as const, object_id: anyPlace()});
  // Ids stay in `wishes` after a delete, so a later chore may name an item that is gone. With
  // nothing picked, the id is empty.
  const anyWish = () => dice.pick(wishes) ?? '';
  const draftOf = (site: string) => reportForPeriod(db, site, PERIOD, deps);
  let cards = 0;

  const chores: Record<string, () => unknown> = {
    'save draft'() {
      const site = dice.pick(sites);
      saveDraft(db, draftOf(site), {period: PERIOD, lines: startLines(db, site, PERIOD)}, deps);
    },
    'delete draft': () => deleteDraft(db, draftOf(dice.pick(sites)), deps),
    'add wish': () => wishes.push(addBuyItem(db, wish(), deps)),
    'move wish': () => updateBuyItem(db, anyWish(), wish(), deps),
    'fulfil wish': () => setBuyDone(db, anyWish(), true, deps, anyRecord('purchases')),
    'delete wish': () => deleteBuyItem(db, anyWish(), deps),
    'buy a new material': () => buy(material({name: `Новинка ${++cards}`}), 2, 500, anyPlace()),
  };
  // Repeats weigh the draw: of the 11 names 'save draft' fills three, 'add wish' and 'move wish'
  // two each.
  const names = [...Object.keys(chores), 'save draft', 'save draft', 'add wish', 'move wish'];
  return () => {
    const name = dice.pick(names);
    return {name, run: chores[name]!};
  };
}
