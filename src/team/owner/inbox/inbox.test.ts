/*
 * Follows crews' requests from the refresh that stores them to the rows, totals and day feed built
 * from them. Each test opens books of its own and makes requests with their factories. Tests of
 * waiting requests and of the feed must store them first, because those views read the database
 * and not the objects in hand.
 */
import {eq} from 'drizzle-orm';
import {describe, expect, test, vi} from 'vitest';
import {teamInbox} from '#/db/schema/team';
import {getObjectFeed} from '#/ledger/feeds/journal';
import {MAX_AMOUNT} from '#/ledger/limits';
import {updateWriteoff} from '#/ledger/stock/writeoff-edits';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {UPDATE_APP_TO_APPLY} from '#/server/formats/team/requests';
import {rememberApplyError} from '#/team/owner/apply/outcomes';
import {NO_STOCK_NOTE} from '#/team/owner/apply/request-terms';
import {AT, uuid} from '../../../../tests/server/team-replies';
import {tablesWrittenBy} from '../../../../tests/sqlite';
import {itemLine, openOwnerBooks, SPACE, storeFeed} from '../../../../tests/team/owner-books';
import {inboxRow} from './inbox-row';
import {inboxViews, refreshInbox} from './stored-requests';
import {pendingInbox, pendingTotal} from './waiting';

/**
 * An applied request with an open ask to undo it; adding unaccept_answer closes the ask.
 */
const ASKED = {status: 'applied', unaccept_requested_at: AT, unaccept_reason: 'Ошибся'} as const;
/**
 * The status is what tells a missing feed (404), which has a fallback, from a fault (503) that
 * must reach the caller.
 */
const failure = (status: number) => Object.assign(new Error('Отказ'), {status});

describe('a refresh', () => {
  test('keeps the first of two rows, drops those of another space, and writes only news', async () => {
    const {db, work} = openOwnerBooks();
    const [lost, first] = [work(), work()];
    await storeFeed(db, [lost]);
    // Moves the stored row to another space, so that the next refresh has something to drop.
    db.update(teamInbox).set({space: 'lost'}).where(eq(teamInbox.request_id, lost.id)).run();
    // Both entries share one id; the second differs in its note and must lose.
    const feed = [first, {...first, note: 'Старая'}];

    // Counts the entries read, duplicates included, though only one row is kept.
    expect(await storeFeed(db, feed)).toBe(2);

    expect(inboxViews(db)).toEqual([first]);
    expect(await tablesWrittenBy(db, () => storeFeed(db, feed))).toEqual([]);
  });

  test('reads ten pages at most; one that fails leaves the old copy; without a feed, two lists do', async () => {
    const {db, work} = openOwnerBooks();
    const [old, waiting, approved] = [work(), work(), work()];
    // Every page comes back full, so the feed never looks finished and only the page limit ends
    // the reading: 10 × 500 = 5000.
    const ownerFeed = vi.fn().mockResolvedValue(Array(500).fill(old));
    const lists = {
      requests: () => Promise.resolve([waiting]),
      toApply: () => Promise.resolve([approved]),
      allMemberReports: () => Promise.resolve([]),
    };
    const refresh = () => refreshInbox(db, {...lists, ownerFeed}, SPACE, AT);
    expect(await refresh()).toBe(5000);

    // The first page arrives and the second fails; a half-read feed must not replace the stored
    // copy.
    ownerFeed.mockResolvedValueOnce(Array(500).fill(waiting)).mockRejectedValueOnce(failure(503));
    await expect(refresh()).rejects.toThrow('Отказ');
    expect(inboxViews(db)).toEqual([old]);

    ownerFeed.mockRejectedValueOnce(failure(404));
    await refresh();
    expect(inboxViews(db)).toEqual([waiting, approved]);
  });
});

const CABLE = 'Кабель: 10\u00a0м';
const USED = {materials: [{name: 'Кабель', unit: 'м', qty: 2.5, ref: uuid(2)}]};
const GIVEN_ONLY = {material_terms: 'given_only'};

test.each<['work' | 'writeoff' | 'purchase', Partial<OwnerRequest>, number, string[]]>([
  ['work', {material_terms: 'member'}, 900_00, ['Штроба: 10\u00a0м']],
  [
    'work',
    {...USED, ...GIVEN_ONLY},
    900_00,
    [
      'Штроба: 10\u00a0м',
      'списано: Кабель 2,5\u00a0м · выдано вами',
      'только ваш материал: материал бригады в учёт не войдёт',
    ],
  ],
  [
    'work',
    {lines: [], proposals: [{id: uuid(3), name: 'Ниша', unit: 'шт', qty: 2, status: 'open'}]},
    0,
    ['предлагает «Ниша» шт, 2 - цену бригада не указала'],
  ],
  ['writeoff', {lines: [itemLine({name: null, unit: null})]}, 0, ['Позиция: 10']],
  ['writeoff', {lines: [itemLine({given: true})]}, 0, [`${CABLE} · выдано вами`]],
  ['purchase', {}, 600_00, [CABLE]],
  ['purchase', {customer: true, material_terms: 'member'}, 0, [CABLE, NO_STOCK_NOTE]],
  [
    'purchase',
    {material_terms: 'member'},
    0,
    [CABLE, 'материал за счёт бригады - в ваш учёт не войдёт'],
  ],
  [
    'purchase',
    GIVEN_ONLY,
    0,
    [CABLE, 'докупка бригады - компенсируется, только если вы согласитесь'],
  ],
  [
    'purchase',
    {...GIVEN_ONLY, consent: true},
    600_00,
    [CABLE, 'докупка бригады - вы согласились компенсировать'],
  ],
  ['purchase', {...GIVEN_ONLY, paid_by: 'owner'}, 0, [CABLE]],
  ['purchase', {record_entity: 'cash_ops'}, 0, [UPDATE_APP_TO_APPLY]],
])('the row of a %s %j', (kind, changes, amount, lines) => {
  // The kind is also the name of the factory in the books.
  expect(inboxRow(openOwnerBooks()[kind](changes))).toMatchObject({amount, lines});
});

test('what waits: all that is not in the books, and an ask that no record can show', async () => {
  const {db, work, purchase, apply, house} = openOwnerBooks();
  const [sent, stuck, booked, damaged] = [work({status: 'pending'}), purchase(), work(), work()];
  // Purchases on member terms stay out of the books, so no record can show the ask and the inbox
  // has to.
  const [asked, kept] = [1, 2].map(() => purchase({material_terms: 'member', ...ASKED}));
  for (const request of [booked, asked!, kept!]) await apply(request);
  rememberApplyError(stuck.id, new Error('Материал не найден'));
  const elsewhere = work({object_id: uuid(8)});
  // Settled cases: one is rejected, and the other is the kept purchase, stored only in its
  // answered form.
  const over = [work({status: 'rejected'}), {...kept!, unaccept_answer: 'kept' as const}];
  await storeFeed(db, [sent, stuck, booked, asked!, elsewhere, damaged, ...over]);
  // A view that is not valid JSON drops out of the lists below without stopping the others from
  // being read.
  db.update(teamInbox).set({view: '{'}).where(eq(teamInbox.request_id, damaged.id)).run();

  expect(pendingInbox(db, house)).toMatchObject([
    // What brings material comes first.
    {title: 'Закупка', chip: {key: 'not_posted', detail: 'Материал не найден'}},
    {request: {id: asked!.id}, chip: {key: 'unaccept_requested'}},
    {title: 'Выработка', chip: {key: 'sent'}, attention: true},
  ]);
  // Without an object, the work on the other one joins the three above.
  expect(pendingInbox(db)).toHaveLength(4);
  // The purchase gives 600_00 and the work 900_00; the asked purchase adds 0, as its terms keep it
  // out of the books.
  expect(pendingTotal(pendingInbox(db, house))).toBe(1500_00);
});

test('requests that come to more than books can hold still add up', async () => {
  const {db, purchase, house} = openOwnerBooks();
  const total = Number.MAX_SAFE_INTEGER;
  await storeFeed(db, [purchase({total}), purchase({total})]);
  // Each amount is capped before the adding, so the sum is two caps rather than two totals of
  // MAX_SAFE_INTEGER.
  expect(pendingTotal(pendingInbox(db, house))).toBe(2 * MAX_AMOUNT);
});

test("the feed shows what waits, and a crew's ask on its record, also once the owner has edited it", async () => {
  const {db, deps, work, writeoff, apply, house, cable} = openOwnerBooks();
  // Reads the feed anew at each call, so that every later check sees the latest change.
  const day = () => getObjectFeed(db, house, '2026-03-09', '2026-03-09')[0]?.events;
  const origin = {brigade: 'Электрики', ask: {key: 'unaccept_requested'}, reason: 'Ошибся'};
  const request = writeoff(ASKED);
  await storeFeed(db, [
    work({status: 'pending', note: 'Кухня'}),
    work({date: '2026-03-08'}),
    request,
  ]);
  // The match covers the array's length too: neither the work of the day before nor the write-off
  // that is not yet applied may appear.
  expect(day()).toMatchObject([{kind: 'brigade', amount: 900_00, note: 'Кухня'}]);

  const [record] = await apply(request);
  expect(day()?.[1]).toMatchObject({kind: 'writeoff', qty: 10, origin});

  // The edit changes 10 to 7 and must leave the record tied to its request, or the crew's ask
  // would vanish from the feed.
  updateWriteoff(db, record!.id, {material_id: cable, qty: 7, object_id: house}, deps);
  expect(day()?.[1]).toMatchObject({kind: 'writeoff', qty: 7, origin});
});
