/*
 * Checks proposals over their whole life: a propose function turns the model's arguments into a
 * proposal without touching the books, and `applyProposal` later writes it or refuses. The tests
 * run against books opened anew in each case, so a test may rename, reprice or write off at will.
 * Much of the weight lies on the gap between the two steps: a proposal is refused once the books
 * no longer match what it showed, which also stops it from being applied twice. Refusals are
 * compared by their exact Russian text, because the model reads them to decide what to try next.
 */
import {eq} from 'drizzle-orm';
import {describe, expect, it} from 'vitest';
import {auditFindings} from '#/assistant/audit/audit-data';
import {STALE} from '#/assistant/prices/bulk-prices';
import {READ_TOOLS} from '#/assistant/tools/read-tools';
import {writeoffs} from '#/db/schema/ledger';
import {OWNER_PRICES} from '#/ledger/crews/links';
import {listObjectPrice} from '#/ledger/prices/object-price-list';
import {
  createWorkType,
  listWorkTypes,
  renameWorkType,
  setWorkTypePrice,
} from '#/ledger/prices/work-types';
import {getMaterialOrThrow, listMaterials, updateMaterial} from '#/ledger/stock/materials';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import type {ToolArgs} from '#/server/formats/assistant';
import {ASSISTANT_TOOLS} from '#/server/formats/assistant';
import {expectRefused} from '../../../tests/books/books';
import {openWorkBooks} from '../../../tests/books/work-books';
import {applyProposal} from './apply-proposal';
import {proposeBuyAdd, proposePricePull, proposeReceipt, proposeWriteoff} from './form-proposals';
import {proposeAuditFix, proposeMergeMaterials, proposeMergeWorks} from './mending-proposals';
import {proposeRaisePrices, proposeSetPrices, raiseOps} from './price-proposals';
import type {AssistantProposal} from './proposal';

const reason = 'Так вернее';

/** A socket at 1 234,56 ₽ and a clip at 2,20 ₽; the house has the socket only, at 900 ₽. */
function openPrices() {
  // Amounts handed to the books are in kopecks, while `set` below takes rubles as the model does:
  // 900 there is 90_000 here.
  const books = openWorkBooks();
  const {db, deps, object, priced} = books;
  const piece = (name: string, default_price: number) =>
    createWorkType(db, {name, unit: 'шт', default_price}, deps);
  const [socket, clip] = [piece('Розетка', 123_456), piece('Клипса', 220)];
  const house = object();
  // Only the socket is priced on the house, so the two prices differ (900 ₽ against 1 234,56 ₽)
  // and the clip is missing there. The audit and price pull tests below rest on both facts.
  priced(house, 90_000, socket);
  return {
    ...books,
    ...{socket, clip, house},
    apply: (proposal: AssistantProposal) => applyProposal(db, proposal, deps),
    // A null object means the default price list. The pairs stay in order and may repeat a work,
    // which an object keyed by id could not express.
    set: (object_id: string | null, ...prices: [string, number][]) => {
      const changes = prices.map(([work_id, price_rub]) => ({work_id, price_rub}));
      return proposeSetPrices(db, {object_id, changes, reason}, 'p');
    },
    // With the defaults alone nothing would change, so a caller has to name a percent or a step;
    // `raise({})` is used below for that very refusal.
    raise: (args: Partial<ToolArgs<'propose_raise_prices'>>) =>
      proposeRaisePrices(db, {object_id: null, percent: 0, reason, ...args}, 'p'),
  };
}

describe('new prices', () => {
  it('count once for a work, leave out unknown ones, and are written on the object alone', () => {
    const {db, socket, clip, house, set, apply} = openPrices();
    // The first price given for a work wins: the socket goes to 1e7 ₽, which is 1e9 kopecks, and
    // the later 5 is ignored. The clip exists in the default list but not on this house, so it is
    // skipped like the unknown `x`, which is listed once though named twice.
    const proposal = set(house, ['x', 1], [socket, 1e7], [clip, 1], [socket, 5], ['x', 2]);
    expect(proposal).toMatchObject({
      ...{id: 'p', reason, kind: 'set_prices', objectId: house, objectName: 'Дом'},
      changes: [{name: 'Розетка', from: 90_000, to: 1e9, on: true}],
      skipped: ['x', clip],
    });
    expect(apply(proposal)).toEqual([]);
    // The default price is still 123_456: a change made for an object must not leak into the list
    // that other objects start from.
    expect(listObjectPrice(db, house)).toMatchObject([{price: 1e9, default_price: 123_456}]);
    // The house now holds 1e9 while the proposal still says `from: 90_000`, so a second press is
    // refused rather than written again.
    expectRefused(db, () => apply(proposal), STALE('Розетка'));
  });

  // The results are in kopecks, clip first, then socket. Plus 10 percent makes 220 into 242, which
  // rounds to 200, and 123_456 into 135_801.6, which rounds to 135_800. An empty `work_ids` means
  // the whole list, not no works. Rounding to 10 ₽ would bring the 2,20 ₽ clip to zero, so it gets
  // one full step, 1000 kopecks.
  it.each<[Partial<ToolArgs<'propose_raise_prices'>>, number[]]>([
    [{percent: 10}, [200, 135_800]],
    [{percent: -50, work_ids: []}, [100, 61_700]],
    [{round_to: 10}, [1000, 123_000]],
  ])('by %j end on whole rubles', (args, prices) => {
    const {changes} = openPrices().raise(args);
    expect(changes.map(line => line.to)).toEqual(prices);
  });

  it('of the default list are written as ticked, and told back', () => {
    const {db, socket, clip, raise, apply} = openPrices();
    const proposal = raise({percent: 100, work_ids: [socket, clip]});
    // Plays the user who unticks the socket before applying: only lines with `on` set may be
    // written.
    const changes = proposal.changes.map(line => ({...line, on: line.workTypeId === clip}));
    // Doubling 220 gives 440, which ends on whole rubles as 400. The answer holds the old price as
    // well, and leaves out the unticked socket.
    expect(apply({...proposal, changes})).toEqual([
      {work_type_id: clip, name: 'Клипса', old_price: 220, price: 400},
    ]);
    // The socket keeps its price although the proposal had a new one for it.
    expect(listWorkTypes(db).map(work => work.default_price)).toEqual([400, 123_456]);
  });

  it('are refused with what the model should do otherwise', () => {
    const {db, object, crewObject, socket, clip, house, set, raise} = openPrices();
    const [crew, archived] = [crewObject(), object('Дача', {status: 'archived'})];
    // Several cases are wrong in two ways at once, to pin which check speaks first. An unknown
    // object is reported before a zero price, and a bad price before unknown ids. 0.004 ₽ is above
    // zero but rounds to 0 kopecks, so it counts as zero; 10 000 000 ₽ is still accepted and one
    // kopeck more is not. 900 ₽ is what the house already charges, hence nothing to change.
    const refusals: [() => unknown, string][] = [
      [() => set('x', [socket, 0]), 'Объекта x нет — возьмите id из list_objects'],
      [() => set(crew, [socket, 1]), OWNER_PRICES],
      [() => set(null, ['x', 1], ['y', 0.004]), 'Цена должна быть больше нуля'],
      [() => set(null, [socket, 10_000_000.01], [clip, 0]), 'Цена слишком большая'],
      [
        () => set(null, ['x', 1]),
        'Таких работ нет в прайсе по умолчанию — возьмите id из get_price',
      ],
      [
        () => set(house, [clip, 1]),
        'Таких работ нет в прайсе объекта «Дом» — возьмите id из get_price',
      ],
      [() => set(house, [socket, 900], [clip, 1]), 'Цены уже такие — менять нечего'],
      [() => raise({}), 'Укажите процент или round_to — иначе менять нечего'],
      [() => raise({object_id: archived, percent: 5}), 'В прайсе нет работ'],
      [() => raiseOps(-100), 'Процент вне диапазона'],
      [() => raiseOps(NaN), 'Процент вне диапазона'],
    ];
    for (const [propose, message] of refusals) expectRefused(db, propose, message);
  });
});

describe('a merge', () => {
  it('of materials is made once', () => {
    const {db, material, apply} = openPrices();
    const [keep_id, drop_id] = [material(), material({name: 'ВВГ'})];
    // Proposing only reads; the names and units copied here are what the user sees and what
    // applying compares with later.
    const proposal = proposeMergeMaterials(db, {keep_id, drop_id, reason}, 'p');
    expect(proposal).toEqual({
      ...{id: 'p', reason, kind: 'merge_materials'},
      keep: {id: keep_id, name: 'Кабель', unit: 'м'},
      drop: {id: drop_id, name: 'ВВГ', unit: 'м'},
    });
    apply(proposal);
    expect(listMaterials(db)).toMatchObject([{id: keep_id}]);
    // The dropped material is gone from the list after the first merge, so the same proposal finds
    // nothing to merge again.
    expectRefused(db, () => apply(proposal), 'Материал уже удалён или объединён');
  });

  it('is made only of what still bears the names that the user has agreed to', () => {
    const {db, deps, material, socket, clip, apply} = openPrices();
    const [keep_id, drop_id] = [material(), material({name: 'ВВГ'})];
    // Both proposals are built before the renames, so they carry the old names. The ids stay valid
    // throughout; only the names can give the change away.
    const ofMaterials = proposeMergeMaterials(db, {keep_id, drop_id, reason}, 'p');
    const ofWorks = proposeMergeWorks(db, {keep_id: socket, drop_id: clip, reason}, 'p');
    updateMaterial(db, drop_id, {...getMaterialOrThrow(db, drop_id), name: 'Труба'}, deps);
    // Here the kept record is renamed, above it was the dropped one: between them the two cases
    // cover both sides of a merge.
    renameWorkType(db, socket, 'Щиток', deps);
    const renamed = (old: string, now: string) =>
      `«${old}» теперь «${now}» - спросите ассистента ещё раз`;
    expectRefused(db, () => apply(ofMaterials), renamed('ВВГ', 'Труба'));
    expectRefused(db, () => apply(ofWorks), renamed('Розетка', 'Щиток'));
  });

  it('of works is made once', () => {
    const {db, socket, clip, apply} = openPrices();
    const proposal = proposeMergeWorks(db, {keep_id: socket, drop_id: clip, reason}, 'p');
    apply(proposal);
    expect(listWorkTypes(db)).toMatchObject([{id: socket}]);
    expectRefused(db, () => apply(proposal), 'Работа уже удалена или объединена');
  });

  it('is refused for records that are not alike', () => {
    const {db, material, workType, socket} = openPrices();
    const cable = material();
    // Returns a function, so that the proposal is attempted inside `expectRefused` and not while
    // the table of cases is being built. The materials passed in are created at once, though.
    const cableWith = (drop_id: string) => () =>
      proposeMergeMaterials(db, {keep_id: cable, drop_id, reason}, 'p');
    const socketWith = (drop_id: string) => () =>
      proposeMergeWorks(db, {keep_id: socket, drop_id, reason}, 'p');
    // The drill differs from the cable both in unit and in being reusable, and the unit is what
    // gets reported. The next case keeps the unit, so that only the reusable flag is left to
    // object to.
    const refusals: [() => unknown, string][] = [
      [cableWith(socket), `Материала ${socket} нет — возьмите id из get_stock`],
      [cableWith(cable), 'Это один и тот же материал'],
      [
        cableWith(material({name: 'Бур', unit: 'шт', is_reusable: true})),
        'Разные единицы: «Кабель» — м, «Бур» — шт. Объединять нельзя.',
      ],
      [
        cableWith(material({is_reusable: true})),
        'Многоразовый инструмент и расходный материал не объединяются',
      ],
      [socketWith(cable), `Работы ${cable} нет — возьмите id из get_price`],
      [socketWith(socket), 'Это один и тот же вид работ'],
      [socketWith(workType()), 'Разные единицы: «Розетка» — шт, «Штроба» — м. Объединять нельзя.'],
    ];
    for (const [propose, message] of refusals) expectRefused(db, propose, message);
  });
});

describe('the fix of a finding', () => {
  const CHANGED = 'Находка уже исправлена или изменилась. Запустите проверку заново.';

  it('is made only while it is the one that was shown', () => {
    const {db, deps, socket, house, apply} = openPrices();
    // The finding comes from the fixture: the socket costs 900 ₽ on the house against 1 234,56 ₽
    // by default, and the remedy is to bring the house to the default.
    const {id: finding_id, detail} = auditFindings(db)[0]!;
    const proposal = proposeAuditFix(db, {finding_id}, 'p');
    expect(proposal).toMatchObject({findingId: finding_id, reason: detail, fix: {price: 123_456}});
    // A new default price changes what the remedy would write, so the proposal shown with 123_456
    // is out of date. Putting the price back makes the finding equal to the shown one, and the
    // same proposal works again.
    setWorkTypePrice(db, socket, 200_000, deps);
    expectRefused(db, () => apply(proposal), CHANGED);
    setWorkTypePrice(db, socket, 123_456, deps);
    apply(proposal);
    expect(listObjectPrice(db, house)).toMatchObject([{price: 123_456}]);
    // Once the prices agree the finding no longer exists, which gives the same refusal as a
    // changed one.
    expectRefused(db, () => apply(proposal), CHANGED);
  });

  it('can be proposed however many materials were written off at no cost', () => {
    const {db, deps, material, buy} = openWorkBooks();
    // Buys two and writes off one, then sets the cost to zero straight in the table, since booking
    // it the usual way would not leave such a row.
    const spendAtNoCost = (name: string) => {
      const material_id = material({name});
      buy(material_id, 2, 100);
      const spent = createManualWriteoff(db, {material_id, qty: 1}, deps);
      // As another device has entered it, which knew no price.
      db.update(writeoffs).set({cost: 0}).where(eq(writeoffs.id, spent)).run();
      return material_id;
    };
    ['Кабель', 'Гофра', 'Труба', 'Лента', 'Короб', 'Трос'].forEach(spendAtNoCost);
    const {findings} = READ_TOOLS.run_audit(db, {}, '') as {findings: unknown[]};
    // Takes the id just as `run_audit` hands it to the model and passes it through the tool's own
    // schema, so an id too long for the schema would fail here. Six materials make the full id
    // long, as it lists them.
    const args = ASSISTANT_TOOLS.propose_audit_fix.args.parse(findings[0]);
    const ofSix = proposeAuditFix(db, args, 'p');
    // A seventh material joins the same finding. The shortened id in `args` still leads to it, but
    // the proposal built for six no longer matches and must be refused.
    const cord = spendAtNoCost('Шнур');
    expectRefused(db, () => applyProposal(db, ofSix, deps), CHANGED);
    const atOldPrice = proposeAuditFix(db, args, 'p');
    // Another purchase of the cord changes the price at which its write-off would be valued, so
    // the amounts shown in `atOldPrice` are no longer right, though the set of materials is the
    // same.
    buy(cord, 9, 9000);
    expectRefused(db, () => applyProposal(db, atOldPrice, deps), CHANGED);
    applyProposal(db, proposeAuditFix(db, args, 'p'), deps);
    // The finding about costs is gone after applying; what remains comes from the cord having been
    // bought at two very different prices.
    expect(auditFindings(db).map(({kind}) => kind)).toEqual(['purchase_price_outlier']);
  });

  it('is refused where there is none', () => {
    const {db, deps, material} = openWorkBooks();
    const material_id = material();
    // Writing off what was never bought takes the stock to minus one, which yields a `neg:`
    // finding that only a person can settle.
    createManualWriteoff(db, {material_id, qty: 1}, deps);
    expectRefused(
      db,
      () => proposeAuditFix(db, {finding_id: 'neg:'}, 'p'),
      'Такой находки нет — запустите run_audit и возьмите finding_id оттуда',
    );
    expectRefused(
      db,
      () => proposeAuditFix(db, {finding_id: `neg:${material_id}`}, 'p'),
      'У этой находки нет автоматического исправления — объясните человеку, что сделать руками',
    );
  });
});

describe('a proposal for a form', () => {
  it('lists the works that the object lacks', () => {
    const {db, priced, house, clip, apply} = openPrices();
    const pull = () => proposePricePull(db, {object_id: house}, 'p');
    expect(pull()).toMatchObject({objectName: 'Дом', works: [{workTypeId: clip, price: 220}]});
    // Proposals of this kind are completed and saved on a screen, so applying one directly is
    // refused even when it is fresh.
    expectRefused(db, () => apply(pull()), 'Откройте «Проверить» и сохраните на экране');
    // One kopeck is enough: what counts is that the work is in the object's list, not what it
    // costs there.
    priced(house, 1, clip);
    const message = 'В «Дом» уже есть все работы прайса по умолчанию - подтягивать нечего';
    expectRefused(db, pull, message);
  });

  it('takes a tool into a receipt, and none into a write-off', () => {
    const {db, material, house} = openPrices();
    const drill = material({name: 'Бур', unit: 'шт', is_reusable: true});
    // The same line goes to both proposals, so the difference in the result comes from the kind
    // alone. For a write-off the line stays, with no material, and is not dropped.
    const lines = [{name: 'Бур', qty: 1, unit: ''}];
    expect(proposeReceipt(db, {object_id: null, lines}, 'p')).toMatchObject({
      ...{kind: 'receipt', reason: '', objectId: null, objectName: null},
      lines: [{materialId: drill}],
    });
    expect(proposeWriteoff(db, {object_id: house, lines}, 'p')).toMatchObject({
      ...{kind: 'writeoff', objectId: house, objectName: 'Дом'},
      lines: [{materialId: null}],
    });
  });

  it('needs an object for what the customer brings', () => {
    const {db, house} = openPrices();
    // `object_id` may be left out, but something the customer brings has to belong to an object.
    const add = (object_id?: string) =>
      proposeBuyAdd(db, {object_id, lines: [{name: 'Люстра', who: 'customer'}]}, 'p', '2026-03-10');
    expectRefused(db, add, '«Привезёт заказчик» - нужен объект: возьмите id из list_objects');
    expect(add(house)).toMatchObject({
      objectId: house,
      drafts: [{name: 'Люстра', who: 'customer'}],
    });
  });
});
