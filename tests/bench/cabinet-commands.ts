/*
 * Measures how long the owner's commands take when they are applied to large books, from
 * single-line entries to a hundred lines and five hundred new prices. The object is opened for the
 * team before any command runs. Each command then goes through one helper, which builds a fresh
 * payload and id for every round and prints the quickest. All rounds write into the same books, so
 * later commands meet what earlier ones have left.
 */
import {randomUUID} from 'node:crypto';
import {teamState} from '#/db/schema/team';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {listObjectPrice} from '#/ledger/prices/object-price-list';
import {openForTeam} from '#/sync/capture/opening';
import {sha1Sync} from '#/sync/name-ids';
import {applyOwnerCommand} from '#/team/owner/commands/application';
import {contractorsBooks, NOW, TODAY} from './ledger/ten-years';
import {timedWait} from './ledger/timing';

const ROUNDS = 5;

/** Times commands of the web cabinet in ten years of books, with their ids and the search for them. */
export async function cabinetCommands(): Promise<void> {
  const {db, house: object_id, cable, materials} = contractorsBooks({yearsBefore: true});
  const deps = {now: () => NOW, newId: () => randomUUID()};
  const sha1 = (bytes: Uint8Array) => Promise.resolve(sha1Sync(bytes));
  // The row is added only if it is missing; one that the books already have stays as it is.
  db.insert(teamState).values({id: 1}).onConflictDoNothing().run();
  openForTeam(db, object_id, deps);

  async function time(kind: string, size: string, aim: number, make: (round: number) => object) {
    let best = Infinity;
    for (let round = 0; round < ROUNDS; round++) {
      // Built before the clock starts, so the work of make, such as creating the purchase to be
      // edited, is not counted. A new id each round keeps one command from passing for a repeat of
      // another.
      const command = {id: randomUUID(), kind, payload: make(round)};
      const apply = () => applyOwnerCommand(db, command, {now: deps.now, sha1});
      best = Math.min(best, await timedWait(apply));
    }
    console.log(`${kind}, ${size}: ${best.toFixed(1)} ms (aim: ${aim})`);
  }

  const purchase = (ids: string[], qty: number) => ({
    object_id,
    doc_date: TODAY,
    items: ids.map(material_id => ({material_id, qty, price: 100_00})),
  });
  const {object_work_id} = listObjectPrice(db, object_id)[0]!;
  const output = {object_id, work_date: TODAY, items: [{object_work_id, qty: 1}]};

  await time('output_create', 'one line', 50, () => output);
  await time('purchase_create', 'one line', 50, () => purchase([cable], 1));
  await time('writeoff', 'one line', 50, () => ({object_id, material_id: cable, qty: 1}));
  await time('purchase_edit', '100 lines', 1000, () => {
    // One hundred lines of 1 at 100_00 add up to the 10_000_00 that the command expects to find.
    // The edit then raises each quantity to 2, so every line changes.
    const mostUsed = materials.slice(0, 100);
    const seen = {object_id, doc_date: TODAY, supplier: null, total: 10_000_00};
    return {
      ...purchase(mostUsed, 2),
      purchase_id: createManualPurchase(db, purchase(mostUsed, 1), deps),
      expected: {...seen, is_customer_supplied: false},
    };
  });
  // The round is part of the name, so five rounds bring 2500 different work types and no round
  // finds its names already there. Prices run from 0 to 499.
  await time('price_import', '500 new prices', 1000, round => ({
    object_id,
    items: Array.from({length: 500}, (_, price) => ({
      new_work_type: {name: `Новая работа ${round}.${price}`, unit: 'шт'},
      price,
    })),
  }));
}
