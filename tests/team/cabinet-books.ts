/*
 * Sets up an owner's books for tests of the commands that come from the cabinet. It starts from
 * `openOwnerBooks`, adds objects, a purchase, a move, an output, a write-off, a cash operation, a
 * buy item and a norm through the ledger's own functions, and hands back their ids. The records
 * are made in order, since later ones take ids and stock from earlier ones. A test then calls
 * `command`, which applies an owner's command to the same database with mocked file functions.
 */
import {vi} from 'vitest';
import {consumptionNorms, outputPhotos} from '#/db/schema/ledger';
import {addBuyItem} from '#/ledger/buying/buy-list';
import {createCashOp} from '#/ledger/money/cash';
import {createObject} from '#/ledger/objects/objects';
import {createOutput} from '#/ledger/output/outputs';
import {upsertNorm} from '#/ledger/prices/norms';
import {listObjectPrice} from '#/ledger/prices/object-price-list';
import {createWorkType} from '#/ledger/prices/work-types';
import {createMove} from '#/ledger/stock/moves';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {deleteObject} from '#/ledger/trash/deletion';
import {openForTeam} from '#/sync/capture/opening';
import {applyOwnerCommand} from '#/team/owner/commands/application';
import {uuid} from '../server/team-replies';
import {openOwnerBooks} from './owner-books';

export const DAY = '2026-03-10';
export const FILE = uuid(800);
/**
 * What the mocked `saveFile` below gives for the id `FILE`; the two patterns must change together.
 */
export const FILE_URI = `file:///receipts/pc-${FILE}.jpg`;
/** The id of no row. */
export const NOWHERE = uuid(801);

export type CabinetBooks = ReturnType<typeof openCabinetBooks>;

/**
 * The owner's books with one record of each kind on the house, and in `seen` what the cabinet's pages
 * show of them. The house is left with 100 m of cable and 20 m of pipe, the warehouse with 480 m of cable.
 */
export function openCabinetBooks() {
  const books = openOwnerBooks();
  const {db, deps, house, cable} = books;
  // Needs the house to have a priced line already. The output below books 100 units on it for
  // 9000_00, so the line costs 90_00 a unit.
  const {object_work_id: line, work_type_id: chasing} = listObjectPrice(db, house)[0]!;
  const socket = createWorkType(db, {name: 'Розетка', unit: 'шт', default_price: 350_00}, deps);
  const garage = createObject(db, {name: 'Гараж'}, deps);
  // Opened for the team, unlike the object made next, which goes to the trash, so tests have one
  // of each sort besides the house.
  openForTeam(db, garage, deps);
  const trashed = createObject(db, {name: 'Сарай'}, deps);
  deleteObject(db, trashed, deps);
  const pipe = books.material({name: 'Гофра', is_consumable: true, bill_price: 30_00});

  const receipt = {photo_uris: ['file:///receipt.jpg'], source: 'receipt_llm' as const};
  // 20 units at 10_00 make the 200_00 that `bought.total` expects further down.
  const purchase = books.buy(pipe, 20, 10_00, house, {...receipt, llm_raw: 'чек'});
  const moved = {material_id: cable, from_object_id: null, to_object_id: house, move_date: DAY};
  // These 20 m are used up again by the 18 m of the output and the 2 m of the manual write-off, so
  // the house ends with the 100 m it had, while the warehouse goes from 500 m to 480 m.
  const move = createMove(db, {...moved, qty: 20}, deps);
  const worked = {object_id: house, work_date: DAY};
  const output = createOutput(
    db,
    {
      ...worked,
      items: [{object_work_id: line, qty: 100}],
      writeoffs: [{material_id: cable, qty: 18}],
      photo_uris: ['file:///wall.jpg'],
      source: 'voice_llm',
      transcript: 'штроба сто метров',
      llm_raw: '{}',
      note: 'Кухня',
    },
    deps,
  );
  const used = {material_id: cable, object_id: house, qty: 2, for_date: '2026-03-05'};
  const writeoff = createManualWriteoff(db, used, deps);
  const fuel = {kind: 'out', category: 'fuel', amount: 700_00, op_date: DAY} as const;
  const cashOp = createCashOp(db, {...fuel, object_id: house}, deps);
  const buyItem = addBuyItem(db, {name: 'Дюбели', who: 'self', note: 'Срочно'}, deps);
  upsertNorm(db, {work_type_id: chasing, material_id: cable, qty_per_unit: 1}, deps);

  const bought = {object_id: house, doc_date: DAY, total: 200_00, is_customer_supplied: false};
  // Each `expected` reuses the object that the record was made from, so input and expectation
  // can't drift apart. Totals and empty texts are written out, as they weren't part of the input.
  const seen = {
    output: {output_id: output, expected: {...worked, total: 9000_00, note: 'Кухня'}},
    purchase: {purchase_id: purchase, expected: {...bought, supplier: ''}},
    writeoff: {writeoff_id: writeoff, expected: used},
    move: {move_id: move, expected: {...moved, qty: 20}},
    cash: {cash_op_id: cashOp, expected: {...fuel, object_id: house, note: ''}},
  };

  // One set of mocks for all commands of these books, so calls to `saveFile` and `dropFile` add up
  // over a test.
  const commandDeps = {
    ...books.context,
    saveFile: vi.fn((id: string) => Promise.resolve(`file:///receipts/pc-${id}.jpg`)),
    dropFile: vi.fn(),
  };

  return {
    ...books,
    ...{line, chasing, socket, garage, trashed, pipe, buyItem, seen, commandDeps},
    ids: {output, purchase, writeoff, move, cashOp},
    norm: db.select().from(consumptionNorms).get()!.id,
    outputPhoto: db.select().from(outputPhotos).get()!.id,
    // The default id is drawn anew on each call, so two calls are two commands. Pass the same `id`
    // twice to send one command again.
    command: (kind: string, payload: unknown, id = deps.newId()) =>
      applyOwnerCommand(db, {id, kind, payload}, commandDeps),
  };
}
