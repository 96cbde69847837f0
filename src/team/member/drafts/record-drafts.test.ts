/*
 * Checks how saves, edits, deletions and restores of a member's records become request drafts for
 * the owner, and which of them are refused. A test opens its own books, acts through helpers such
 * as `work`, `buy` and `edit`, then reads the stored rows or `listDrafts`. `sent` puts a revision
 * into a chosen status in place of a real exchange with the owner. An edit or a restore gives the
 * ledger record a new id, so the next step must use the id that was returned, while the request
 * keeps the first id as `record_id` and follows the new one in `local_id`.
 */
import {describe, expect, it, test} from 'vitest';
import {stamp} from '#/db/deps';
import {objectWorks, workTypes} from '#/db/schema/ledger';
import {reports} from '#/db/schema/records';
import {brigadeMaterials, brigadeReports, teamDrafts} from '#/db/schema/team';
import {deletePurchase, getPurchaseForEdit, updatePurchase} from '#/ledger/buying/purchase-edits';
import {ACCEPTED, IN_ACCEPTED_REPORT, IN_REPORT} from '#/ledger/crews/guards';
import {setMemberProposalsEnabled} from '#/ledger/crews/proposals';
import {
  brigadeMarkText,
  brigadeRecordChipState,
  brigadeRecordMark,
  brigadeRecordMarks,
} from '#/ledger/crews/record-status';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {deleteWriteoff, updateWriteoff} from '#/ledger/stock/writeoff-edits';
import {uuid5} from '#/sync/name-ids';
import {setMemberHandoversEnabled} from '#/team/member/membership';
import {expectRefused} from '../../../../tests/books/books';
import {
  CHASING,
  HOUSE,
  offered,
  offeredWork,
  openMemberBooks,
  ownerId,
  SPACE,
} from '../../../../tests/team/member-books';
import {OUT_OF_BOUNDS} from './command';
import type {DraftStatus} from './draft-format';
import {listDrafts} from './free-drafts';

type Books = ReturnType<typeof openMemberBooks>;

/**
 * The local id of an offered work is derived from the owner's space and his id for the work, so a
 * test can name it without a query.
 */
const chasing = uuid5(SPACE, CHASING.id);
const times = <T>(count: number, make: (n: number) => T) =>
  Array.from({length: count}, (_, n) => make(n));
const photos = (count: number) => times(count, n => `file:///photos/${n}.jpg`);
/**
 * Relies on `listDrafts` putting the latest draft first.
 */
const newest = ({db}: Books) => listDrafts(db)[0]!;
/**
 * Here revision 1 comes before revision 2, the reverse of `listDrafts`, which matters when
 * statuses are compared as a list.
 */
const statuses = ({rows}: Books) => rows().map(row => row.status);

/**
 * Writes a work straight into the ledger with no link to one of the owner's, which is what makes
 * it a proposal. The spaces around the name are deliberate: the request must carry it trimmed. At
 * the default price of 0 the proposal line has no price at all.
 */
function propose({db, deps, site}: Books, price = 0): string {
  const type = {...stamp(deps), name: ' Демонтаж ', unit: 'м' as const, default_price: price};
  const line = {...stamp(deps), object_id: site, work_type_id: type.id, price};
  db.insert(workTypes).values(type).run();
  db.insert(objectWorks).values(line).run();
  return line.id;
}

describe('the request of', () => {
  it("an output names the owner's works once each, its material and its files", () => {
    const books = openMemberBooks();
    const cable = books.material();
    books.buy(cable, 10, 50_00, books.site);
    // The work is entered twice and must leave as one line of 2.5 + 1.25 = 3.75. The cable is
    // written off as 0.1 and 0.2, whose plain sum in floating point is 0.30000000000000004, so the
    // expected 0.3 also proves the rounding.
    const id = books.work(0, {
      items: [2.5, 1.25].map(qty => ({object_work_id: chasing, qty})),
      writeoffs: [0.1, 0.2].map(qty => ({material_id: cable, qty})),
      photo_uris: ['content://elsewhere', 'file:///photos/a.PNG'],
      note: 'Кухня',
    });
    // Ids are names hashed in a chain: record to revision, revision to draft and files. The same
    // save therefore gives the same ids whenever it is repeated.
    const request_id = uuid5(id, 'rev:1');
    expect(newest(books)).toMatchObject({
      ...{id: uuid5(request_id, 'draft'), request_id, record_id: id, local_id: id, rev: 1},
      ...{account: 7, space: SPACE, object_id: HOUSE, kind: 'work', status: 'draft'},
    });
    const file = {uri: 'file:///photos/a.PNG', name: 'a.PNG', mime: 'image/png', uploaded: false};
    expect(newest(books).body).toEqual({
      ...{date: '2026-03-10', note: 'Кухня', object_name: 'Дом', space_name: 'Петров'},
      ...{customer: false, attempted: false, paid_by: 'owner'},
      items: [{ref: CHASING.id, qty: 3.75, label: 'Штроба'}],
      materials: [{name: 'Кабель', unit: 'м', qty: 0.3}],
      files: [{...file, file_id: uuid5(request_id, 'file:0')}],
    });
  });

  it("an output proposes the member's own work, where that is allowed", () => {
    const books = openMemberBooks();
    const {db, deps} = books;
    // The same lines are refused first and saved later, so the setting alone decides the outcome.
    const items = [{object_work_id: propose(books, 70_00), qty: 2}];
    const refusal =
      'Работа не из прайса заказчика: предложить её пока нельзя - уберите строку или впишите в примечание';
    expectRefused(db, () => books.work(0, {items}), refusal);
    setMemberProposalsEnabled(db, true, deps);
    books.work(0, {items});
    expect(newest(books).body).toMatchObject({
      items: [],
      proposals: [{id: items[0]!.object_work_id, name: 'Демонтаж', qty: 2, price: 70_00}],
    });
  });

  it('a purchase has the prices that the member paid', () => {
    const books = openMemberBooks();
    const input = {supplier: 'База', photo_uri: 'file:///receipts/bill.pdf'};
    books.buy(books.material(), 10, 50_00, books.site, input);
    expect(newest(books)).toMatchObject({
      kind: 'purchase',
      body: {
        ...{note: 'База', paid_by: 'member', files: [{mime: 'application/pdf'}]},
        items: [{ref: null, name: 'Кабель', unit: 'м', qty: 10, price: 50_00}],
      },
    });
  });

  // A purchase without an object makes no request. Moving it to the site replaces a record that
  // has no revisions, so numbering starts at 1 under the moved record's own id, with the body that
  // a direct purchase gets. Deleting it removes the unsent draft, and the row of the first
  // purchase is all that remains.
  it('a purchase that went to the warehouse first is that of a new one', () => {
    const books = openMemberBooks();
    const {db, deps, buy, site} = books;
    const cable = books.material();
    buy(cable, 10, 50_00, site);
    const {body} = newest(books);
    const id = buy(cable, 10, 50_00);
    deps.at('2026-03-10T12:00:00.000Z');
    const {purchase, items} = getPurchaseForEdit(db, id)!;
    const moved = updatePurchase(db, id, {...purchase, items, object_id: site}, deps);
    expect(newest(books)).toMatchObject({record_id: moved, rev: 1, status: 'draft', body});
    deletePurchase(db, moved, deps);
    expect(books.rows()).toHaveLength(1);
  });

  const own = {ref: null, name: 'Кабель', unit: 'м', label: 'Кабель'};
  const given = {ref: ownerId(9), given: true, label: 'Кабель'};
  // Of the 5 written off, 3 are the customer's. With handovers on and the material linked in this
  // space, they split into 3 given and 2 own. With handovers off, or the link in another space,
  // there is no `ref`, and all 5 count as the member's own.
  test.each([
    [true, SPACE, [3, 2], [given, own]],
    [false, SPACE, [5], [own]],
    [true, ownerId(8), [5], [own]],
  ])('a write-off tells what was handed over: %s, %s', (handovers, space, quantities, lines) => {
    const books = openMemberBooks();
    const {db, deps, site} = books;
    const material_id = books.material();
    books.buy(material_id, 10, 50_00, site);
    books.buy(material_id, 3, 0, site, {is_customer_supplied: true}, true);
    db.insert(brigadeMaterials)
      .values({material_id, space, remote_id: given.ref, name: 'Кабель', unit: 'м'})
      .run();
    setMemberHandoversEnabled(db, handovers);
    // Late evening in UTC is already the next day in the books, so the date expected below is the
    // 11th: the day must not be cut out of the UTC timestamp.
    deps.at('2026-03-10T22:30:00.000Z');
    createManualWriteoff(db, {material_id, object_id: site, qty: 5}, deps);
    const {date, items} = newest(books).body;
    expect(items).toEqual(lines.map((line, n) => ({...line, qty: quantities[n]})));
    expect(date).toBe('2026-03-11');
  });
});

// Each entry prepares its books and returns only the last save as a function, so that the setup
// runs before `expectRefused` and just that save is expected to fail.
test.each<[string, (books: Books) => () => unknown]>([
  [
    'Заказчику уходит до 30 работ в одной записи - разделите выработку',
    ({mirror, work}) => {
      const works = times(31, n => offeredWork(n, `Работа ${n}`, 100));
      mirror([offered(works)]);
      // This save also has too many photos and quantities out of bounds. The refusal about works
      // must win, which pins the order of the checks.
      const items = works.map(({id}) => ({object_work_id: uuid5(SPACE, id), qty: 2e6}));
      return () => work(0, {items, photo_uris: photos(11)});
    },
  ],
  [
    'Предложить можно до 10 работ в одной записи - разделите выработку',
    books => {
      setMemberProposalsEnabled(books.db, true, books.deps);
      const items = times(11, () => ({object_work_id: propose(books), qty: 1}));
      return () => books.work(0, {items});
    },
  ],
  [
    'Заказчику уходит до 30 материалов в одной выработке - разделите её',
    ({material, buy, site, work}) => {
      // The names have to differ: `materialLines` adds up lines with the same name and unit, so 31
      // equal ones would become a single line.
      const writeoffs = times(31, n => ({material_id: material({name: `№${n}`}), qty: 1}));
      for (const {material_id} of writeoffs) buy(material_id, 1, 100, site);
      return () => work(1, {writeoffs});
    },
  ],
  [
    'Заказчику уходит до 30 позиций в одной закупке - разделите её',
    ({material, buy, site}) => {
      const material_id = material();
      // Unlike written-off materials, purchase lines are not merged, so one material repeated 31
      // times counts as 31.
      const items = times(31, () => ({material_id, qty: 1, price: 100}));
      return () => buy(material_id, 1, 100, site, {items});
    },
  ],
  ['Заказчику уходит до 10 фото на запись', b => () => b.work(2e6, {photo_uris: photos(11)})],
  [OUT_OF_BOUNDS, b => () => b.work(1_000_001)],
  [OUT_OF_BOUNDS, b => b.buy.bind(null, b.material(), 1, 1_000_000_01, b.site)],
  [
    OUT_OF_BOUNDS,
    books => {
      setMemberProposalsEnabled(books.db, true, books.deps);
      const items = [{object_work_id: propose(books, 1_000_000_01), qty: 1}];
      return () => books.work(0, {items});
    },
  ],
])('a save is refused whole with "%s"', (refusal, prepare) => {
  const books = openMemberBooks();
  expectRefused(books.db, prepare(books), refusal);
});

describe('revisions', () => {
  // While nothing was sent, the edit keeps the revision and its `request_id` and changes only the
  // body and `local_id`. The deletion then leaves no row behind.
  it('are rewritten in place, and go with the record, until a send has started', () => {
    const books = openMemberBooks();
    const id = books.work(10);
    const {request_id} = newest(books);
    const edited = books.edit(id, 12);
    expect(listDrafts(books.db)).toMatchObject([
      {request_id, record_id: id, local_id: edited, body: {items: [{qty: 12}]}},
    ]);
    books.remove(edited);
    expect(books.rows()).toEqual([]);
  });

  // The first edit adds revision 2 and withdraws revision 1 if it may still be waiting; the second
  // rewrites revision 2, which is unsent. A "draft" that was already attempted may have reached
  // the owner, so it is cancelled like a pending one. Settled statuses stay as they are.
  test.each<[DraftStatus, DraftStatus]>([
    ['draft', 'cancelling'],
    ['pending', 'cancelling'],
    ['cancelling', 'cancelling'],
    ['rejected', 'rejected'],
    ['cancelled', 'cancelled'],
  ])('one that was sent and is "%s" is left "%s" by edits and by a deletion', (status, left) => {
    const books = openMemberBooks();
    const id = books.work(10);
    books.sent(1, status);
    const local_id = books.edit(books.edit(id, 11), 12);
    expect(listDrafts(books.db)).toMatchObject([
      {rev: 2, request_id: uuid5(id, 'rev:2'), status: 'draft', body: {items: [{qty: 12}]}},
      {rev: 1, status: left, local_id, body: {items: [{qty: 10}]}},
    ]);
    // Now both revisions count as sent, so the deletion may not remove either row and can only
    // withdraw them.
    books.sent(2, status);
    books.remove(local_id);
    expect(statuses(books)).toEqual([left, left]);
  });

  test.each(['edit', 'remove'] as const)('an earlier one that waits again goes at %s', action => {
    const books = openMemberBooks();
    const id = books.work(10);
    books.sent(1, 'pending');
    const edited = books.edit(id, 12);
    // Puts revision 1 back to waiting while revision 2 is still unsent, as happens when an
    // acceptance is undone. Withdrawing the latest revision alone would leave the old request
    // open.
    books.sent(1, 'pending');
    books[action](edited, 13);
    expect(statuses(books)).toEqual(action === 'edit' ? ['cancelling', 'draft'] : ['cancelling']);
  });

  it("are closed by an acceptance to all but the owner's version", () => {
    const books = openMemberBooks();
    const first = books.work(10);
    books.sent(1, 'pending');
    const id = books.edit(first, 12);
    // The accepted revision is the earlier one. The unsent revision 2 above it does not reopen the
    // record for the member.
    books.sent(1, 'applied');
    expectRefused(books.db, () => books.edit(id, 13), ACCEPTED);
    expectRefused(books.db, () => books.remove(id), ACCEPTED);
    const before = books.rows();
    // The owner's version passes: `saved` moves the revisions to the new local id and returns
    // before the check for revisions that are closed. Nothing else in the rows may change.
    const local_id = books.edit(id, 9, {}, true);
    expect(books.rows()).toEqual(before.map(row => ({...row, local_id})));
  });

  test.each([
    ['submitted', IN_REPORT],
    ['accepted', IN_ACCEPTED_REPORT],
  ])('are closed by a report that is %s', (status, refusal) => {
    const books = openMemberBooks();
    const {db, deps, site: object_id} = books;
    const [id, other] = [books.work(10), books.work(5)];
    const period = {object_id, period_from: '2026-03-01', period_to: '2026-03-10'};
    const report = {...stamp(deps), ...period, total_fact: 0, total_billed: 0};
    db.insert(reports).values(report).run();
    // Only the first output's request is listed in the report. The other has the same object and
    // period and can still be removed, so it is the listed id that closes a record, not the dates.
    const request_ids = JSON.stringify([uuid5(id, 'rev:1')]);
    const owner = {account: 7, space: SPACE, owner_object_id: HOUSE};
    db.insert(brigadeReports)
      .values({...stamp(deps), ...period, ...owner, report_id: report.id, request_ids, status})
      .run();
    expectRefused(db, () => books.edit(id, 12), refusal);
    books.remove(other);
  });

  it('follow a purchase and a write-off through edits and the trash', () => {
    const books = openMemberBooks();
    const {db, deps, site: object_id} = books;
    const material_id = books.material();
    const bought = books.buy(material_id, 10, 50_00, object_id);
    books.sent(1, 'pending');
    deletePurchase(db, bought, deps);
    const restored = books.restoreLast();
    expect(newest(books)).toMatchObject({record_id: bought, rev: 2, local_id: restored});

    const written = createManualWriteoff(db, {material_id, object_id, qty: 2}, deps);
    books.sent(1, 'pending');
    // The update adds revision 2 and the deletion removes it unsent. After the restore, the next
    // number after the surviving revision 1 is 2 again, hence the same `request_id`.
    deleteWriteoff(db, updateWriteoff(db, written, {material_id, object_id, qty: 3}, deps), deps);
    const local_id = books.restoreLast();
    expect(listDrafts(db).filter(({kind}) => kind === 'writeoff')).toMatchObject([
      {record_id: written, local_id, rev: 2, status: 'draft', body: {items: [{qty: 3}]}},
      {record_id: written, local_id, rev: 1, status: 'cancelling'},
    ]);
  });
});

test.each<[DraftStatus | null, string, string]>([
  [null, 'draft', 'Заказчику: ещё не отправлено'],
  ['draft', 'sent', 'Заказчику: отправлено'],
  ['approved', 'accepted', 'Заказчику: принято'],
  ['rejected', 'rejected', 'Заказчику: отклонено - Не тот этаж'],
])('a record whose request is %s is marked "%s"', (status, mark, text) => {
  const {db, work, sent} = openMemberBooks();
  const id = work(10);
  if (status) sent(1, status);
  // Every row gets both texts whatever its status: the reason may show only on a rejected request,
  // while the error is appended to each mark.
  db.update(teamDrafts).set({reject_reason: 'Не тот этаж', error: 'Нет доступа'}).run();
  expect(brigadeRecordMarks(db, 'outputs', [id, 'other'])).toEqual(new Map([[id, mark]]));
  expect(brigadeMarkText(brigadeRecordMark(db, 'outputs', id)!)).toBe(
    `${text} · не отправлено: Нет доступа`,
  );
});

// A body that cannot be parsed counts as attempted. In one that can, each unsound field falls back
// on its own, so `owner_rev` survives beside a bad `fixed_at`. `not_repaid` needs a member who
// paid, `given_only` terms and a refused consent together.
test.each([
  ['{', {attempted: true, owner_rev: 0, unaccept_phase: null}],
  [
    '{"srv":{"owner_rev":2,"unaccept_phase":"failed","unaccept_answer":"x","fix_failed":1,"fixed_at":5}}',
    {
      owner_rev: 2,
      unaccept_phase: 'failed',
      unaccept_answer: null,
      fix_failed: false,
      fixed_at: null,
    },
  ],
  [
    '{"paid_by":"member","srv":{"material_terms":"given_only","consent":false}}',
    {not_repaid: true},
  ],
  [
    '{"paid_by":"member","srv":{"material_terms":"given_only","consent":true}}',
    {not_repaid: false},
  ],
  ['{"paid_by":"owner","srv":{"material_terms":"given_only"}}', {not_repaid: false}],
  ['{"paid_by":"member"}', {not_repaid: false}],
])('the chip takes what is sound out of the body %s', (body, state) => {
  const {db, work} = openMemberBooks();
  const id = work(10);
  db.update(teamDrafts).set({body}).run();
  expect(brigadeRecordChipState(db, 'outputs', id)).toMatchObject(state);
});
