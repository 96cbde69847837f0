/*
 * Runs commands of the web cabinet against books that each test opens for itself. A command gives
 * back the records it touched; the tests take ids from that list and read the result through the
 * ledger's own functions, or straight from the tables where a list would hide it. Fixed command
 * ids make the derived row ids predictable and let a command be repeated. Money is in kopecks, and
 * `deps.at` moves the clock on between steps.
 */
import {eq} from 'drizzle-orm';
import {describe, expect, test} from 'vitest';
import {stamp} from '#/db/deps';
import {findRow} from '#/db/find-row';
import {cashOps, objectWorks, purchasePhotos, workTypes} from '#/db/schema/ledger';
import {reports} from '#/db/schema/records';
import {teamApplied, teamDirty} from '#/db/schema/team';
import {addBuyItem, listOpenBuy} from '#/ledger/buying/buy-list';
import {getPurchaseForEdit} from '#/ledger/buying/purchase-edits';
import type {RecordRef} from '#/ledger/crews/origins';
import {recordOrigins} from '#/ledger/crews/origins';
import {createCashOp, getCashOp} from '#/ledger/money/cash';
import {deleteOutput, getOutputForEdit, updateOutput} from '#/ledger/output/output-edits';
import {createOutput} from '#/ledger/output/outputs';
import {listObjectPrice, removeObjectWork} from '#/ledger/prices/object-price-list';
import {listWorkTypes} from '#/ledger/prices/work-types';
import {createManualWriteoffs} from '#/ledger/stock/writeoff-booking';
import {getWriteoff} from '#/ledger/stock/writeoff-edits';
import {hideWorkType} from '#/ledger/trash/deletion';
import {uuid5} from '#/sync/name-ids';
import {everything, expectPlacesMatchCards} from '../../../../tests/books/books';
import {uuid} from '../../../../tests/server/team-replies';
import {DAY, FILE, FILE_URI, openCabinetBooks} from '../../../../tests/team/cabinet-books';
import {applyOwnerCommand} from './application';
import {toWorkUnit} from './dictionaries';

/**
 * Given explicitly where a test repeats a command or works out the ids of its rows.
 */
const COMMAND = uuid(1);

const times = <T>(count: number, make: (index: number) => T) =>
  Array.from({length: count}, (_, index) => make(index));
/**
 * Keeps the order of the records, on which `newest` relies. A table that is not among them gives
 * an empty list, and `newest` then undefined in spite of its type.
 */
const idsOf = (records: RecordRef[], table: string) =>
  records.filter(({entity}) => entity === table).map(({id}) => id);
/** An edit lists the old record first. */
const newest = (records: RecordRef[], table: string) => idsOf(records, table).at(-1)!;
/**
 * One line costs 2 × 10_00 = 20_00, so a hundred of them come to 2000_00.
 */
const newMaterial = (name: string) => ({new_material: {name, unit: 'м'}, qty: 2, price: 10_00});

test('new rows take their ids from the command, and are found by them without the journal', async () => {
  const {db, command, garage} = openCabinetBooks();
  // Three lines but one new card: the first name finds the cable that is there already, and the
  // other two differ only in case and spacing.
  const items = [' кабель', 'Лоток  50', 'лоток 50'].map(newMaterial);
  const purchase = {object_id: garage, doc_date: DAY, items, file_id: FILE};

  const records = await command('purchase_create', purchase, COMMAND);

  // Joined into one string, so that the order of the records is compared too. Three purchase lines
  // touch two materials, hence two rows of stock.
  expect(records.map(({entity}) => entity).join(' ')).toBe(
    'materials purchases purchase_items purchase_items purchase_items purchase_photos cash_ops ' +
      'material_stock material_stock',
  );
  // The new material stands at index 1 of the items, and its id ends in the same number.
  expect(records.slice(0, 2).map(({id}) => id)).toEqual([
    uuid5(COMMAND, 'material:1'),
    uuid5(COMMAND, 'team-request:0'),
  ]);
  const once = everything(db);
  // Without its journal row the command can be recognised only by the ids of the rows it made. It
  // has to return the same records and add nothing to the books.
  db.delete(teamApplied).where(eq(teamApplied.request_id, COMMAND)).run();
  expect(await command('purchase_create', purchase, COMMAND)).toEqual(records);
  expect(everything(db)).toEqual(once);
});

test('started twice at once, a command fetches its file and enters the books once', async () => {
  const {command, commandDeps, ids} = openCabinetBooks();
  const photo = {entity: 'outputs', record_id: ids.output, file_id: FILE};
  // Both calls start before either has ended, so the second can't simply find a finished first
  // one.
  const [first, second] = await Promise.all(
    times(2, () => command('attach_photo', photo, COMMAND)),
  );
  expect(second).toEqual(first);
  expect(commandDeps.saveFile).toHaveBeenCalledOnce();
});

describe('the largest commands', () => {
  test('100 new materials are bought, used up and carried to another object', async () => {
    const {db, deps, command, house, garage} = openCabinetBooks();
    const items = times(100, index => newMaterial(`Материал ${index}`));
    const purchase = {object_id: house, doc_date: DAY, items};
    const made = await command('purchase_create', {...purchase, file_id: FILE});
    // Uses up the whole quantity of each material on the house, so the edit below moves a purchase
    // of which nothing is left.
    const used = idsOf(made, 'materials').map(id => ({material_id: id, object_id: house, qty: 2}));
    deps.at('2026-03-11T09:00:00.000Z');
    expect(createManualWriteoffs(db, used, deps)).toHaveLength(100);

    // What the page has shown, sent along as `expected`: the total is that of the hundred lines
    // before the edit.
    const seen = {object_id: house, doc_date: DAY, supplier: null, total: 2000_00};
    const edited = await command('purchase_edit', {
      ...purchase,
      object_id: garage,
      purchase_id: newest(made, 'purchases'),
      expected: {...seen, is_customer_supplied: false},
    });

    const now = getPurchaseForEdit(db, newest(edited, 'purchases'))!;
    expect([now.purchase.object_id, now.items.length]).toEqual([garage, 100]);
    // The edit names no file, so the photo has to be carried over from the old record.
    expect(now.photos).toEqual([FILE_URI]);
    // The material was used on the house and now counts as bought for the garage; the stock by
    // place must still agree with the cards.
    expectPlacesMatchCards(db);
  });

  test('an output of 100 lines moves with its 20 photos and 30 write-offs', async () => {
    const {db, deps, command, house, garage, line, material, buy} = openCabinetBooks();
    const writeoffs = times(30, index => ({material_id: material({name: `М${index}`}), qty: 1}));
    for (const {material_id} of writeoffs) buy(material_id, 1, 1_00, house);
    // Serves both to create the output and to edit it. It holds neither photos nor write-offs, so
    // those found after the edit were kept by the command.
    const work = (object_id: string, object_work_id: string) => ({
      ...{object_id, work_date: DAY},
      items: times(100, () => ({object_work_id, qty: 1})),
    });
    const photo_uris = times(20, index => `file:///${index}.jpg`);
    const output_id = createOutput(db, {...work(house, line), writeoffs, photo_uris}, deps);

    // A price line belongs to one object, so the moved output needs the garage's own line in place
    // of the house's.
    const there = listObjectPrice(db, garage)[0]!.object_work_id;
    const records = await command('output_edit', {output_id, ...work(garage, there)});

    const now = getOutputForEdit(db, newest(records, 'outputs'))!;
    expect(now).toMatchObject({output: {object_id: garage}, photos: photo_uris, writeoffs});
    expect(now.items).toHaveLength(100);
  });

  test('500 new prices go to an object, and a new object gets them all', async () => {
    const {db, command, house} = openCabinetBooks();
    // The index doubles as the price, so the list also holds a work at price 0.
    const items = times(500, price => ({new_work_type: {name: `Р${price}`, unit: 'шт'}, price}));
    await command('price_import', {object_id: house, items});
    // The house had one line before: 1 + 500.
    expect(listObjectPrice(db, house)).toHaveLength(501);

    const made = await command('object_create', {name: 'Баня'});
    // A new object is filled from the catalogue, which held two works before: 2 + 500. The import
    // into the house must therefore have reached the catalogue too.
    expect(listObjectPrice(db, newest(made, 'objects'))).toHaveLength(502);
  });
});

describe('prices', () => {
  // Case, spaces and closing dots don't matter, several spellings lead to one unit, and a unit
  // that is not known stays as written.
  test.each([
    ['кв. м.', 'м²'],
    [' Чел-Ч. ', 'ч'],
    ['нч', 'ч'],
    ['к-т', 'компл'],
    ['куб.м', 'м³'],
    ['смена', 'смена'],
  ])('"%s" is %s', (written, unit) => expect(toWorkUnit(written)).toBe(unit));

  test('a work for one object only is hidden, and still takes a default price', async () => {
    const {db, command, house} = openCabinetBooks();
    const add = (name: string) => {
      const work = {new_work_type: {name, unit: 'шт'}, price: 5_00, also_default: false};
      return command('object_work_add', {object_id: house, ...work});
    };
    // This name finds the work of the catalogue despite its capitals. The price goes to the house
    // only, and the default stays at 350_00.
    await add('РОЗЕТКА');
    const work_type_id = newest(await add('Щит'), 'work_types');
    await command('work_type_price', {work_type_id, price: 6_00});

    expect(listWorkTypes(db).map(({name}) => name)).toEqual(['Розетка', 'Штроба']);
    // toMatchObject also compares the length of an array, so a further line would fail here. The
    // new default of 6_00 must leave the price on the house at 5_00.
    expect(listObjectPrice(db, house)).toMatchObject([
      {name: 'Розетка', price: 5_00, default_price: 350_00},
      {name: 'Штроба'},
      {name: 'Щит', price: 5_00},
    ]);
    // Read from the table, since listWorkTypes leaves the hidden work out.
    expect(findRow(db, workTypes, work_type_id)?.default_price).toBe(6_00);
  });

  test('a list that names a hidden work puts it on the object no second time', async () => {
    const {db, deps, command, house, chasing} = openCabinetBooks();
    hideWorkType(db, chasing, deps);
    // Name and unit are both written differently from the card, and must lead to the hidden work
    // all the same.
    const line = {new_work_type: {name: 'штроба', unit: 'м.п.'}, price: 95_00};
    await command('price_import', {object_id: house, items: [line]});
    // A single line at the new price: the one already there was repriced, not doubled.
    expect(listObjectPrice(db, house)).toMatchObject([{work_type_id: chasing, price: 95_00}]);
  });

  test('of two prices that a list has for one work the later one holds', async () => {
    const {db, command, house, chasing} = openCabinetBooks();
    const items = [95_00, 97_00].map(price => ({work_type_id: chasing, price}));
    await command('price_import', {object_id: house, items});
    // The later price becomes the default of the work as well as the price on the object.
    expect(listObjectPrice(db, house)).toMatchObject([{price: 97_00, default_price: 97_00}]);
  });

  test('the cabinet hears of its own cards, though no shared record names them', async () => {
    const {db, command} = openCabinetBooks();
    const line = {new_work_type: {name: 'Лоток', unit: 'м'}, price: 1};
    const made = [
      ...(await command('material_create', {name: 'Бур', unit: 'шт'})),
      ...(await command('work_type_create', {name: 'Щит', unit: 'шт', price: 1})),
      ...(await command('price_import', {object_id: null, items: [line]})),
    ];
    // The columns are renamed to the shape of a RecordRef, so that the rows compare directly with
    // what the commands returned. Other rows may be waiting too.
    const waiting = db.select({entity: teamDirty.entity, id: teamDirty.record_id}).from(teamDirty);
    expect(waiting.all()).toEqual(expect.arrayContaining(made));
  });
});

test('a purchase ticks off what it brought on the buy list', async () => {
  const {db, deps, command, pipe} = openCabinetBooks();
  addBuyItem(db, {name: '', material_id: pipe, qty: 5, who: 'self'}, deps);
  const items = [{material_id: pipe, qty: 5, price: 10_00}];
  await command('purchase_create', {object_id: null, doc_date: DAY, items});
  // The books open with one wish on the list already, which this purchase doesn't touch and which
  // therefore stays.
  expect(listOpenBuy(db).map(item => item.name)).toEqual(['Дюбели']);
});

describe('an edit', () => {
  test('of an output keeps a work that has left the price list, at its present price', async () => {
    const {db, deps, command, house, line, ids} = openCabinetBooks();
    // Changes the price behind the output's back, before the line leaves the list. The edit must
    // then reckon 3 × 1_00 = 3_00 and not use the price from the day of the work.
    db.update(objectWorks).set({price: 1_00}).where(eq(objectWorks.id, line)).run();
    removeObjectWork(db, line, deps);
    const work = {object_id: house, work_date: DAY, items: [{object_work_id: line, qty: 3}]};
    const records = await command('output_edit', {output_id: ids.output, ...work});
    expect(getOutputForEdit(db, newest(records, 'outputs'))?.output.total).toBe(3_00);
  });

  test('of a write-off takes its day away only with null', async () => {
    const {db, command, seen} = openCabinetBooks();
    // The expected values are spread as the new ones, so nothing else changes; `for_date` has to
    // come last to win over them.
    const edit = {...seen.writeoff, ...seen.writeoff.expected, for_date: null};
    const records = await command('writeoff_edit', edit);
    expect(getWriteoff(db, newest(records, 'writeoffs')).for_date).toBeNull();
  });

  test.each(['house', 'garage'] as const)('keeps a payment’s report on the %s', async place => {
    const books = openCabinetBooks();
    const {db, deps, command, house} = books;
    const period = {period_from: DAY, period_to: DAY, total_fact: 1, total_billed: 1};
    const report = {...stamp(deps), object_id: house, ...period};
    db.insert(reports).values(report).run();
    const paid = {kind: 'in', category: 'customer_payment', amount: 1, op_date: DAY} as const;
    // The report is the house's, so the link can only last while the payment stays there.
    const cash_op_id = createCashOp(db, {...paid, object_id: house, report_id: report.id}, deps);

    const expected = {...paid, object_id: house, note: null};
    // For the house this edit changes nothing and the link must survive; for the garage the same
    // edit must clear it.
    const edit = {cash_op_id, expected, ...paid, object_id: books[place]};
    const records = await command('cash_op_edit', edit);

    const {report_id} = getCashOp(db, newest(records, 'cash_ops'));
    expect(report_id).toBe(place === 'house' ? report.id : null);
  });

  test('of a crew’s purchase leaves it the crew’s name, and the owner his cash', async () => {
    const {db, deps, command, apply, purchase, house, cable} = openCabinetBooks();
    const purchase_id = newest(await apply(purchase()), 'purchases');
    deps.at('2026-03-11T09:00:00.000Z');
    // Taken before both commands and compared as a whole at the end, so neither the photo nor the
    // new quantity may add or change a cash operation.
    const cash = db.select().from(cashOps).all();
    await command('attach_photo', {entity: 'purchases', record_id: purchase_id, file_id: FILE});

    const seen = {object_id: house, doc_date: '2026-03-09'};
    // Read from the books because acceptance has filled it from the request, and `expected` must
    // repeat it exactly.
    const {supplier} = getPurchaseForEdit(db, purchase_id)!.purchase;
    const records = await command('purchase_edit', {
      ...{purchase_id, ...seen, items: [{material_id: cable, qty: 11, price: 60_00}]},
      expected: {...seen, supplier, total: 600_00, is_customer_supplied: false},
    });

    const id = newest(records, 'purchases');
    // The edit gives the purchase a new id, and the crew has to be found under that one too.
    expect(recordOrigins(db, [id]).get(id)?.brigade).toBe('Электрики');
    expect(db.select().from(cashOps).all()).toEqual(cash);
  });
});

test('a record that was corrected on the phone since is found, if it is as the page has shown it', async () => {
  const {db, deps, command, ids, seen, house, line} = openCabinetBooks();
  deps.at('2026-03-11T09:00:00.000Z');
  const {output, items} = getOutputForEdit(db, ids.output)!;
  // The correction puts a new record in the place of the old one. The commands below still use the
  // old id, as a page would that was loaded before.
  const now = updateOutput(db, ids.output, {...output, items, writeoffs: []}, deps);

  // Holds the old id and new values, but no `expected` to compare with the corrected record, and
  // is refused.
  const edited = {object_id: house, work_date: DAY, items: [{object_work_id: line, qty: 1}]};
  await expect(command('output_edit', {output_id: ids.output, ...edited})).rejects.toThrow(
    'Выработка изменилась на телефоне - обновите страницу кабинета и повторите',
  );
  // A photo overwrites nothing, so the old id is followed to the present record.
  await command('attach_photo', {entity: 'outputs', record_id: ids.output, file_id: FILE});
  expect(getOutputForEdit(db, now)?.photos).toEqual([FILE_URI]);
  // Carries the values that the page has shown. They still hold for the corrected record, so that
  // is the one deleted.
  await command('output_delete', seen.output);
  expect(getOutputForEdit(db, now)).toBeNull();
});

describe('photos', () => {
  function purchaseWith(input: {photo_uri?: string; no_document?: boolean}) {
    const books = openCabinetBooks();
    const {db, command} = books;
    const id = books.buy(books.cable, 1, 1_00, books.house, input);
    return {
      ...books,
      // The file's id is also the command's, so each file is a command of its own and the ids of
      // the rows can be worked out from it.
      attach: (file_id = FILE) =>
        command('attach_photo', {entity: 'purchases', record_id: id, file_id}, file_id),
      detach: (photo_id: string) => command('detach_photo', {entity: 'purchases', photo_id}),
      rows: () => db.select().from(purchasePhotos).where(eq(purchasePhotos.purchase_id, id)).all(),
      main: () => getPurchaseForEdit(db, id)!.purchase,
    };
  }

  test('an old main photo gets a row, and is followed by the next when it goes', async () => {
    const {attach, detach, rows, main} = purchaseWith({photo_uri: 'file:///old.jpg'});
    await attach();
    // The owner's other device may carry out the same command with an earlier release: the order stays.
    const [old, added] = [1, 0].map(index => uuid5(FILE, `team-request:${index}`));
    expect(rows()).toMatchObject([
      {id: old, uri: 'file:///old.jpg', position: 0},
      {id: added, uri: FILE_URI, position: 1},
    ]);
    expect(main().photo_uri).toBe('file:///old.jpg');

    // The purchase keeps its main photo in a field of its own, which must move on to the next row,
    // and become null with `no_document` set when the last one goes.
    await detach(old!);
    expect(main()).toMatchObject({photo_uri: FILE_URI, no_document: false});
    await detach(added!);
    expect(main()).toMatchObject({photo_uri: null, no_document: true});
  });

  test('a purchase takes twenty; the next is not even fetched', async () => {
    const {attach, rows, main, commandDeps} = purchaseWith({no_document: true});
    await attach();
    // The first photo also withdraws the mark that there is no document.
    expect(main()).toMatchObject({photo_uri: FILE_URI, no_document: false});
    // Nineteen more after the first make twenty.
    for (let index = 1; index < 20; index++) await attach(uuid(index));
    await expect(attach(uuid(20))).rejects.toThrow(
      'У записи уже 20 вложений - лишние удалите в приложении',
    );
    expect(rows().map(({position}) => position)).toEqual(times(20, index => index));
    // Still twenty after the refusal, so the limit is checked before the download.
    expect(commandDeps.saveFile).toHaveBeenCalledTimes(20);
  });

  test('the file of a record that was deleted during the download is dropped', async () => {
    const {db, deps, command, commandDeps, ids} = openCabinetBooks();
    // Deletes the output while its file is being fetched, so a check made only before the download
    // would miss it.
    commandDeps.saveFile.mockImplementation(() => {
      deleteOutput(db, ids.output, deps);
      return Promise.resolve(FILE_URI);
    });
    // Clearing up fails as well, and its error must not hide the reason why the command failed.
    commandDeps.dropFile.mockRejectedValue(new Error('busy'));
    const photo = {entity: 'outputs', record_id: ids.output, file_id: FILE};
    await expect(command('attach_photo', photo)).rejects.toThrow('Выработка уже удалена');
    expect(commandDeps.dropFile).toHaveBeenCalledExactlyOnceWith(FILE, FILE_URI);
  });

  test('a phone that can fetch no file lets the command wait', async () => {
    const {db, commandDeps, ids} = openCabinetBooks();
    const payload = {entity: 'outputs', record_id: ids.output, file_id: FILE};
    const command = {id: COMMAND, kind: 'attach_photo', payload};
    // Called directly, since `saveFile` has to be missing from the deps. The name of the error
    // tells a command that may be tried again from one that the books refuse.
    await expect(
      applyOwnerCommand(db, command, {...commandDeps, saveFile: undefined}),
    ).rejects.toMatchObject({name: 'CommandRetryError', message: 'Вложение с ПК пока не скачать'});
  });
});
