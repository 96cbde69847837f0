/*
 * Sends corrected versions of a member's outputs, purchases and write-offs through
 * applyOwnerVersion and checks both the rewritten record and its request row. The cases build on
 * openCorrected, which opens a fresh set of books and adds a correct helper. A case books a
 * record, marks it sent, at times edits or removes it, then calls correct, which returns the
 * rewritten record's new id, or null if there was nothing live to rewrite. Later assertions have
 * to use that new id, as the old one no longer resolves.
 */
import {describe, expect, it, test} from 'vitest';
import {getPurchaseForEdit} from '#/ledger/buying/purchase-edits';
import {proposedWorkIds, setMemberProposalsEnabled} from '#/ledger/crews/proposals';
import {brigadeRecordChipState} from '#/ledger/crews/record-status';
import {getOutputForEdit} from '#/ledger/output/output-edits';
import {listMaterials} from '#/ledger/stock/materials';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {getWriteoff} from '#/ledger/stock/writeoff-edits';
import {uuid5} from '#/sync/name-ids';
import {addProposedWork} from '#/team/proposals/propose';
import {expectRefused} from '../../../../tests/books/books';
import {tablesWrittenBy} from '../../../../tests/sqlite';
import {
  CHASING,
  openMemberBooks,
  ownerId,
  SPACE,
  WIRING,
} from '../../../../tests/team/member-books';
import {applyOwnerVersion, ownerVersionPending, seenOwnerReplace} from './owner-versions';
import type {OwnerVersion} from './rewrites';

const PHOTO = 'file:///documents/photos/wall.jpg';
const EIGHT_METRES = [{ref: CHASING.id, qty: 8}];

function openCorrected() {
  const books = openMemberBooks();
  const {db, deps, rows} = books;

  /** The owner's version of the record that was entered last. */
  function correct(changes: Partial<OwnerVersion>): string | null {
    // Takes the last row at revision 1, so a case with several records must book the one to be
    // corrected last. An unsent edit sits in a later revision and is not picked.
    const row = rows()
      .filter(({rev}) => rev === 1)
      .at(-1)!;
    // The defaults carry no lines, so correct({}) stands for a version with nothing in it, which
    // each kind of record refuses with its own message.
    const version: OwnerVersion = {status: 'pending', owner_rev: 1, date: null, lines: []};
    return applyOwnerVersion(db, row, {...version, ...changes}, deps);
  }

  const linesOf = (id: string) =>
    getOutputForEdit(db, id)!.items.map(item => [item.object_work_id, item.qty]);
  const chip = (id: string) => brigadeRecordChipState(db, 'outputs', id);
  return {...books, correct, linesOf, chip};
}

// Covers both halves of the rule: the status must still count, and owner_rev must exceed the seen
// one. A null or undefined revision is read as 0, so null against 1 is due while 0 against
// undefined is not. A rejected request is not due even at 5 against 2.
test.each([
  [null, 'pending', 1, true],
  [1, 'applied', 2, true],
  [2, 'approved', 2, false],
  [0, 'pending', undefined, false],
  [2, 'rejected', 5, false],
] as const)('seen %s, %s at %s: a version is due: %s', (seen, status, owner_rev, due) => {
  expect(ownerVersionPending(seen, {status, owner_rev})).toBe(due);
});

describe('an output', () => {
  it('takes the lines, day and note, and keeps its material, photos and source', () => {
    const {db, site, material, buy, at, work, sent, rows, correct, linesOf, chip} = openCorrected();
    const cable = material();
    buy(cable, 20, 50_00, site);
    const writeoffs = [{material_id: cable, qty: 5}];
    const id = work(10, {writeoffs, photo_uris: [PHOTO], source: 'voice_llm', note: 'Кухня'});
    sent(1, 'pending');
    // One quantity is a number and the other a string, since a version may hold either; both must
    // end up as numbers.
    const lines = [...EIGHT_METRES, {ref: WIRING.id, qty: '2.5'}];
    const newId = correct({lines, date: '2026-03-08', note: '', owner_rev: 2})!;

    expect(getOutputForEdit(db, id)).toBeNull();
    expect(getOutputForEdit(db, newId)).toMatchObject({
      output: {work_date: '2026-03-08', note: null, source: 'voice_llm', total: 432_00},
      writeoffs,
      photos: [PHOTO],
    });
    // The refs are the owner's ids. The works in the member's books have ids derived from the
    // space and that ref, so the lines have to be mapped rather than copied.
    expect(linesOf(newId)).toEqual([
      [uuid5(SPACE, CHASING.id), 8],
      [uuid5(SPACE, WIRING.id), 2.5],
    ]);
    // 20 bought less 5 used leaves 15. The version names no materials, so the same write-off is
    // booked again; 10 here would mean that the old one had not been undone.
    expect(at(cable, site)).toEqual([15, 0]);
    // The rewrite opens no new revision: the same row stays at 1 and now points to the new record,
    // which lets a further version find it.
    expect(rows().filter(row => row.kind === 'work')).toMatchObject([{rev: 1, local_id: newId}]);
    expect(chip(newId)).toMatchObject({status: 'pending', owner_rev: 2, replaced_at: null});
  });

  it('loses the edit that was not sent, and says so until the member has read it', async () => {
    const {db, deps, work, edit, sent, rows, total, correct, chip} = openCorrected();
    const id = work(10);
    sent(1, 'pending');
    edit(id, 12);
    correct({lines: EIGHT_METRES});
    // This second version finds no unsent edit to discard, yet it must carry over the replaced_at
    // set by the first, or the member would never learn that his 12 metres were dropped.
    const newId = correct({lines: EIGHT_METRES, owner_rev: 2})!;
    expect([rows().length, total(newId)]).toEqual([1, 432_00]);
    expect(chip(newId)).toMatchObject({status: 'pending', replaced_at: deps.now()});

    const read = () => seenOwnerReplace(db, rows()[0]!.request_id, deps.now());
    read();
    expect(chip(newId)).toMatchObject({owner_rev: 2, replaced_at: null});
    // Once replaced_at is cleared, a repeated read returns before it writes, so opening the record
    // again touches no table.
    expect(await tablesWrittenBy(db, read)).toEqual([]);
  });

  it('stays deleted, while its request goes on', () => {
    const {work, remove, sent, rows, correct} = openCorrected();
    const id = work(10);
    sent(1, 'pending');
    remove(id);
    expect(correct({lines: EIGHT_METRES, status: 'approved'})).toBeNull();
    expect(rows()).toMatchObject([{status: 'approved', local_id: id}]);
  });

  it('follows the fate of its proposed works, each of which goes once it is refused or used no more', () => {
    const {db, deps, site, work, sent, correct, linesOf} = openCorrected();
    setMemberProposalsEnabled(db, true, deps);
    const [open, rejected, accepted, shared] = ['Щит', 'Люстра', 'Бра', 'Звонок'].map(name =>
      addProposedWork(db, site, {name, unit: 'шт'}, deps),
    ) as [string, string, string, string];
    const done = (...works: string[]) =>
      work(1, {items: works.map(object_work_id => ({object_work_id, qty: 1}))});
    // Booked first, for two reasons: it gives the shared work a use outside the corrected output,
    // and it leaves the other output as the last row for correct to find.
    done(shared);
    done(open, rejected, accepted, shared);
    sent(1, 'pending');

    const proposal = {name: 'Работа', unit: 'шт', qty: 3};
    const newId = correct({
      lines: EIGHT_METRES,
      proposals: [
        {...proposal, id: open, status: 'open'},
        {...proposal, id: rejected, status: 'rejected'},
        {...proposal, id: accepted, status: 'accepted'},
        {...proposal, id: shared, status: 'accepted'},
      ],
    })!;
    // The accepted works are absent because the version's lines do not name them; an accepted
    // proposal is not entered from the proposals list. The open one takes its 3 from there.
    expect(linesOf(newId)).toEqual([
      [uuid5(SPACE, CHASING.id), 8],
      [open, 3],
    ]);
    // The accepted work that only the rewritten output used is retired with the refused one, while
    // the shared one survives through the first output.
    expect(proposedWorkIds(db, site)).toEqual(new Set([open, shared]));
  });
});

test('a purchase keeps its own material among namesakes, and makes a new one once', () => {
  const {db, site, material, buy, sent, correct} = openCorrected();
  // Differs from the next card by a second space, so both match the version's name once it is
  // normalised. The card at the same position in the old record decides between them.
  material({name: 'Кабель  ВВГ'});
  const cable = material({name: 'Кабель ВВГ'});
  buy(cable, 20, 50_00, site, {supplier: 'Петрович', photo_uris: [PHOTO]});
  sent(1, 'pending');
  // Sent twice on purpose: the first line adds the card, the second must find it, giving one
  // material with a stock of 2 + 2 = 4.
  const conduit = {name: 'Гофра', unit: 'м', qty: 2, price: 10_00};
  const newId = correct({lines: [{name: ' кабель ввг', unit: 'М', qty: 18}, conduit, conduit]})!;

  const made = listMaterials(db).filter(({name}) => name === 'Гофра');
  expect(made).toMatchObject([{stock_qty: 4}]);
  // The cable line names no price and keeps 50_00 from the old item: 18 × 50_00 + 2 × 2 × 10_00 =
  // 940_00.
  expect(getPurchaseForEdit(db, newId)).toMatchObject({
    purchase: {supplier: 'Петрович', doc_date: '2026-03-10', total: 940_00},
    items: [{material_id: cable, qty: 18, price: 50_00}, {}, {}],
    photos: [PHOTO],
  });
});

test('a write-off takes the sum of the lines and keeps its day', () => {
  const {db, deps, site, material, buy, at, sent, correct} = openCorrected();
  const material_id = material();
  buy(material_id, 20, 50_00, site);
  createManualWriteoff(db, {material_id, object_id: site, qty: 5, for_date: '2026-03-09'}, deps);
  sent(1, 'pending');
  expectRefused(db, () => correct({}), 'В версии заказчика нет количества');
  // In floating point 0.1 + 0.2 is slightly more than 0.3, so this needs the rounded sum. The date
  // sent along is ignored by the rewrite of a write-off.
  const newId = correct({date: '2026-03-01', lines: [{qty: 0.1}, {qty: '0.2'}]})!;
  expect(getWriteoff(db, newId)).toMatchObject({qty: 0.3, for_date: '2026-03-09'});
  // 20 - 0.3 = 19.7, which shows that the first 5 went back to stock.
  expect(at(material_id, site)).toEqual([19.7, 0]);
});

test('a version that can’t be written changes nothing', () => {
  const {db, site, material, buy, work, edit, sent, correct} = openCorrected();
  const id = work(10);
  sent(1, 'pending');
  edit(id, 12);
  expectRefused(
    db,
    () => correct({lines: [{ref: ownerId(999), qty: 1}]}),
    'В версии заказчика работа, которой нет в прайсе объекта - обновите объекты',
  );
  expectRefused(db, () => correct({}), 'В версии заказчика нет работ');
  // The purchase is now the last row at revision 1, so the same empty version meets the rule for
  // purchases.
  buy(material(), 20, 50_00, site);
  expectRefused(db, () => correct({}), 'В версии заказчика нет позиций');
});
