/*
 * Does the same random bookkeeping in two sets of books, one through the phone's ledger functions
 * and one through cabinet commands, and expects equal figures after every step. kindsOfRecords
 * says for each kind of record how to draw its fields, how to book it by hand and which commands
 * ask for the same. The act function draws a step, both carries it out on the two sides and
 * demands the same result or the same refusal, and pairs remembers which record here matches which
 * there. A single dice feeds it all, and both clocks are set alike before each step.
 */
import {expect, test} from 'vitest';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import type {Quantity} from '#/domain';
import {addBuyItem, listOpenBuy} from '#/ledger/buying/buy-list';
import {deletePurchase, getPurchaseForEdit, updatePurchase} from '#/ledger/buying/purchase-edits';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {createCashOp, deleteCashOp, getCashOp, updateCashOp} from '#/ledger/money/cash';
import {correctedMaterial} from '#/ledger/output/corrected-material';
import {deleteOutput, getOutputForEdit, updateOutput} from '#/ledger/output/output-edits';
import {createOutput} from '#/ledger/output/outputs';
import {listObjectPrice, setObjectWorkPrice} from '#/ledger/prices/object-price-list';
import {createMove, deleteMove, getMove, updateMove} from '#/ledger/stock/moves';
import type {PlaceId} from '#/ledger/stock/places';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {deleteWriteoff, getWriteoff, updateWriteoff} from '#/ledger/stock/writeoff-edits';
import {averagesOf, journalOf, moneyOf, stockOf} from '../../../../tests/books/figures';
import type {Dice} from '../../../../tests/books/random-bookkeeping';
import {diceOf} from '../../../../tests/books/random-bookkeeping';
import {seedsToRun} from '../../../../tests/sync/troubles';
import {openCabinetBooks} from '../../../../tests/team/cabinet-books';

const ACTS = 60;
/**
 * With one act an hour, the sixtieth falls on 13 March at 17:00 UTC.
 */
const START = Date.parse('2026-03-11T05:00:00.000Z');
const HOUR = 3_600_000;

/** One kind of record: as the phone's forms book it, and as the cabinet asks for the same. */
interface Ways<Fields extends object> {
  entity: string;
  /**
   * Read by position in act, so the order must stay enter, correct, remove.
   */
  commands: [enter: string, correct: string, remove: string];
  fields: () => Fields;
  enter: (db: Database, fields: Fields, deps: ServiceDeps) => string;
  /**
   * Gives the id to use from then on, which may differ from the one passed in.
   */
  correct: (db: Database, id: string, fields: Fields, deps: ServiceDeps) => string;
  remove: (db: Database, id: string, deps: ServiceDeps) => void;
  /** What a page says of the record that it shows; it shows no move that has nothing to carry. */
  seen: (db: Database, id: string) => {named: object; expected?: object} | null;
}

/**
 * Forgets the type of the fields so that unlike kinds fit in one list. The compiler no longer
 * checks the match, so fields drawn from one kind must go only to that same kind.
 */
const ways = <Fields extends object>(kind: Ways<Fields>) => kind as unknown as Ways<object>;

/**
 * The ids of objects and materials come from the phone's books but are sent to the desk's too,
 * which works only if both sets of books open with the same ids.
 */
function kindsOfRecords({house, garage, cable, pipe, db}: Books, dice: Dice): Ways<object>[] {
  // Null is the warehouse.
  const place = (): PlaceId => dice.pick([null, house, garage]);
  const material = () => dice.pick([cable, pipe]);
  // Counting from 10 keeps the day at two digits without padding.
  const day = () => `2026-03-${10 + dice.upTo(9)}`;
  // A line of work belongs to one object's price list, so an output must draw its line from the
  // list of the object it names.
  const lineOf = new Map(
    [house, garage].map(site => [site, listObjectPrice(db, site).map(line => line.object_work_id)]),
  );
  return [
    ways({
      entity: 'purchases',
      commands: ['purchase_create', 'purchase_edit', 'purchase_delete'],
      // These are the fields as the cabinet's command takes them; customer is renamed for the
      // phone's functions below.
      fields: () => ({
        ...{object_id: place(), doc_date: day(), customer: dice.chance(0.2)},
        supplier: dice.pick(['', 'Петрович']),
        items: Array.from({length: 1 + dice.upTo(2)}, () => {
          return {material_id: material(), qty: dice.qty(40), price: dice.upTo(20_000)};
        }),
      }),
      enter(tx, {customer, ...purchase}, deps) {
        // The command's payload has no no_document field, so it is given only on the phone's side.
        const input = {...purchase, is_customer_supplied: customer, no_document: true};
        return createManualPurchase(tx, input, deps);
      },
      correct: (tx, id, {customer, ...purchase}, deps) =>
        updatePurchase(
          tx,
          id,
          {...purchase, is_customer_supplied: customer, no_document: true},
          deps,
        ),
      remove: deletePurchase,
      seen(tx, purchase_id) {
        const {purchase} = getPurchaseForEdit(tx, purchase_id)!;
        const {object_id, doc_date, supplier, total, is_customer_supplied} = purchase;
        // The page vouches for the total and not for the separate lines.
        const expected = {object_id, doc_date, supplier, total, is_customer_supplied};
        return {named: {purchase_id}, expected};
      },
    }),
    ways({
      entity: 'outputs',
      commands: ['output_create', 'output_edit', 'output_delete'],
      fields() {
        const object_id = dice.pick([house, garage]);
        const object_work_id = dice.pick(lineOf.get(object_id)!);
        // About seven times in ten no price is given, so both sides must also agree on what they
        // fill in.
        const price = dice.chance(0.3) ? dice.upTo(20_000) : undefined;
        const items = [{object_work_id, qty: dice.qty(30), price}];
        return {object_id, work_date: day(), items, note: 'Кухня'};
      },
      enter: (tx, output, deps) => createOutput(tx, {...output, writeoffs: []}, deps),
      correct(tx, id, output, deps) {
        // The material is worked out from the output as it stands before the update, so this must
        // come first.
        const writeoffs = correctedMaterial(tx, getOutputForEdit(tx, id)!, output.items);
        return updateOutput(tx, id, {...output, writeoffs}, deps);
      },
      remove: deleteOutput,
      seen(tx, output_id) {
        const {object_id, work_date, total, note} = getOutputForEdit(tx, output_id)!.output;
        return {named: {output_id}, expected: {object_id, work_date, total, note}};
      },
    }),
    ways({
      entity: 'writeoffs',
      commands: ['writeoff', 'writeoff_edit', 'writeoff_delete'],
      fields: () => {
        return {material_id: material(), object_id: place(), qty: dice.qty(15), for_date: day()};
      },
      enter: createManualWriteoff,
      correct: updateWriteoff,
      remove: deleteWriteoff,
      seen(tx, writeoff_id) {
        const {material_id, object_id, qty, for_date} = getWriteoff(tx, writeoff_id);
        return {named: {writeoff_id}, expected: {material_id, object_id, qty, for_date}};
      },
    }),
    ways({
      entity: 'stock_moves',
      commands: ['stock_move', 'stock_move_edit', 'stock_move_delete'],
      fields: () => {
        const qty: Quantity = dice.qty(20);
        // Drawn separately, the two places may turn out the same; whatever the phone answers to
        // that, the desk must answer too.
        const [from_object_id, to_object_id] = [place(), place()];
        return {material_id: material(), from_object_id, to_object_id, qty, move_date: day()};
      },
      enter: createMove,
      correct: updateMove,
      remove: deleteMove,
      seen(tx, move_id) {
        const move = getMove(tx, move_id);
        // Makes act skip the step, since without a move there are no expected values to send.
        if (!move) return null;
        const {material_id, from_object_id, to_object_id, qty, move_date} = move;
        const expected = {material_id, from_object_id, to_object_id, qty, move_date};
        return {named: {move_id}, expected};
      },
    }),
    ways({
      entity: 'cash_ops',
      commands: ['cash_op_create', 'cash_op_edit', 'cash_op_delete'],
      fields: () => ({
        ...dice.pick([
          {kind: 'in', category: 'customer_payment', object_id: house} as const,
          {kind: 'out', category: 'fuel', object_id: place()} as const,
        ]),
        ...{amount: 1 + dice.upTo(100_000), op_date: day(), note: 'По счёту'},
      }),
      enter: createCashOp,
      correct: updateCashOp,
      remove: deleteCashOp,
      seen(tx, cash_op_id) {
        const {kind, category, amount, op_date, object_id, note} = getCashOp(tx, cash_op_id);
        const expected = {kind, category, amount, op_date, object_id, note};
        return {named: {cash_op_id}, expected};
      },
    }),
  ];
}

type Books = ReturnType<typeof openCabinetBooks>;

/**
 * One record in both books. Each side has its own id for it, and the two must never be mixed up.
 */
interface Pair {
  kind: Ways<object>;
  phone: string;
  desk: string;
}

/**
 * Awaiting inside the try treats a function that throws at once and a promise that rejects alike.
 */
async function refusalOf<T>(act: () => T | Promise<T>): Promise<{done: T} | {refused: string}> {
  try {
    return {done: await act()};
  } catch (error) {
    // Only a refusal meant for the user is an answer to compare; anything else is a breakdown and
    // fails the test.
    if (!(error instanceof DomainError)) throw error;
    return {refused: error.message};
  }
}

/**
 * Buy-list items are reduced to name and quantity, which leaves out their ids.
 */
const figuresOf = ({db}: Books) => ({
  ...stockOf(db),
  ...moneyOf(db),
  averages: averagesOf(db),
  journal: journalOf(db),
  toBuy: listOpenBuy(db).map(({name, qty}) => [name, qty]),
});

test.each(seedsToRun('1'))('the same work by phone and by computer (%i)', async seed => {
  const [phone, desk] = [openCabinetBooks(), openCabinetBooks()];
  // Each value is drawn once and handed to both twins; drawing separately for the desk would send
  // them apart.
  const dice = diceOf(seed);
  const kinds = kindsOfRecords(phone, dice);
  const pairs: Pair[] = [];

  /** Both twins do it or refuse it for one reason. */
  async function both(byHand: () => string, command: string, payload: object, entity: string) {
    const [here, there] = [
      await refusalOf(byHand),
      await refusalOf(() => desk.command(command, payload)),
    ];
    // If only one side refuses, a "refused" is compared with a "done" and the test fails. Equal
    // refusals give undefined: nothing was made.
    if ('refused' in here || 'refused' in there) return void expect(there).toEqual(here);
    // A command may report several records, so the last one of the wanted entity is taken.
    const made = there.done.filter(record => record.entity === entity).at(-1)!;
    return {phone: here.done, desk: made.id};
  }

  async function act(): Promise<string> {
    const {db, deps} = phone;
    if (dice.chance(0.1)) {
      const {object_work_id} = dice.pick(listObjectPrice(db, phone.house));
      const price = dice.upTo(20_000);
      setObjectWorkPrice(db, object_work_id, price, deps);
      // Not wrapped in both, so a refusal on either side fails the test here.
      await desk.command('object_work_price', {object_work_id, price});
      return 'object_work_price';
    }
    if (dice.chance(0.1)) {
      const item = {name: '', material_id: phone.cable, object_id: null, who: 'self' as const};
      const toBuy = {...item, qty: dice.qty(30)};
      addBuyItem(db, toBuy, deps);
      await desk.command('buy_item_add', toBuy);
      return 'buy_item_add';
    }
    // With no records yet, the step always enters a new one.
    const old = dice.chance(0.5) && pairs.length > 0 ? dice.pick(pairs) : null;
    const kind = old?.kind ?? dice.pick(kinds);
    const [enter, correct, remove] = kind.commands;
    const fields = kind.fields();
    if (!old) {
      const made = await both(() => kind.enter(db, fields, deps), enter, fields, kind.entity);
      if (made) pairs.push({kind, ...made});
      return enter;
    }
    // The page belongs to the cabinet, so it is read from the desk's books under the desk's id.
    const seen = kind.seen(desk.db, old.desk);
    if (!seen) return 'nothing to act on';
    const {named, expected} = seen;
    if (dice.chance(0.3)) {
      // The removal gives nothing back, so the old id stands in as the result that both expects.
      const removed = () => (kind.remove(db, old.phone, deps), old.phone);
      const gone = await both(removed, remove, {...named, expected}, kind.entity);
      // A refused removal leaves the pair in the list, as the record is still there on both sides.
      if (gone) pairs.splice(pairs.indexOf(old), 1);
      return remove;
    }
    // An output_edit goes without the expected values, unlike the other corrections.
    const shown = correct === 'output_edit' ? named : {...named, expected};
    const corrected = () => kind.correct(db, old.phone, fields, deps);
    // A correction may give new ids, which the pair must take over. After a refusal undefined is
    // assigned, which changes nothing.
    Object.assign(old, await both(corrected, correct, {...shown, ...fields}, kind.entity));
    return correct;
  }

  for (let done = 1; done <= ACTS; done++) {
    // Both clocks must agree, or dates taken from them could differ between the books.
    for (const {deps} of [phone, desk]) deps.at(new Date(START + done * HOUR).toISOString());
    const name = await act();
    // Comparing after each act shows the step that parted the twins, by its number and name.
    expect(figuresOf(desk), `${done}: ${name}`).toEqual(figuresOf(phone));
  }
});
