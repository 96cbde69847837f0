/*
 * Checks which cards `collectInsights` draws from the books, in what words, and what makes them go
 * away again. Most tests open books with a fixed clock, bring about a situation through the
 * ledger's own functions, and compare titles, hints or actions before and after it is settled.
 * Those about crews and customers first carry changes between the two sides, since the cards are
 * read from the local database alone. The last test covers `homeInsights`, which cuts the list to
 * the number the content pack allows.
 */
import {and, eq} from 'drizzle-orm';
import {describe, expect, it, test} from 'vitest';
import {auditFindings} from '#/assistant/audit/audit-data';
import {DEFAULT_INSIGHTS} from '#/content/insights-config';
import type {Database} from '#/db/database';
import {stamp} from '#/db/deps';
import {materials, materialStock, outputs, writeoffs} from '#/db/schema/ledger';
import {contentPacks, llmJobs} from '#/db/schema/records';
import {teamState} from '#/db/schema/team';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {hideComment, parseComments} from '#/ledger/bills/link-comments';
import {recordRevisions} from '#/ledger/crews/revisions';
import {acceptRepeated, dismissalOf, hideFinding} from '#/ledger/dismissed-findings';
import {getObjectFeed} from '#/ledger/feeds/journal';
import {consumeJob} from '#/ledger/jobs/jobs';
import {createCashOp, deleteCashOp} from '#/ledger/money/cash';
import {repeatedEntries, repeatedPayments} from '#/ledger/money/repeated';
import {upsertNorm} from '#/ledger/prices/norms';
import {createMaterial} from '#/ledger/stock/materials';
import {createManualWriteoff, writeoffMaterial} from '#/ledger/stock/writeoff-booking';
import {reportDrafts} from '#/reports/list/object-reports';
import {refreshLinkStatuses} from '#/reports/sending/link-answers';
import {sendReport} from '#/reports/sending/sent-reports';
import {noteOtherDevice} from '#/sync/capture/state';
import {noteUndoAsked} from '#/team/member/drafts/undo-asked';
import {acceptRequest} from '#/team/owner/apply/acceptance';
import {takeBackRemainder} from '#/team/owner/handovers/returns';
import {rememberApplyError} from '#/team/owner/apply/outcomes';
import {inboxViews, refreshInbox} from '#/team/owner/inbox/stored-requests';
import {fixedDeps} from '../../tests/support';
import {openBilledBooks} from '../../tests/books/billed-books';
import {openLinkedReport} from '../../tests/server/linked-report';
import {openWorkBooks} from '../../tests/books/work-books';
import {applyDepsInMemory} from '../../tests/team/applying';
import {billingMember} from '../../tests/team/billing-member';
import {handingOver} from '../../tests/team/handing-over';
import {workingMember} from '../../tests/team/member-books';
import {openOwnerBooks, storeFeed} from '../../tests/team/owner-books';
import {collectInsights, hideInsight, homeInsights} from './insights';

/**
 * Noon is before the evening hour, so the card about missing receipts stays out of the tests that
 * use this time.
 */
const NOW = new Date(2026, 2, 10, 12);
/**
 * Minute 60 runs over to 19:00, the default evening hour, and 59 is the last minute before it.
 */
const evening = (minute: number) => new Date(2026, 2, 10, 18, minute);
const FEBRUARY: [string, string] = ['2026-02-01', '2026-02-28'];

function openHome() {
  const books = openBilledBooks('2026-03-10T06:00:00.000Z');
  const {db, deps} = books;
  return {
    ...books,
    // Writes the job's row directly, as no picture is needed for the card; the id lets a test mark
    // the job as dealt with.
    photograph: (kind: 'receipt' | 'voice_receipt' = 'receipt') => {
      const job = {...stamp(deps), kind};
      db.insert(llmJobs).values(job).run();
      return job.id;
    },
    // Sums are written with no-break spaces; they are made plain here so that the expected titles
    // can be typed normally.
    titles: (now = NOW) =>
      collectInsights(db, now).map(card => card.title.replaceAll('\u00a0', ' ')),
  };
}

/**
 * Some repeats are named only when a second device is known. The row may already be there, so it
 * is inserted or changed, whichever fits.
 */
function useOtherDevice(db: Database) {
  const other_device = 1;
  const state = db.insert(teamState).values({id: 1, other_device});
  state.onConflictDoUpdate({target: teamState.id, set: {other_device}}).run();
}

test('records of crews wait on their object until the owner has decided', async () => {
  const {db, house, work, purchase, apply} = openOwnerBooks();
  const shown = () => collectInsights(db, NOW).filter(card => card.kind === 'crew_records');
  // Two records are pending and one is already applied, so the card must count 2 and not 3.
  const [first, second] = [work({status: 'pending'}), purchase({status: 'pending'})];
  const accepted = work({status: 'applied'});
  await apply(accepted);
  const asked = {...accepted, unaccept_requested_at: NOW.toISOString(), unaccept_reason: '9 м'};
  await storeFeed(db, [first, second, accepted]);
  const action = {route: 'requests', objectId: house};
  expect(shown()).toMatchObject([{title: '«Дом»: записи бригад ждут вас - 2', action}]);
  // The first two are settled, and the accepted one comes back with a request to undo it. That
  // alone keeps the card, with another hint.
  await storeFeed(db, [{...first, status: 'rejected'}, {...second, status: 'cancelled'}, asked]);
  expect(shown()).toMatchObject([{hint: 'Бригада просит отменить приёмку: 1.', action}]);
  // Built from `accepted`, not from `asked`: the failed phase is enough to bring the card, even
  // with no time of asking.
  await storeFeed(db, [{...accepted, unaccept_phase: 'failed'}]);
  const hint = 'Отменить приёмку не вышло: 1. Повторите или оставьте её.';
  expect(shown()).toMatchObject([{hint, action}]);
  // The owner's answer to keep the acceptance settles the request, so nothing waits any more.
  await storeFeed(db, [{...asked, unaccept_answer: 'kept'}]);
  expect(shown()).toEqual([]);
  // The error is remembered under the id of the request, which is how an approved record is told
  // from one that was approved but could not be booked.
  rememberApplyError(first.id, new Error('Материал не найден'));
  await storeFeed(db, [{...first, status: 'approved'}]);
  expect(shown()[0]?.hint).toMatch(/^Принято, но не проведено: 1/);
  // An acceptance that was undone leaves the record with the owner again. Once a reason is stored
  // with it, the card goes.
  const undone = {...first, unaccepted_at: NOW.toISOString()};
  await storeFeed(db, [undone]);
  expect(shown()).toHaveLength(1);
  await storeFeed(db, [{...undone, unaccept_reason: 'Не тот объект'}]);
  expect(shown()).toEqual([]);
});

test('a report whose records are all accepted waits for the owner, too', async () => {
  const {owner, member, space, work, pass} = await workingMember();
  const {db, deps, team} = owner;
  const shown = async () => {
    // The cards see only stored requests, so the inbox has to be fetched before they are
    // collected, or a change on the server would go unnoticed.
    await refreshInbox(db, team, space, deps.now());
    return collectInsights(db, NOW).filter(card => card.kind === 'crew_records');
  };
  work(90);
  await pass();
  expect(await shown()).toMatchObject([{action: {route: 'requests'}}]);
  const [request] = inboxViews(db);
  const context = applyDepsInMemory(deps, undefined, owner.client.razu, space);
  await acceptRequest(db, team, space, request!, context);
  expect(await shown()).toEqual([]);
  // The record itself is accepted by now, so this card can come only from the report, and it leads
  // to the crew's reports instead of its requests.
  const report = await member.submit([request!.id]);
  const action = {route: 'crew_reports', objectId: owner.house.id};
  expect(await shown()).toMatchObject([{title: '«Дом»: отчёты бригад ждут вас - 1', action}]);
  await team.acceptReport(space, report.id);
  expect(await shown()).toEqual([]);
});

test('material that a crew never got waits until the owner has cancelled the handover', async () => {
  const {owner, member, space, sent, ownerPass} = await handingOver();
  const shown = () => collectInsights(owner.db, NOW).filter(card => card.kind === 'crew_records');
  const id = await sent(10);
  // A handover that was merely sent asks nothing of the owner; the crew's objection does.
  expect(shown()).toEqual([]);
  await member.team.disputeHandover(space, id, 'Не привезли');
  await ownerPass();
  expect(shown()).toMatchObject([
    {
      title: '«Электрики»: материал ждёт вас - 1',
      hint: expect.stringContaining('не получил - Не привезли') as string,
      action: {route: 'crew_material', crewId: member.id},
    },
  ]);
  // The card follows the owner's books, so the cancelling shows only after his next pass.
  await owner.team.cancelHandover(space, id);
  await ownerPass();
  expect(shown()).toEqual([]);
});

test('what a customer writes under his bill waits until the user has dealt with it, also beside his acceptance and payment', async () => {
  const {db, deps, client, standIn, send, site, id, head} = await openLinkedReport();
  const url = await send();
  // Answers to the link are fetched first, then the cards are collected for the same moment, 10
  // April unless a test says otherwise.
  const heard = async (now = new Date(2026, 3, 10)) => {
    await refreshLinkStatuses(db, client, undefined, now);
    return collectInsights(db, now).filter(card => card.kind === 'customer_comment');
  };
  expect(await heard()).toEqual([]);
  // An advance covers it.
  const paid = {kind: 'in', category: 'customer_payment', object_id: site} as const;
  // The advance equals the whole bill, so the comments below must be told although nothing is
  // owed.
  const [amount, advance] = [head().total_billed, '2026-03-20'];
  createCashOp(db, {...paid, amount, op_date: advance}, deps);
  await standIn.commentOnLink(url, 'Анна', 'Розеток было пять');
  await standIn.commentOnLink(url, 'Анна', 'И одна не работает');
  expect(await heard()).toMatchObject([
    {
      title: '«Дом»: заказчик написал к отчёту за 01.03.2026 - 31.03.2026',
      hint: 'Анна: И одна не работает',
      action: {route: 'object', objectId: site},
    },
  ]);
  // The newest open comment is the one quoted. With the second hidden, the first takes its place
  // instead of the card going away.
  hideComment(db, id, parseComments(head().comments_json)[1]!, deps);
  expect(await heard()).toMatchObject([{hint: 'Анна: Розеток было пять'}]);
  // Accepting the bill does not answer what was written under it; only hiding the last open
  // comment does.
  await standIn.acceptLink(url, 'Анна');
  expect(await heard()).toHaveLength(1);
  hideComment(db, id, parseComments(head().comments_json)[0]!, deps);
  expect(await heard()).toEqual([]);
  await standIn.commentOnLink(url, 'Анна', 'И розетка искрит');
  expect(await heard()).toMatchObject([{hint: 'Анна: И розетка искрит'}]);
  // Nor does a payment settle the comment, even one made after the bill was sent.
  createCashOp(db, {...paid, amount, op_date: '2026-04-06'}, deps);
  const [card] = await heard();
  expect(card).toMatchObject({hint: 'Анна: И розетка искрит'});
  // Marks the comment as dealt with from the card itself; a newer comment brings the card back
  // below.
  hideInsight(db, card!, 'done', deps);
  expect(await heard()).toEqual([]);
  deps.at('2026-04-06T18:00:00.000Z');
  await standIn.commentOnLink(url, 'Анна', 'Оплатила. Ещё плинтус отошёл');
  const asked = {hint: 'Анна: Оплатила. Ещё плинтус отошёл'};
  expect(await heard()).toMatchObject([asked]);
  // A corrected bill is no answer by itself.
  await send();
  // The card stays and its hint gains a second line, since only the user knows whether the new
  // version puts things right.
  const stillAsked = {
    hint: `${asked.hint}\nНовая версия отчёта уже отправлена: если всё исправлено, скройте.`,
  };
  expect(await heard()).toMatchObject([stillAsked]);
  const period = {from: head().period_from, to: head().period_to};
  // A version sent as a PDF changes nothing either: the comment stays open.
  sendReport(db, id, {period, lines: [], format: 'pdf'}, deps);
  expect(await heard()).toMatchObject([stillAsked]);
  // The two comments hidden with `hideComment` are gone from the journal, but the one closed
  // through its card with 'done' is still there. Closing a card must not take the customer's words
  // out of the history.
  const events = getObjectFeed(db, site).flatMap(day => day.events);
  const comments = events.flatMap(event => (event.kind === 'report' ? event.comments : []));
  expect(comments.map(({text}) => text)).toEqual([
    'И розетка искрит',
    'Оплатила. Ещё плинтус отошёл',
  ]);
  // By 1 June the comment is no longer brought up, though nobody has closed it.
  expect(await heard(new Date(2026, 5, 1))).toEqual([]);
});

test('a payment that two devices have entered is named until it is gone or right', () => {
  const {db, deps, object, titles} = openHome();
  const [house, shed] = [object('Дом'), object('Сарай')];
  const pay = (object_id: string) => {
    const op = {kind: 'in', category: 'customer_payment', op_date: '2026-03-09'} as const;
    return createCashOp(db, {...op, object_id, amount: 62_186_00}, deps);
  };
  // The same sum on the same day for two different objects is no repeat.
  const [first] = [pay(house), pay(shed)];
  expect(titles()).toEqual([]);
  pay(house);
  const named = 'Записано 2 раза: Оплата заказчика 62 186 ₽ · Дом, 09.03.2026';
  expect(titles()).toEqual([named]);
  // Taking away either of the two is enough, as one payment alone is no repeat.
  deleteCashOp(db, first, deps);
  expect(titles()).toEqual([]);
  pay(house);
  expect(titles()).toEqual([named]);
  // Instead of deleting one, the user can say that both are right; the pair is then left alone.
  acceptRepeated(db, repeatedPayments(db)[0]!, deps);
  expect(titles()).toEqual([]);
});

test('a payment that two devices have entered under two days is named where the customer has paid too much', () => {
  const {db, deps, object, work, titles} = openHome();
  const house = object('Дом');
  // Sums are in kopecks, so this is work for 50 000 ₽, against which the payments are weighed.
  work(house, '2026-03-08', 50_000_00);
  const pay = (amount: number, op_date: string) => {
    const op = {kind: 'in', category: 'customer_payment', object_id: house} as const;
    return createCashOp(db, {...op, amount, op_date}, deps);
  };
  for (const day of ['2026-03-05', '2026-03-08']) pay(20_000_00, day);
  // Eight days lie between these two, against three for the pair of 20 000 ₽. They are never the
  // ones named below.
  for (const day of ['2026-03-01', '2026-03-09']) pay(1_234_50, day);
  // Brings the payments to 81 092,16 ₽, far more than the work is worth. Even so nothing is named
  // until another device is known.
  const last = pay(38_623_16, '2026-03-08');
  expect(titles()).toEqual([]);
  useOtherDevice(db);
  expect(titles()).toEqual([expect.stringContaining('Оплата заказчика 20 000 ₽ · Дом, 08.03')]);
  // Without this payment 42 469 ₽ are paid for 50 000 ₽ of work, so the pair of 20 000 ₽ may well
  // be two real payments.
  deleteCashOp(db, last, deps);
  expect(titles()).toEqual([]);
  // With these two the payments come to 49 715,32 ₽, still below the worth of the work. The pair
  // is named all the same: an uneven sum like 3 623,16 ₽ hardly comes twice within three days.
  for (const day of ['2026-03-06', '2026-03-09']) pay(3_623_16, day);
  expect(collectInsights(db, NOW)[0]?.hint).toBe(
    'Та же сумма стоит за 06.03.2026. Если платёж один, откройте и удалите лишнюю запись.',
  );
});

// The two payments lie on different days, and the user's consent may be stored under either of
// them; both must silence the card.
test.each(['2026-03-06', '2026-03-09'])(
  'a payment that the user has knowingly entered again under %s is not named',
  date => {
    const {db, deps, object, titles} = openHome();
    const entry = {object_id: object('Дом'), amount: 3_623_16};
    for (const op_date of ['2026-03-06', '2026-03-09']) {
      createCashOp(db, {...entry, kind: 'in', category: 'customer_payment', op_date}, deps);
    }
    useOtherDevice(db);
    expect(titles()).toHaveLength(1);
    acceptRepeated(db, {...entry, date}, deps);
    expect(titles()).toEqual([]);
  },
);

test('a purchase that stands there twice is named once another device is known', () => {
  const {db, material, buy, titles} = openHome();
  const laminate = material({name: 'Ламинат'});
  // Ten at 1 900 ₽ make the 19 000 ₽ of the title. Unlike two equal payments of one day, two equal
  // purchases are not suspicious on a single device.
  for (const _ of [1, 2]) buy(laminate, 10, 1_900_00);
  expect(titles()).toEqual([]);
  useOtherDevice(db);
  expect(titles()).toMatchObject([expect.stringContaining('Записано 2 раза: Закупка 19 000 ₽')]);
  // Two months later the repeat is too old to be brought up.
  expect(titles(new Date(2026, 4, 10, 12))).toEqual([]);
});

test('material that a work took twice is named only once the repeat is gone or right', () => {
  const {db, object, material, buy, priced, work} = openWorkBooks('2026-03-10T06:00:00.000Z');
  const [house, paint] = [object('Дом'), material({name: 'Краска', unit: 'л'})];
  const [wall, writeoffs] = [priced(house, 350_00), [{material_id: paint, qty: 4}]];
  buy(paint, 20, 600_00);
  for (const _ of [1, 2]) work(house, wall, {writeoffs});
  useOtherDevice(db);
  // The row of stock for this object may be missing, in which case the update below would change
  // nothing; the insert makes sure of it and leaves an existing row alone.
  const isThere = and(eq(materialStock.material_id, paint), eq(materialStock.object_id, house));
  db.insert(materialStock)
    .values({...stamp(fixedDeps(NOW.toISOString())), material_id: paint, object_id: house})
    .onConflictDoNothing()
    .run();
  // Sets up both findings at once: a work entered twice and a shortage on its object. The shortage
  // may come just from the repeat, so only the repeat is told.
  db.update(materialStock).set({own_qty: -3.5}).where(isThere).run();
  const kinds = () => collectInsights(db, NOW).map(({kind}) => kind);
  expect(kinds()).toEqual(['repeated_payment']);
  // Once the user has said that both works are right, the repeat no longer explains the shortage,
  // and that is told instead.
  acceptRepeated(db, repeatedEntries(db, '2026-03-01')[0]!, fixedDeps());
  expect(kinds()).toEqual(['writeoff_no_income']);
});

test('what a customer has brought before is entered with a receipt, not on its card', () => {
  const {db, deps, object, material, buy} = openHome();
  const [house, skirting] = [object('Дом'), material({name: 'Плинтус'})];
  // Ten came from the customer and fourteen are used, so four are missing. The hint speaks of the
  // customer because the earlier income was his.
  buy(skirting, 10, 0, house, {is_customer_supplied: true});
  createManualWriteoff(db, {material_id: skirting, qty: 14, object_id: house}, deps);
  expect(collectInsights(db, NOW)).toMatchObject([
    {
      hint: expect.stringMatching(/привозил заказчик: если привёз ещё, внесите приходом/) as string,
      action: {label: 'Внести чек'},
    },
  ]);
});

test('receipts that were photographed wait until they are dealt with', () => {
  const {db, deps, photograph, titles} = openHome();
  const [first, second] = [photograph(), photograph()];
  expect(titles()).toEqual(['Неразобранных чеков: 2']);
  // Dealing with one of two changes the title to the singular, which carries no number.
  consumeJob(db, first, deps);
  expect(titles()).toEqual(['Неразобранный чек']);
  consumeJob(db, second, deps);
  expect(titles()).toEqual([]);
});

test('a purchase that was dictated is called no receipt', () => {
  const {photograph, titles} = openHome();
  photograph('voice_receipt');
  expect(titles()).toEqual(['Непроведённая закупка']);
  // One dictated purchase is enough for the common word: together with a photographed receipt both
  // are counted as purchases.
  photograph();
  expect(titles()).toEqual(['Непроведённых закупок: 2']);
});

test('material that was lately written off without an income', () => {
  const {db, material, overdraw, titles} = openHome();
  // NOW is 9:00 UTC on 10 March, so this is one millisecond more than fourteen days old and is
  // left out, while «Анкер» below is exactly fourteen days old and is told.
  const earlier = '2026-02-24T08:59:59.999Z';
  overdraw('Старый', {created_at: earlier});
  const reusable = overdraw('Бур');
  // A reusable thing is not used up by work, and its shortage is not told here.
  db.update(materials).set({is_reusable: true}).where(eq(materials.id, reusable)).run();
  material({name: 'Полный'});
  const anchor = overdraw('Анкер', {created_at: '2026-02-24T09:00:00.000Z'});
  // A customer's ten metres elsewhere don't make up for it.
  const besideCustomers = {stock_qty: 8.5, customer_qty: 10};
  db.update(materials).set(besideCustomers).where(eq(materials.id, anchor)).run();
  expect(titles()).toEqual(['«Анкер»: списано на 1,5 м больше, чем пришло']);
  // With four materials the title names three and counts the rest.
  for (const name of ['Болт', 'Винт', 'Гайка']) overdraw(name);
  expect(titles()).toEqual(['Списано больше, чем пришло: Анкер, Болт, Винт и ещё 1']);
});

test('what a norm has taken for waste is missed no more once the receipt has come', () => {
  const {db, deps, material, buy, titles} = openHome();
  const skirting = material({name: 'Плинтус'});
  // Of 25.2 written off, 20 are covered by the first purchase and 5.2 are missing. The second
  // leaves 0.2 open, too little to be told.
  createManualWriteoff(db, {material_id: skirting, qty: 25.2}, deps);
  buy(skirting, 20, 120_00);
  expect(titles()).toEqual(['«Плинтус»: списано на 5,2 м больше, чем пришло']);
  buy(skirting, 5, 120_00);
  expect(titles()).toEqual([]);
});

test('what the user has called no mistake in the data check is missed no more', () => {
  const {db, deps, overdraw, titles} = openHome();
  overdraw('Анкер');
  expect(titles()).toHaveLength(1);
  // The same shortage shows up in the data check; hiding it there must silence the card as well,
  // or the user would have to answer twice.
  const [minus] = auditFindings(db).filter(({kind}) => kind === 'negative_stock');
  hideFinding(db, dismissalOf(minus!), deps);
  expect(titles()).toEqual([]);
});

// Five are missing since February, and the ten bought in March bring the stock to 5. Using 10
// leads back to -5, no worse than before, so nothing is told. Using 12 gives -7, and then the
// whole 7 are named.
test.each([
  ['no more than was bought since', 10, []],
  ['more than was bought since', 12, ['«Кабель»: списано на 7 м больше, чем пришло']],
])('what was lacking long ago is told anew only once there is used %s', (_, qty, told) => {
  const {db, deps, material, buy, titles} = openHome();
  const cable = material();
  const use = (qty: number) => createManualWriteoff(db, {material_id: cable, qty}, deps);
  // The clock is moved between the steps, because it is the time of each entry that separates the
  // old shortage from the new one.
  deps.at('2026-02-01T09:00:00.000Z');
  use(5);
  deps.at('2026-03-09T09:00:00.000Z');
  buy(cable, 10, 100);
  use(qty);
  expect(titles()).toEqual(told);
});

test('no income is missed of material that a customer hands over and takes back', async () => {
  const world = await handingOver();
  const {db, deps, site, owner, member, space, house, membersCable} = world;
  await world.received(40);
  const used = {material_id: membersCable, object_id: site, qty: 15};
  // The crew uses 15 metres of the 40, but the owner does not hear of it before he takes the rest
  // back. He therefore takes all forty, which leaves the crew's own books at -15.
  createManualWriteoff(db, used, deps);
  // His phone was out of reach, so the customer's books had all forty metres with the crew.
  await takeBackRemainder(owner.db, owner.team, space, member.id, house, owner.deps);
  await world.pass();
  // The minus is real in the books, yet no card asks for a receipt: the material was handed over,
  // not bought.
  expect([world.metres()[3], collectInsights(db, NOW)]).toEqual([-15, []]);

  const items = [{ref: owner.materials.cable, given: true, qty: 12}] as const;
  const [request] = world.standIn.crews.waiting();
  // The owner now puts 12 metres as given by him into the waiting request; that must not bring a
  // card either.
  const edit = {owner_rev: 0, date: '2026-03-10', note: '', items: [...items]};
  await owner.team.ownerEdit(space, request!.id, edit);
  await world.pass();
  expect(collectInsights(db, NOW)).toEqual([]);
});

test('tells a crew which of its records the owner has refused, and why, until they are put right', async () => {
  const {db, deps, owner, space, site, work, edit, rows, pass} = await workingMember();
  const told = () => collectInsights(db, NOW).filter(({key}) => /^refused/.test(key));
  const id = work(10);
  const material_id = createMaterial(db, {name: 'Плитка', unit: 'шт', is_consumable: false}, deps);
  const items = [{material_id, qty: 1, price: 5_000_00}];
  const bought = createManualPurchase(db, {object_id: site, doc_date: '2026-03-10', items}, deps);
  await pass();
  expect(told()).toEqual([]);
  // Refuses both the work and the purchase with the same reason, which each card then quotes at
  // the start of its hint.
  for (const {request_id} of rows()) await owner.team.reject(space, request_id, 'Внесена дважды');
  await pass();
  const hint = expect.stringMatching(/^«Внесена дважды»/) as string;
  expect(told()).toMatchObject([
    {title: '«Дом»: заказчик отклонил работу за 10.03.2026', hint},
    {title: '«Дом»: заказчик отклонил закупку за 10.03.2026', hint, action: {target: {id: bought}}},
  ]);
  // Correcting the work settles its refusal at once, before anything is sent; the purchase still
  // waits.
  edit(id, 8);
  expect(told()).toHaveLength(1);
});

test('tells a crew what it could no longer send when the owner closed the object', async () => {
  const {owner, member, space, site, work, pass} = await workingMember();
  const told = () =>
    collectInsights(member.db, NOW).filter(({key}) => key.startsWith('never_received'));
  work(5);
  await pass();
  // Entered after the last pass, so the owner has never seen it. The earlier work got through in
  // time and is not counted in the title.
  const late = work(10);
  expect(told()).toEqual([]);
  await owner.team.revoke(space, member.id);
  await pass();
  // Ten metres at 54 ₽ make the 540 ₽ of the hint.
  const target = {screen: 'output', id: late, object_id: site};
  expect(told()).toMatchObject([
    {
      title: '«Дом»: не отправлено заказчику записей - 1',
      hint: 'Он закрыл вам доступ раньше и не знает о 540\u00a0₽. Договоритесь с ним.',
      action: {target},
    },
  ]);
  // The card must outlive further passes, since the records can no longer be sent.
  await pass();
  expect(told()).toHaveLength(1);
});

test('tells a crew that an acceptance was undone as it had asked, until it has corrected the record', async () => {
  const {db, member, space, standIn, work, edit, rows, pass} = await workingMember();
  const told = () => collectInsights(db, NOW).filter(({kind}) => kind === 'crew_records');
  const id = work(40);
  await pass();
  const request = rows()[0]!.request_id;
  // The owner's side accepts 40 metres before the crew finds its mistake, so it can only ask him
  // to undo that.
  standIn.crews.accept(request);
  await member.team.askUnaccept(space, request, '45 м, не 40');
  await pass();
  // While the request is open the next step is the owner's, and the crew is told nothing.
  expect(told()).toEqual([]);
  standIn.crews.undoAcceptance(request);
  await pass();
  expect(told()).toMatchObject([
    {
      title: '«Дом»: заказчик вернул работу за 10.03.2026',
      hint: expect.stringMatching(/^«45 м, не 40»/) as string,
    },
  ]);
  // The correction takes the card away at once, and the pass that sends it must not bring it back.
  edit(id, 45);
  expect(told()).toEqual([]);
  await pass();
  expect(told()).toEqual([]);
});

test('tells a crew that a correction met the acceptance, until it asks to undo that', async () => {
  const {db, deps, member, space, standIn, site, work, edit, rows, pass} = await workingMember();
  const told = () => collectInsights(db).filter(({key}) => /^too_late/.test(key));
  const id = work(10);
  await pass();
  const request = rows()[0]!.request_id;
  // The acceptance happens on the server and the crew's device does not know of it yet, so the
  // edit below is made in good faith and fails only at the next pass.
  standIn.crews.accept(request);
  const edited = edit(id, 12);
  await pass();
  // The card points at the record made by the edit, whose id `edit` returns, not at the one first
  // sent.
  const target = {screen: 'output', id: edited, object_id: site};
  expect(told()).toMatchObject([{title: '«Дом»: правка за 10.03.2026 не дошла', action: {target}}]);
  // Noting the request in the local books is enough to close the card; no further pass is needed.
  noteUndoAsked(db, await member.team.askUnaccept(space, request, '12 м'), deps.now());
  expect(told()).toEqual([]);
});

test('tells a crew that a deletion met the acceptance, until it asks to undo that', async () => {
  const {db, deps, member, space, standIn, work, edit, remove, rows, pass} = await workingMember();
  const told = () =>
    collectInsights(db, new Date(deps.now())).filter(({key}) => /^too_late/.test(key));
  const id = work(10);
  await pass();
  const request = rows()[0]!.request_id;
  standIn.crews.accept(request);
  // The record is corrected and then deleted, both before the device hears of the acceptance.
  // Until the pass nobody can know that the deletion comes too late.
  remove(edit(id, 12));
  expect(told()).toEqual([]);
  await pass();
  expect(told()).toMatchObject([
    {title: '«Дом»: удаление записи за 10.03.2026 не дошло', action: {route: 'trash'}},
  ]);
  noteUndoAsked(db, await member.team.askUnaccept(space, request, 'Не тот дом'), deps.now());
  expect(told()).toEqual([]);
  // Once the owner has undone the acceptance, the deletion finally gets through: the request ends
  // as cancelled and nothing waits on his side.
  standIn.crews.undoAcceptance(request);
  await pass();
  await pass();
  expect([told(), rows()[0]!.status, standIn.crews.waiting()]).toEqual([[], 'cancelled', []]);
});

test('tells a crew why the owner has returned its report, until it is sent again', async () => {
  const {db, site, work, pass, queued} = await billingMember();
  // Puts the hint of the card and the note on the report's draft into one list, because both must
  // appear and vanish together.
  const told = () => [
    ...collectInsights(db).flatMap(({key, hint}) => (/^returned/.test(key) ? hint : [])),
    ...reportDrafts(db, site).map(({returned}) => returned),
  ];
  work(10);
  const report = await queued();
  await pass();
  expect(told()).toEqual([]);
  await report.sendBack('Кухня');
  await pass();
  expect(told()).toEqual([
    'Заказчик вернул: Кухня. Поправьте его и отправьте снова.',
    'заказчик вернул: Кухня',
  ]);
  // Queueing the report again clears both at once, before it has reached the owner.
  report.queue();
  expect(told()).toEqual([]);
});

describe('money that waits', () => {
  it('comes by amount: work to bill and debts to collect', () => {
    const {object, work, report, payment, titles} = openHome();
    const [house, shed, fence] = [object('Дом'), object('Сарай'), object('Забор')];
    work(house, '2026-02-24', 300_000);
    // This work is worth 9 000 ₽, more than anything else here, but it is 13 days old on 10 March.
    // Work is named from the fourteenth day, as the one of 24 February shows.
    work(fence, '2026-02-25', 900_000);
    // Sums are in kopecks: 5 000 ₽ sent on 18 February have been owed for 20 days. The cards are
    // ordered by sum and not by age.
    report(shed, FEBRUARY, {total_billed: 500_000, sent_at: '2026-02-18T10:00:00.000Z'});
    report(fence, FEBRUARY, {total_billed: 100_000, sent_at: '2026-02-24T21:30:00.000Z'});
    expect(titles()).toEqual([
      '«Сарай»: долг 5 000 ₽, оплат ещё не было 20 дн.',
      '«Дом»: сделано на 3 000 ₽ без отчёта, 14 дн.',
      '«Забор»: долг 1 000 ₽, оплат ещё не было 14 дн.',
    ]);
    // A part payment of 1 000 ₽ starts the wait anew. On 24 March the remaining 4 000 ₽ have gone
    // 14 days without a payment, and the fresh bill of 9 000 ₽ only adds to the total of 13 000 ₽.
    // One day earlier the object is not mentioned at all.
    payment(shed, 100_000);
    const march = {total_billed: 900_000, sent_at: '2026-03-23T10:00:00.000Z'};
    report(shed, ['2026-03-01', '2026-03-22'], march);
    expect(titles(new Date(2026, 2, 24))).toContain(
      '«Сарай»: долг 13 000 ₽, из него за 4 000 ₽ оплаты не было 14 дн.',
    );
    expect(titles(new Date(2026, 2, 23)).join()).not.toContain('«Сарай»');
  });

  it('says how a rest is forgiven where nothing but round sums is missing', () => {
    const {db, object, report, payment} = openHome();
    const house = object('Дом');
    const sentIn = (month: string, total_billed: number) =>
      report(house, [`2026-${month}-01`, `2026-${month}-27`], {
        total_billed,
        sent_at: `2026-${month}-28T10:00:00.000Z`,
      });
    const told = () => {
      const [card] = collectInsights(db, new Date(2026, 2, 25));
      return {hint: card?.hint.replaceAll('\u00a0', ' '), action: card?.action};
    };
    const reportId = sentIn('01', 45_246_38);
    // Of 45 246,38 ₽ a round 45 000 ₽ is paid to this very bill. The 246,38 ₽ left look like a
    // rounding by the customer, so the card offers to forgive them and leads to the report.
    payment(house, 45_000_00, reportId);
    expect(told()).toMatchObject({
      hint: 'Напомните заказчику или отметьте оплату, если она пришла. Если 246,38 ₽ простили, нажмите в отчёте «Простить», и долга не будет.',
      action: {route: 'report', reportId},
    });
    // Now a whole bill is unpaid as well, so the debt is no longer just such a rest, and the offer
    // to forgive is gone.
    sentIn('02', 43_591_00);
    expect(told()).toMatchObject({
      hint: 'Напомните заказчику или отметьте оплату, если она пришла.',
      action: {route: 'object'},
    });
  });

  it('says where work can be billed that was entered after the bill for its days', () => {
    const {db, object, work, report} = openHome();
    const house = object('Дом');
    const hints = () => collectInsights(db, NOW).map(card => card.hint);
    work(house, '2026-02-20', 300_000);
    expect(hints()).toEqual(['Отправьте отчёт заказчику - до отправки это не долг.']);
    // The bill covers the day of the work but was sent before the work was entered, so it cannot
    // contain it. The hint therefore asks for a new version of that bill, not for another one.
    report(house, FEBRUARY, {sent_at: '2026-02-18T10:00:00.000Z'});
    expect(hints()).toEqual([
      'Отправьте заказчику новую версию отчёта за 01.02.2026 - 28.02.2026 - до отправки это не долг.',
    ]);
    // No bill covers this day. Both remedies are needed now, and the hint says how much belongs to
    // each.
    work(house, '2026-03-02', 100_000);
    expect(hints().map(hint => hint.replaceAll('\u00a0', ' '))).toEqual([
      'Отправьте заказчику новый отчёт (1 000 ₽) и новую версию отчёта за 01.02.2026 - 28.02.2026 (3 000 ₽) - до отправки это не долг.',
    ]);
  });

  it('names no work that a bill still charges, though its day was corrected into those of another one', () => {
    const {db, object, work, report, titles} = openHome();
    const house = object('Дом');
    work(house, '2026-02-10', 3000_00);
    const moved = work(house, '2026-02-14', 2000_00);
    work(house, '2026-02-20', 4000_00);
    const sent_at = '2026-02-24T10:00:00.000Z';
    // The two bills come to 9 000 ₽, exactly the three works together; nothing is left to bill,
    // wherever the second work is moved.
    report(house, ['2026-02-01', '2026-02-14'], {total_billed: 5000_00, sent_at});
    report(house, ['2026-02-15', '2026-02-22'], {total_billed: 4000_00, sent_at});
    const day = (work_date: string) =>
      db.update(outputs).set({work_date}).where(eq(outputs.id, moved)).run();
    // The first new day lies within the second bill, the next one after both. In each case the
    // first bill still charges the work, so it must not be called unbilled.
    day('2026-02-16');
    expect(titles().join()).not.toContain('без отчёта');
    day('2026-02-23');
    expect(titles().join()).not.toContain('без отчёта');
  });

  it('names of work without a bill only what nobody has paid on the spot', () => {
    const {db, deps, object, work, titles} = openHome();
    const calls = object('Вызовы');
    for (const [day, amount] of [
      ['01-20', 3000_00],
      ['02-10', 2000_00],
      ['02-20', 1500_00],
    ] as const) {
      work(calls, `2026-${day}`, amount);
    }
    const paid = {kind: 'in', category: 'customer_payment', op_date: '2026-02-20'} as const;
    // The 4 500 ₽ cover part of the 6 500 ₽ of work. The 2 000 ₽ left are counted from 10
    // February, the second call, and not from the first in January.
    createCashOp(db, {...paid, object_id: calls, amount: 4500_00}, deps);
    expect(titles()).toEqual(['«Вызовы»: сделано и не оплачено на 2 000 ₽ без отчёта, 28 дн.']);
    const object_id = object('Ленина 12');
    work(object_id, '2026-02-10', 2500_00);
    const items = [
      {new_material: {name: 'Сифон', unit: 'шт', is_consumable: false}, qty: 2, price: 450_00},
    ];
    createManualPurchase(db, {doc_date: '2026-02-10', object_id, items}, deps);
    const [tap] = db.select({id: materials.id}).from(materials).all();
    const used = {material_id: tap!.id, qty: 2, object_id, op_date: '2026-02-10'};
    createManualWriteoff(db, used, deps);
    // The customer pays 2 500 ₽ on the day of the work, with two siphons for 900 ₽ in that price.
    // The call counts as settled, and the new work of 9 March is too fresh to be named.
    const settled = {...paid, object_id, op_date: '2026-02-10', amount: 2500_00};
    createCashOp(db, settled, deps);
    work(object_id, '2026-03-09', 800_00);
    expect(titles()).toHaveLength(1);
  });

  it('counts no days from the kopeck by which a price was rounded', () => {
    const {db, deps, object, work, titles} = openHome();
    const object_id = object('Сосед');
    const paid = {kind: 'in', category: 'customer_payment', op_date: '2026-01-20'} as const;
    // One kopeck of this work stays unpaid. Were it taken for a debt, the days would run from 20
    // January and come to 49 instead of 28.
    work(object_id, '2026-01-20', 8000_01);
    createCashOp(db, {...paid, object_id, amount: 8000_00}, deps);
    work(object_id, '2026-02-10', 1500_00);
    expect(titles()).toEqual(['«Сосед»: сделано и не оплачено на 1 500 ₽ без отчёта, 28 дн.']);
  });

  it('names work of a customer whose advance has gone into its material', () => {
    const {db, deps, object, work, material, titles} = openHome();
    const floor = object('Полы');
    work(floor, '2026-02-10', 2000_00);
    // The material costs as much as the advance, 3 000 ₽, so nothing of it is left for the work.
    // The full 2 000 ₽ are named, and the title does not speak of a part being unpaid.
    const board = {material_id: material({name: 'Ламинат'}), qty: 30, cost: 3000_00};
    const used = {...board, object_id: floor, for_date: '2026-02-10'};
    db.insert(writeoffs)
      .values({...stamp(deps), ...used})
      .run();
    const paid = {kind: 'in', category: 'customer_payment', op_date: '2026-02-01'} as const;
    createCashOp(db, {...paid, object_id: floor, amount: 3000_00}, deps);
    expect(titles()).toContain('«Полы»: сделано на 2 000 ₽ без отчёта, 28 дн.');
  });

  it('names later work whose advance has gone into its material, though a first call was paid on the spot', () => {
    const {db, deps, object, work, material, titles} = openHome();
    const flat = object('Ленина 12');
    const paid = {kind: 'in', category: 'customer_payment', object_id: flat} as const;
    const pay = (amount: number, op_date: string) =>
      createCashOp(db, {...paid, amount, op_date}, deps);
    // The row is written directly, so that the test can choose the cost of the material itself.
    const use = (name: string, cost: number, for_date: string) => {
      const used = {material_id: material({name}), qty: 1, cost, object_id: flat, for_date};
      db.insert(writeoffs)
        .values({...stamp(deps), ...used})
        .run();
    };
    work(flat, '2026-01-10', 2500_00);
    use('Сифон', 700_00, '2026-01-10');
    pay(2500_00, '2026-01-10');
    // The advance of 31 000 ₽ meets 30 000 ₽ of tiles and 10 000 ₽ of work, which leaves 9 000 ₽.
    // The first call was settled with its siphon in the price; if its 700 ₽ were still asked for,
    // the rest would be 9 700 ₽.
    pay(31_000_00, '2026-02-01');
    work(flat, '2026-02-10', 10_000_00);
    use('Плитка', 30_000_00, '2026-02-10');
    expect(titles()).toEqual(['«Ленина 12»: сделано и не оплачено на 9 000 ₽ без отчёта, 28 дн.']);
  });

  // A call is worth 1 320 ₽: 900 ₽ of work and a part for 420 ₽. Two calls less 1 500 ₽ paid leave
  // 1 140 ₽, counted from the second call, 14 days before 23 March. With just 1 000 ₽ the first
  // call is not settled with its part, so 1 640 ₽ are open since 20 January, 62 days.
  it.each<[string, paid: number, rest: string, days: number, paidOn?: string, before?: number]>([
    ['to the rouble', 1_320_00, '1 320', 14],
    ['in round figures', 1_500_00, '1 140', 14],
    ['ahead', 1_320_00, '1 320', 14, '2026-01-19'],
    ['later', 1_320_00, '1 320', 14, '2026-01-25'],
    ['after one without its part', 1_320_00, '1 320', 14, '2026-01-20', 900_00],
    ['but for most of its part', 1_000_00, '1 640', 62],
  ])(
    'counts the days of a second call from its own day where the first was paid with its part: %s',
    (_, paid, rest, days, paidOn = '2026-01-20', before = 0) => {
      const {db, deps, object, work, material, titles} = openHome();
      const object_id = object('Мира 8');
      const siphon = material({name: 'Сифон'});
      const call = (day: string) => {
        work(object_id, day, 900_00);
        const used = {material_id: siphon, qty: 1, cost: 420_00, object_id, for_date: day};
        db.insert(writeoffs)
          .values({...stamp(deps), ...used})
          .run();
      };
      const pay = (op_date: string, amount: number) => {
        const payment = {kind: 'in', category: 'customer_payment', object_id} as const;
        createCashOp(db, {...payment, op_date, amount}, deps);
      };
      // An older call, paid with 900 ₽ and so without its part. Its 420 ₽ must not turn up in the
      // rest of the later calls, which stays at 1 320 ₽.
      if (before > 0) {
        call('2025-12-10');
        pay('2025-12-10', before);
      }
      call('2026-01-20');
      pay(paidOn, paid);
      call('2026-03-09');
      const told = `«Мира 8»: сделано и не оплачено на ${rest} ₽ без отчёта, ${days} дн.`;
      expect(titles(new Date(2026, 2, 23, 12))).toEqual([told]);
      // On 10 March the second call is one day old and not named yet; only the row with the first
      // call still open has waited long enough.
      expect(titles()).toHaveLength(days > 14 ? 1 : 0);
    },
  );

  it('names no work that was paid for on the spot with its material in the price', () => {
    const {db, deps, object, work, material, titles} = openHome();
    const calls = object('Вызовы');
    work(calls, '2026-02-10', 2000_00);
    const lamp = {material_id: material({name: 'Лампа'}), qty: 1, cost: 700_00};
    const used = {...lamp, object_id: calls, for_date: '2026-02-10'};
    db.insert(writeoffs)
      .values({...stamp(deps), ...used})
      .run();
    const paid = {kind: 'in', category: 'customer_payment', op_date: '2026-02-10'} as const;
    // Paid on the day of the work, the 2 000 ₽ are taken to include the lamp. An advance from an
    // earlier day would first go into the material.
    createCashOp(db, {...paid, object_id: calls, amount: 2000_00}, deps);
    expect(titles()).toEqual([]);
  });

  it("leaves out a member's work that the owner has in a report, has refused or takes no more", async () => {
    const crew = await billingMember();
    const {db, pass, work, owner, space} = crew;
    const refused = work(1, {work_date: '2026-03-01'});
    work(10, {work_date: '2026-03-02'});
    const titles = () =>
      collectInsights(db, new Date(2026, 3, 10, 12))
        .filter(({kind}) => kind !== 'crew_records')
        .map(({title}) => title.replaceAll('\u00a0', ' '));
    // One and ten metres at 54 ₽ make 594 ₽, counted from the older work of 1 March.
    expect(titles()).toEqual(['«Дом»: сделано на 594 ₽ без отчёта, 40 дн.']);

    await pass();
    // The owner's side knows the work by the id of its request, which the record's revisions give.
    const request = recordRevisions(db, 'outputs', refused)[0]!;
    await owner.team.reject(space, request.request_id, 'Не тот этаж');
    await pass();
    expect(titles()).toEqual(['«Дом»: сделано на 540 ₽ без отчёта, 39 дн.']);

    const report = await crew.queued();
    // A report on its way already asks for the money, so the work is left out; withdrawing it
    // brings the work back.
    expect(titles()).toEqual([]);
    report.withdraw();
    expect(titles()).toHaveLength(1);
    // After this the owner takes no more records, so there is no use in urging the member to bill
    // the work.
    await owner.team.revoke(space, crew.member.id);
    await pass();
    expect(titles()).toEqual([]);
  });

  it('is recorded by the owner where a member works for him', async () => {
    const {db, work, queued, pass} = await billingMember();
    work(10, {work_date: '2026-03-02'});
    const report = await queued();
    await pass();
    // The accepted report becomes a debt, but the payment is entered in the owner's books, so the
    // hint does not ask the member to record it.
    await report.accept();
    await pass();
    const hints = collectInsights(db, new Date(2026, 3, 10, 12)).map(card => card.hint);
    expect(hints).toEqual(['Напомните заказчику: оплату отмечает он.']);
  });

  it('hides one card for the day, or all of its kind for good', () => {
    const {db, deps, object, report} = openHome();
    const sent = {total_billed: 10_000, sent_at: '2026-02-01T10:00:00.000Z'};
    const [house, shed] = [object('Дом'), object('Сарай')];
    for (const site of [house, shed]) report(site, FEBRUARY, sent);
    const keys = (now = NOW) => collectInsights(db, now).map(card => card.key);
    const ofHouse = {kind: 'customer_debt', key: `customer_debt:${house}`} as const;

    // Hidden by its key, so the card of the other object stays, and the next day both are back.
    hideInsight(db, ofHouse, 'today', deps, NOW);
    expect(keys()).toEqual([`customer_debt:${shed}`]);
    const tomorrow = new Date(2026, 2, 11);
    expect(keys(tomorrow)).toHaveLength(2);
    // 'never' goes by the kind of the card: the debt of the second object disappears too, although
    // only the first one's card was given.
    hideInsight(db, ofHouse, 'never', deps, NOW);
    expect(keys(tomorrow)).toEqual([]);
  });
});

describe('work without receipts', () => {
  const title = 'Сегодня была работа, а чеков нет';

  /** A day on which more cable was used than ever came in. */
  function openDay() {
    const books = openHome();
    const {object, work, overdraw, titles} = books;
    overdraw('Кабель', {output_id: work(object(), '2026-03-10', 100)});
    // The overdrawn cable has a card of its own; only titles that begin with «Сегодня» matter
    // here.
    const asked = (now = evening(60)) => titles(now).filter(text => text.startsWith('Сегодня'));
    return {...books, asked};
  }

  it('is mentioned in the evening', () => {
    const {db, asked} = openDay();
    expect([evening(59), evening(60)].map(asked)).toEqual([[], [title]]);
    // A receipt may have been entered on the other device, so the title now speaks only of this
    // one.
    noteOtherDevice(db, '2026-03-10', '2026-03-10');
    expect(asked()).toEqual(['Сегодня была работа, а чеков здесь нет']);
  });

  it('is not, once a receipt came in today, also one already dealt with', () => {
    const {db, deps, photograph, asked} = openDay();
    // A job that has been dealt with still shows that a receipt came in today.
    consumeJob(db, photograph(), deps);
    expect(asked()).toEqual([]);
  });

  it('is not after a purchase of today, whatever day its document has', () => {
    const {material, buy, deps, asked} = openDay();
    // In Moscow the day begins at 21:00 UTC. This purchase falls into the last millisecond of 9
    // March and does not count, the one at 21:00 does, though its document is from 1 March. What
    // matters is when it was entered.
    deps.at('2026-03-09T20:59:59.999Z');
    buy(material(), 1, 100);
    expect(asked()).toEqual([title]);
    deps.at('2026-03-09T21:00:00.000Z');
    buy(material(), 1, 100, null, {doc_date: '2026-03-01'});
    expect(asked()).toEqual([]);
  });

  it('is not where all material came from stock', () => {
    const {db, deps, object, work, buy, material, titles} = openHome();
    const output_id = work(object(), '2026-03-10', 100);
    // Work without any material recorded is asked about at first; writing it off from stock bought
    // the day before answers the question.
    expect(titles(evening(60))).toEqual([title]);
    deps.at('2026-03-09T09:00:00.000Z');
    const cable = material();
    buy(cable, 10, 100);
    writeoffMaterial(db, {material_id: cable, qty: 10, object_id: null, output_id}, deps);
    expect(titles(evening(60))).toEqual([]);
  });

  it('is not where the material lies on another object', () => {
    const {db, deps, object, work, buy, material, titles} = openHome();
    useOtherDevice(db);
    const [house, shed] = [object('Дом'), object('Сарай')];
    const output_id = work(house, '2026-03-10', 100);
    deps.at('2026-03-09T09:00:00.000Z');
    const cable = material();
    // Ten metres were bought, but for the other object, so the user has enough in all. Only the
    // shortage on this object is told, and no receipt is asked for.
    buy(cable, 10, 100, shed);
    deps.at('2026-03-10T09:00:00.000Z');
    writeoffMaterial(db, {material_id: cable, qty: 4, object_id: house, output_id}, deps);
    expect(titles(evening(60))).toEqual(['«Кабель» на «Дом»: списано на 4 м больше, чем там было']);
  });

  // The last value says whether the evening card is expected. By default the same work was done
  // the day before without material, which shows that it needs none. A norm, material written off
  // with it earlier, or an unused purchase for the object speaks against that.
  it.each<
    [
      string,
      {
        before?: boolean;
        withMaterial?: boolean;
        isMixed?: boolean;
        hasNorm?: boolean;
        wasBought?: boolean;
      },
      boolean,
    ]
  >([
    ['once it was done without material', {}, false],
    ['the first time', {before: false}, true],
    ['that was done with material', {withMaterial: true}, true],
    ['that was also done beside other work with material', {isMixed: true}, false],
    ['that has a norm', {hasNorm: true}, true],
    ['whose material was bought, and never written off', {wasBought: true}, true],
  ])(
    'is after work %s: %s',
    (_, {before = true, withMaterial, isMixed, hasNorm, wasBought}, isAsked) => {
      const {db, deps, object, material, buy, workType, priced, work} = openWorkBooks(
        '2026-03-09T09:00:00.000Z',
      );
      const [house, type, glue] = [object(), workType(), material()];
      const line = priced(house, 100, type);
      if (hasNorm) upsertNorm(db, {work_type_id: type, material_id: glue, qty_per_unit: 1}, deps);
      const used = withMaterial ? [{material_id: glue, qty: 1}] : [];
      if (wasBought) buy(glue, 1, 100_00, house, {doc_date: '2026-03-09'});
      if (before) work(house, line, {work_date: '2026-03-09', writeoffs: used});
      // Two works in one entry share the material, so it is not held against the one that is
      // repeated today.
      const both = [line, priced(house)].map(object_work_id => ({object_work_id, qty: 1}));
      const mixed = {items: both, writeoffs: [{material_id: glue, qty: 1}]};
      if (isMixed) work(house, line, {work_date: '2026-03-08', ...mixed});
      // The earlier entries belong to 9 March by the clock; only the work below is of the day that
      // is asked about.
      deps.at('2026-03-10T09:00:00.000Z');
      work(house, line);
      const isShown = ({kind}: {kind: string}) => kind === 'today_no_receipts';
      expect(collectInsights(db, evening(60)).some(isShown)).toBe(isAsked);
    },
  );

  it('is not after the work of a crew', async () => {
    const {db, work, apply} = openOwnerBooks();
    // The crew reports cable that never came in through a receipt, and still the owner is asked
    // nothing in the evening.
    await apply(work({date: '2026-03-11', materials: [{name: 'Кабель', unit: 'м', qty: 10}]}));
    expect(collectInsights(db, new Date(2026, 2, 11, 19))).toEqual([]);
  });
});

it('shows as many cards as the content pack allows', () => {
  const {db, deps, object, report} = openHome();
  for (let i = 0; i < 6; i++) {
    report(object(), FEBRUARY, {total_billed: 10_000, sent_at: '2026-02-01T10:00:00.000Z'});
  }
  // Counts the cards shown and those held back; six debts with the default limit of three give 3
  // and 3.
  const counts = () => {
    const {cards, more} = homeInsights(db, NOW);
    return [cards.length, more];
  };
  expect(counts()).toEqual([3, 3]);
  const payload_json = JSON.stringify({...DEFAULT_INSIGHTS, max_cards: 10});
  const pack = {kind: 'insights', key: 'standard', version: 2, fetched_at: ''} as const;
  db.insert(contentPacks)
    .values({...stamp(deps), ...pack, payload_json})
    .run();
  expect(counts()).toEqual([6, 0]);
  // Such a pack is not accepted, and the default limit applies again instead of 99 or the earlier
  // 10.
  db.update(contentPacks).set({payload_json: '{"max_cards": 99}'}).run();
  expect(counts()).toEqual([3, 3]);
});
