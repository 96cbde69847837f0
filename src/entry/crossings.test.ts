/*
 * Plays two or more forms against one set of books to check what happens to a half-typed entry
 * when the books change underneath it. A test opens forms, types into them, changes the books
 * through another form or a direct ledger call, and then lets a form come back, which rereads the
 * books and carries the typed fields over. Saving does not reread by itself, so a test that saves
 * without coming back checks the refusal of a stale form, while one that comes back first checks
 * the merged result. Expected values are read from the books or from the form's state.
 */
import {describe, expect, it} from 'vitest';
import {mergeMaterials} from '#/assistant/audit/merge-materials';
import {mergeWorkTypes} from '#/assistant/audit/merge-works';
import {proposeWriteoff} from '#/assistant/proposals/form-proposals';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {addBuyItem, deleteBuyItem, setBuyDone} from '#/ledger/buying/buy-list';
import {deletePurchase, splitPurchase} from '#/ledger/buying/purchase-edits';
import {discardJob, enqueueJob} from '#/ledger/jobs/jobs';
import {listCashOps} from '#/ledger/money/cash';
import {saveManualDraft} from '#/ledger/output/output-drafts';
import {
  deleteOutput,
  getOutputForEdit,
  planOutputMove,
  updateOutput,
} from '#/ledger/output/output-edits';
import {listOutputs} from '#/ledger/output/outputs';
import {upsertNorm} from '#/ledger/prices/norms';
import {removeObjectWork} from '#/ledger/prices/object-price-list';
import {deleteObject} from '#/ledger/trash/deletion';
import {restoreFromTrash} from '#/ledger/trash/restore';
import {listTrash} from '#/ledger/trash/trash';
import type {FormState, Opened, ReadForm} from '#/widgets/forms/form-state';
import {followBooks, openForm} from '#/widgets/forms/form-state';
import {expectRefused, livePurchases} from '../../tests/books/books';
import {filledOutput} from '../../tests/books/filled-output';
import {openWorkBooks} from '../../tests/books/work-books';
import type {OutputParams} from './output/open-output';
import {movedOutput} from './output/output-move';
import {draftOf} from './output/output-state';
import {postOutput} from './output/post-output';
import {readOutput} from './output/read-output';
import {purchaseInput, purchaseLines} from './purchase/purchase-form';
import type {PurchaseParams} from './purchase/purchase-record';
import {savePurchase} from './purchase/purchase-record';
import {readPurchase} from './purchase/read-purchase';
import {readProposed} from './writeoff/open-writeoff';

/**
 * The day on which each form here is opened. It is written year first, while the forms show dates
 * as 10.03.2026, so the expected dates below are in that other notation.
 */
const TODAY = '2026-03-10';

/** A form on one screen, while the user does something on another and comes back. */
function screens() {
  // Forms from one call of screens() share these books, which is what lets a save on one form be
  // seen by another. Each call opens books of its own, so tests do not see each other's data.
  const books = openWorkBooks();
  const {db, deps} = books;

  function form<Form extends Opened>(read: ReadForm<Form>) {
    let state: FormState<Form> = openForm(read, TODAY)!;
    return {
      // A function rather than a value, because typing and coming back replace the state object. A
      // state taken out earlier does not change with them.
      state: () => state,
      // Replaces whole top-level fields and leaves `start` as it was. The difference between
      // `start` and `fields` is what marks a field as typed when the form comes back.
      type(changed: Partial<Form['start']>) {
        state = {...state, fields: {...state.fields, ...changed}};
      },
      /** The books hold what was typed, as they do with a draft. */
      kept() {
        // With `start` equal to `fields` nothing counts as typed any more, so the next comeBack
        // may take the books' version over this one.
        state = {...state, start: state.fields};
      },
      // Rereads the books and stores the result before returning it, so later calls build on it. A
      // test passes a later `today` to let a night go by.
      comeBack(today = TODAY) {
        state = followBooks(db, state, read, today);
        return state;
      },
    };
  }

  const output = (params: OutputParams) => {
    const open = form(readOutput(db, params));
    const entry = () => open.state().fields.entry;
    // The entry is a single field of the form, so it has to be spread here to keep its other
    // parts. The merge is one level deep: passing `qty` or `wo` replaces that whole map, not just
    // the line named in it.
    const typeEntry = (changed: Partial<ReturnType<typeof entry>>) =>
      open.type({entry: {...entry(), ...changed}});
    return {
      ...open,
      entry,
      typeEntry,
      // The order matters: the draft is made from the entry as just typed, and the form is marked
      // as kept only once the books hold it. An object must have been chosen, since the draft is
      // saved under its id.
      typeDraft(changed: Partial<ReturnType<typeof entry>>) {
        typeEntry(changed);
        saveManualDraft(db, open.state().fields.objectId!, draftOf(entry()), deps);
        open.kept();
      },
      // Posts against `opened`, the record as the form last read it. There is no comeBack in here,
      // so that a test can save a form that has fallen behind.
      save() {
        const {opened, fields} = open.state();
        postOutput(db, opened, filledOutput(db, opened, fields), deps);
      },
    };
  };

  const purchase = (params: PurchaseParams) => {
    const open = form(readPurchase(db, params));
    return {
      ...open,
      // Finds the line by its present position, not by its key, so after a comeBack the same index
      // can mean another line.
      typeLine(index: number, changed: {qty?: string; price?: string}) {
        const {lines} = open.state().fields;
        open.type({lines: lines.map((line, at) => (at === index ? {...line, ...changed} : line))});
      },
      // Quantity and price are given as the typed text, for instance '3' and '60', not as the
      // numbers that are booked.
      lines: () => open.state().fields.lines.map(line => [line.material_id, line.qty, line.price]),
      // Expects lines that can be read as numbers. The purchase is dated TODAY whatever the date
      // field says, so a test of the date has to look at the fields and not at the saved purchase.
      save() {
        const {opened, fields} = open.state();
        const items = purchaseLines(fields.lines, false)!;
        const read = {items, docDate: TODAY, fromCustomer: false};
        savePurchase(db, opened, purchaseInput(fields, read), deps);
      },
    };
  };
  return {...books, form, output, purchase};
}

describe('a new output', () => {
  // Both screens are opened before any draft exists. The older one then saves 50 as a draft, and
  // the newer one picks it up by coming back, so both stand on the same draft when a test begins.
  function opened() {
    const play = screens();
    const house = play.object();
    const line = play.priced(house);
    const [older, newer] = [play.output({objectId: house}), play.output({objectId: house})];
    older.typeDraft({qty: {[line]: '50'}});
    newer.comeBack();
    return {...play, house, line, older, newer};
  }

  it('is posted once, whichever screen it stands on', () => {
    const {db, older, newer} = opened();
    newer.save();
    // The older screen has not come back since the posting and still holds the draft as open.
    // Without the refusal the same 50 would be booked a second time.
    expectRefused(
      db,
      () => older.save(),
      'Этот черновик уже проведён или изменён на другом экране',
    );
    expect(older.comeBack().isGone).toBe(true);
    expect(listOutputs(db)).toHaveLength(1);
  });

  it('goes on as it was typed last', () => {
    const {line, older, newer} = opened();
    newer.typeDraft({qty: {[line]: '60'}, note: 'этаж 2'});
    // The older screen gives way because its own typing was already kept as a draft, so it has no
    // unsaved change to hold against the newer 60.
    expect(older.comeBack().fields.entry).toMatchObject({qty: {[line]: '60'}, note: 'этаж 2'});
  });

  it('says which work has left the price list, and loses no volume over it', () => {
    const {db, deps, house, line, older, priced, workType} = opened();
    const socket = priced(house, 100, workType('Розетка'));
    older.typeDraft({qty: {[line]: '50', [socket]: '2'}});
    removeObjectWork(db, line, deps);
    older.comeBack();
    // The 50 typed for the removed work stops the whole save; it is not silently left out. Once
    // that line is emptied, only the socket counts: 2 at 100 each make the 200 below.
    expectRefused(
      db,
      () => older.save(),
      'Работа убрана из прайса объекта - верните её в прайсе объекта',
    );
    older.typeDraft({qty: {[line]: '', [socket]: '2'}});
    older.save();
    expect(listOutputs(db)).toMatchObject([{total: 200}]);
  });

  it('is gone with its object, and back with it', () => {
    const {db, deps, house, line, older} = opened();
    deleteObject(db, house, deps);
    expect(older.comeBack().isGone).toBe(true);
    // The deleted object is the sole thing in the trash, so the first entry is the right one. The
    // draft returns with it, and the form that was gone can be used again without being reopened.
    restoreFromTrash(db, listTrash(db, deps)[0]!.id, deps);
    expect(older.comeBack()).toMatchObject({isGone: false, fields: {entry: {qty: {[line]: '50'}}}});
  });
});

describe('an entry that stands open overnight', () => {
  const TOMORROW = '2026-03-11';

  // A form without typing moves on with the calendar. Typing in any field, here the supplier,
  // holds it to the day it was begun, and a date typed by hand stands as it is.
  it.each([
    ['the new day, as long as nothing is typed', {}, '11.03.2026'],
    ['the day on which it was begun', {supplier: 'База'}, '10.03.2026'],
    ['the day that was named', {date: '05.03.2026'}, '05.03.2026'],
  ])('counts for %s', (_, typed, date) => {
    const form = screens().purchase({});
    form.type(typed);
    expect(form.comeBack(TOMORROW).fields.date).toBe(date);
  });

  it('keeps the day of its draft', () => {
    const {object, output} = screens();
    const form = output({objectId: object()});
    // Nothing is typed yet, so the form first moves on to the 11th. The draft is saved with that
    // day, and on the 12th the date stays, although after the draft no field counts as typed any
    // longer.
    expect(form.comeBack(TOMORROW).fields.entry.date).toBe('11.03.2026');
    form.typeDraft({note: 'этаж 2'});
    expect(form.comeBack('2026-03-12').fields.entry.date).toBe('11.03.2026');
  });
});

it('keeps what was typed for an output before its object is chosen', () => {
  const {output} = screens();
  const form = output({});
  form.typeEntry({note: 'этаж 2'});
  // An output without an object has no record in the books to follow. Coming back must not mistake
  // that for a record that has disappeared.
  expect(form.comeBack()).toMatchObject({isGone: false, fields: {entry: {note: 'этаж 2'}}});
});

describe('an edited output', () => {
  // The starting point is one output at one object, with 5 of `cut` and 10 of the cable. `laid` is
  // priced there too but not used, which leaves a second line for merges and for the other screen.
  // Both forms are opened on the same saved version.
  function opened() {
    const play = screens();
    const [house, cable, wire] = [play.object(), play.material(), play.material({name: 'Провод'})];
    const [cutting, laying] = [play.workType('Штроба'), play.workType('Прокладка')];
    const [cut, laid] = [play.priced(house, 100, cutting), play.priced(house, 200, laying)];
    const id = play.work(house, cut, {
      items: [{object_work_id: cut, qty: 5}],
      writeoffs: [{material_id: cable, qty: 10}],
    });
    const form = play.output({editId: id});
    const elsewhere = play.output({editId: id});
    /** Of the one output there is. */
    const booked = () => {
      // Looks the output up in the list instead of by `id`, because an update leaves the old id
      // unanswered. That there are no others also proves that an edit has replaced the output and
      // not added a second one.
      const [output, ...others] = listOutputs(play.db);
      expect(others).toEqual([]);
      const {items, writeoffs, output: row} = getOutputForEdit(play.db, output!.id)!;
      return {
        note: row.note,
        works: items.map(item => [item.object_work_id, item.qty]),
        used: writeoffs.map(writeoff => [writeoff.material_id, writeoff.qty]),
      };
    };
    return {...play, house, cable, wire, cutting, laying, cut, laid, id, form, elsewhere, booked};
  }

  it('keeps the write-off of a material that was merged away', () => {
    const {db, deps, cable, wire, cut, form, booked} = opened();
    form.typeEntry({note: 'этаж 2'});
    // The first id is the material that remains, the second the one that goes into it. Only the
    // note was typed, so the 10 of the cable must reach the wire from the saved output.
    mergeMaterials(db, wire, cable, deps);
    form.comeBack();
    form.save();
    expect(booked()).toEqual({note: 'этаж 2', works: [[cut, 5]], used: [[wire, 10]]});
  });

  it('keeps what was typed for a material and a work that were merged away', () => {
    const {db, deps, cable, wire, cutting, laying, cut, laid, form, booked} = opened();
    // Both values are typed under ids that the merges below do away with. They have to be carried
    // to the surviving ids: 7 from `cut` to `laid`, 12 from the cable to the wire.
    form.typeEntry({qty: {[cut]: '7'}, wo: {[cable]: '12'}});
    mergeMaterials(db, wire, cable, deps);
    mergeWorkTypes(db, laying, cutting, deps);
    form.comeBack();
    form.save();
    expect(booked()).toMatchObject({works: [[laid, 7]], used: [[wire, 12]]});
  });

  it('goes on with the version that another screen has saved, and writes its own changes only', () => {
    const {cable, cut, laid, form, elsewhere, booked} = opened();
    form.typeEntry({wo: {[cable]: '12'}});
    elsewhere.typeEntry({note: 'этаж 2', qty: {[cut]: '5', [laid]: '3'}});
    elsewhere.save();
    form.comeBack();
    form.save();
    // Each screen's part is in the result: the note and the 3 of `laid` from the other one, the 12
    // of the cable from this one. The form's old empty note must not overwrite the newer note. The
    // order of the works is compared as well.
    expect(booked()).toEqual({
      note: 'этаж 2',
      works: [
        [laid, 3],
        [cut, 5],
      ],
      used: [[cable, 12]],
    });
  });

  it('writes off the typed quantity, though another screen has left the material out', () => {
    const {db, deps, cable, cutting, form, elsewhere, booked} = opened();
    // For the 5 units of work this norm asks for 15 of the cable. The 12 at the end can therefore
    // come neither from the norm nor from the 10 saved at first, only from what was typed.
    upsertNorm(db, {work_type_id: cutting, material_id: cable, qty_per_unit: 3}, deps);
    form.typeEntry({wo: {[cable]: '12'}});
    elsewhere.typeEntry({woOff: {[cable]: true}});
    elsewhere.save();
    expect(booked().used).toEqual([]);
    form.comeBack();
    form.save();
    expect(booked().used).toEqual([[cable, 12]]);
  });

  it('takes a typed volume along to wherever another screen moves it', () => {
    const {db, deps, object, house, cut, cutting, priced, form, elsewhere, booked} = opened();
    const garage = object('Гараж');
    const there = priced(garage, 100, cutting);
    // The other screen comes back first, so that the plan is made from the items as they are saved
    // now. On the second call that is the output already moved to the garage.
    const moveTo = (place: string, name: string) => {
      const {fields, opened: record} = elsewhere.comeBack();
      const plan = planOutputMove(db, record.saved!.items, place);
      elsewhere.type(movedOutput(fields, {id: place, name}, plan));
      elsewhere.save();
    };
    form.typeEntry({qty: {[cut]: '7'}});
    moveTo(garage, 'Гараж');
    form.comeBack();
    const again = form.entry().qty;
    // The 7 is still unsaved; it has moved from the line of the house to the line for the same
    // work at the garage.
    expect(again).toEqual({[there]: '7'});
    moveTo(house, 'Дом');
    // The work leaves the price list of the house after the output has come back to it. An output
    // that already holds the work can still be saved with it, unlike the new output further up,
    // which is refused.
    removeObjectWork(db, cut, deps);
    form.comeBack();
    form.save();
    expect(booked().works).toEqual([[cut, 7]]);
  });

  it.each(['before', 'after'])(
    'writes a material off once, where it counts for another only %s the other screen',
    when => {
      const {db, deps, cable, wire, cutting, form, elsewhere, booked} = opened();
      // The norm asks for 10 m of the wire, in the place of which the cable was taken.
      upsertNorm(db, {work_type_id: cutting, material_id: wire, qty_per_unit: 2}, deps);
      // At 10, exactly what the norm asks for, the cable counts as taken in place of the wire; at
      // 11 it is a line of its own. The two orders make the other screen cross that border in both
      // directions while 12 is being typed here.
      const [first, then] = when === 'before' ? ['10', '11'] : ['11', '10'];
      // The same cable stands under one of two keys. While it replaces the wire, its quantity is
      // kept under the wire, the material of the norm; otherwise it is kept under its own id.
      const line = (open: typeof form) => (cable in open.entry().wo ? cable : wire);
      const save = (open: typeof form, text: string) => {
        open.comeBack();
        open.typeEntry({wo: {[line(open)]: text}});
        open.save();
      };
      save(elsewhere, first);
      form.comeBack();
      form.typeEntry({wo: {[line(form)]: '12'}});
      save(elsewhere, then);
      form.comeBack();
      form.save();
      // The 12 was typed under one key and the saved line now stands under the other. Were they
      // not matched, the books would get two write-offs for one material.
      expect(booked().used).toEqual([[cable, 12]]);
    },
  );

  it('takes another material as typed, though the other screen has given the first a line of its own', () => {
    const {db, deps, material, cable, wire, cutting, form, elsewhere, booked} = opened();
    const pipe = material({name: 'Труба'});
    upsertNorm(db, {work_type_id: cutting, material_id: wire, qty_per_unit: 2}, deps);
    form.comeBack();
    // The cable was written off before there was a norm. Its 10 equals 2 for each of 5 units, so
    // on coming back it is shown as the replacement for the wire.
    expect(form.entry().woSwap).toEqual({[wire]: cable});
    form.typeEntry({woSwap: {[wire]: pipe}});
    elsewhere.comeBack();
    // Raises the quantity under the wire's key, which books 11 of the cable and so ends its role
    // as a replacement. The form's choice of the pipe must still find that line: the result is 11
    // of the pipe and no cable beside it.
    elsewhere.typeEntry({wo: {[wire]: '11'}});
    elsewhere.save();
    form.comeBack();
    form.save();
    expect(booked().used).toEqual([[pipe, 11]]);
  });

  it('drops a planned move once the works have changed', () => {
    const {house, object, cut, form, elsewhere} = opened();
    const garage = object('Гараж');
    // A move planned but not saved, with 'there' as a made-up line at the garage. It was planned
    // for the old volumes, so when the other screen saves 8, the object, the plan and the line
    // typed for it all fall back to what is booked.
    form.type({objectId: garage, move: {plan: [], works: ['there'], note: ''}});
    form.typeEntry({qty: {there: '5'}});
    elsewhere.typeEntry({qty: {[cut]: '8'}});
    elsewhere.save();
    const {fields} = form.comeBack();
    expect(fields).toMatchObject({objectId: house, move: null, entry: {qty: {[cut]: '8'}}});
    expect(fields.entry.qty).not.toHaveProperty('there');
  });

  it('is gone once it is deleted, and goes on once it is back', () => {
    const {db, deps, id, form, booked} = opened();
    form.typeEntry({note: 'этаж 2'});
    deleteOutput(db, id, deps);
    expect(form.comeBack().isGone).toBe(true);
    expectRefused(db, () => form.save(), 'Выработка уже удалена');
    restoreFromTrash(db, listTrash(db, deps)[0]!.id, deps);
    // The note was typed before the deletion and must last through a comeBack that found nothing,
    // since the save below still writes it.
    expect(form.comeBack().isGone).toBe(false);
    form.save();
    expect(booked().note).toBe('этаж 2');
  });

  it('is refused where it was replaced and no screen looked again', () => {
    const {db, deps, house, cut, id, form} = opened();
    const items = [{object_work_id: cut, qty: 6}];
    const input = {object_id: house, work_date: TODAY, items, writeoffs: []};
    // Changes the books directly, so neither form has a chance to follow. The update puts a new
    // version in place of the old one, and saving against the old id meets the same refusal as
    // after a deletion.
    updateOutput(db, id, input, deps);
    expectRefused(db, () => form.save(), 'Выработка уже удалена');
  });
});

describe('a purchase', () => {
  it('keeps each typed field with its line, wherever the line stands by now', () => {
    const {db, deps, material, buy, purchase} = screens();
    const [cable, pipe] = [material(), material({name: 'Труба'})];
    const editId = buy(cable, 5, 1000, null, {
      items: [
        {material_id: cable, qty: 5, price: 1000},
        {material_id: pipe, qty: 2, price: 5000},
      ],
    });
    deps.at(`${TODAY}T10:00:00.000Z`);
    const [form, elsewhere] = [purchase({editId}), purchase({editId})];
    form.typeLine(1, {price: '60'});
    const [, second] = elsewhere.state().fields.lines;
    // The other screen drops the cable line, so the pipe moves from the second place to the first.
    // The price typed at index 1 has to follow the line itself, not the position.
    elsewhere.type({lines: [{...second!, qty: '3'}], supplier: 'База'});
    elsewhere.save();
    expect(form.comeBack().fields.supplier).toBe('База');
    expect(form.lines()).toEqual([[pipe, '3', '60']]);
    form.save();
    // 3 at a typed 60 make 180, which is booked in hundredths as 18 000.
    expect(livePurchases(db)).toMatchObject([{total: 18_000, supplier: 'База'}]);
  });

  it.each([
    ['deleted', deletePurchase],
    [
      'split in two',
      (db, id, deps) => {
        // The purchase is read just to learn the id of one of its items. One of the two lines is
        // split off, so each part keeps something.
        const {items} = readPurchase(db, {editId: id})(TODAY, null)!.edited!;
        splitPurchase(db, id, [items[0]!.id], 'house', deps);
      },
    ],
  ] satisfies [string, typeof deletePurchase][])('is gone once it is %s', (_, change) => {
    const {db, deps, object, material, buy, purchase} = screens();
    // A fixed id, because the changes in the table get no more than the books, the purchase and
    // the deps, and the split has to name an object.
    object('house', {id: 'house'});
    const line = () => ({material_id: material(), qty: 1, price: 100});
    const editId = buy(material(), 1, 1, null, {items: [line(), line()]});
    const form = purchase({editId});
    change(db, editId, deps);
    expect(form.comeBack().isGone).toBe(true);
  });

  it('of the buy list is made once', () => {
    const {db, deps, material, purchase} = screens();
    const item = {name: '', material_id: material(), qty: 7, who: 'self' as const};
    const buyId = addBuyItem(db, item, deps);
    const [form, elsewhere] = [purchase({buyId}), purchase({buyId})];
    for (const each of [form, elsewhere]) each.typeLine(0, {price: '10'});
    // Buys all 7, so nothing is left of the wish. The second form is refused on saving, and on
    // coming back it shows the same sentence as a doubt.
    elsewhere.save();
    expectRefused(db, () => form.save(), 'Эта позиция уже куплена или убрана из списка');
    expect(form.comeBack().opened.doubt).toBe('Эта позиция уже куплена или убрана из списка');
  });

  it('of the buy list is doubted once another form has bought a part', () => {
    const {db, deps, material, purchase} = screens();
    const item = {name: '', material_id: material(), qty: 7, who: 'self' as const};
    const buyId = addBuyItem(db, item, deps);
    const [form, elsewhere] = [purchase({buyId}), purchase({buyId})];
    for (const each of [form, elsewhere]) each.typeLine(0, {qty: '5', price: '10'});
    elsewhere.save();
    // The purchase of 5 leaves 2 of the 7, less than the 5 typed here. The second round checks
    // that the doubt stays once the form has already taken in the new state.
    for (const _ of ['once', 'again']) {
      expect(form.comeBack().opened.doubt).toBe('В списке покупок этой позиции осталось меньше');
    }
  });

  it.each<[string, (db: Database, buyId: string, deps: ServiceDeps) => void]>([
    ['ticked off', (db, id, deps) => setBuyDone(db, id, true, deps)],
    ['taken off the list', deleteBuyItem],
  ])('goes on when the wish that it grew from is %s', (_, close) => {
    const {db, deps, object, material, purchase} = screens();
    const [house, cable] = [object(), material()];
    const wish = {name: '', material_id: cable, qty: 7, object_id: house, who: 'self' as const};
    const buyId = addBuyItem(db, wish, deps);
    const form = purchase({buyId});
    form.typeLine(0, {price: '10'});
    close(db, buyId, deps);
    // Comes back twice, since the first time already finds the wish closed. The material, quantity
    // and object that came from it must still be there the next time, when the form has only its
    // own state to go on.
    form.comeBack();
    expect(form.comeBack().fields.place).toBe(house);
    expect(form.lines()).toEqual([[cable, '7', '10']]);
    form.save();
    expect(livePurchases(db)).toMatchObject([{total: 7000, object_id: house}]);
  });

  it('goes on without the photos of a receipt that was discarded while its lines were typed', () => {
    const {db, deps, material, purchase} = screens();
    const receipt = {kind: 'receipt', object_id: null, ctx: {}} as const;
    const jobId = enqueueJob(db, {payload_uri: 'receipt.jpg', context: receipt}, deps);
    const form = purchase({jobId});
    const line = [material(), '5', '10'];
    form.type({lines: [{key: 0, material_id: line[0]!, qty: '5', price: '10'}]});
    // Both photos are in the typed field, yet only the receipt's own goes when its job is
    // discarded. The one that the user added stays, and so do the lines.
    form.type({photos: ['receipt.jpg', 'own.jpg']});
    discardJob(db, jobId, deps);
    expect(form.comeBack().fields.photos).toEqual(['own.jpg']);
    expect(form.lines()).toEqual([line]);
    form.save();
    expect(livePurchases(db)).toMatchObject([{total: 5000}]);
  });

  it('spends nothing on a deleted object, and keeps what was typed for another', () => {
    const {db, deps, object, material, purchase} = screens();
    const [house, cable] = [object(), material()];
    const form = purchase({objectId: house});
    form.type({lines: [{key: 0, material_id: cable, qty: '7', price: '10'}]});
    deleteObject(db, house, deps);
    expectRefused(db, () => form.save(), 'Объект не найден или удалён');
    // The deleted object remains in the field and is not quietly cleared. The purchase can be
    // saved only after the place has been changed, here to none, so the 7000 is booked without an
    // object.
    expect(form.comeBack().fields.place).toBe(house);
    form.type({place: null});
    form.save();
    expect(listCashOps(db)).toMatchObject([{amount: 7000, object_id: null}]);
  });
});

it('what the assistant proposes to write off follows its material, its object and the day', () => {
  const {db, deps, object, material, form} = screens();
  const [house, cable, wire] = [object(), material(), material({name: 'Провод'})];
  const lines = ['Кабель', 'Провод'].map(name => ({name, qty: 5, unit: 'м'}));
  const proposal = proposeWriteoff(db, {object_id: house, lines}, 'p');
  const [open, untouched] = [form(readProposed(db, proposal)), form(readProposed(db, proposal))];
  // Index 0 is falsy, so the first line gets '7' and the second keeps its 5. This form counts as
  // typed into from here on, while `untouched` does not.
  const typed = open.state().fields.lines.map((line, key) => (key ? line : {...line, qty: '7'}));
  open.type({lines: typed});
  mergeMaterials(db, wire, cable, deps);
  deleteObject(db, house, deps);
  // A form that has followed the changes and one opened afterwards must agree: both lines on the
  // remaining wire, still as two lines, and no place. Both show the 10th, the first because it was
  // typed into, the other because it opens on TODAY.
  for (const {lines: now, place, date} of [
    open.comeBack('2026-03-11').fields,
    form(readProposed(db, proposal)).state().fields,
  ]) {
    expect(now.map(line => line.material_id)).toEqual([wire, wire]);
    expect([place, date]).toEqual([undefined, '10.03.2026']);
  }
  expect(open.state().fields.lines.map(line => line.qty)).toEqual(['7', '5']);
  expect(untouched.comeBack('2026-03-11').fields.date).toBe('11.03.2026');
});
