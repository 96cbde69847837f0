/*
 * What may be deleted from the books, what is refused and what goes along with a deleted record is
 * checked here for objects, materials and work types. Most tests open a site with two priced
 * works, add the records in question, move the clock to a later time and delete. The later time
 * then tells the rows marked by this deletion from those that were deleted before it. Refusals are
 * compared by their exact wording, so a changed text in the services has to be changed here too.
 */
import {eq} from 'drizzle-orm';
import {describe, expect, it} from 'vitest';
import {stamp} from '#/db/deps';
import {
  buyItems,
  consumptionNorms,
  materials,
  objects,
  objectWorks,
  workTypes,
} from '#/db/schema/ledger';
import {reports, trash} from '#/db/schema/records';
import {addBuyItem, deleteBuyItem, setBuyDone} from '#/ledger/buying/buy-list';
import {addGiven, RESERVED_MATERIAL} from '#/ledger/crews/reserve';
import {createCashOp} from '#/ledger/money/cash';
import {createObject} from '#/ledger/objects/objects';
import {createOutput} from '#/ledger/output/outputs';
import {listNorms, upsertNorm} from '#/ledger/prices/norms';
import {listObjectPrice, removeObjectWork} from '#/ledger/prices/object-price-list';
import {createWorkType, listWorkTypes} from '#/ledger/prices/work-types';
import {createMove} from '#/ledger/stock/moves';
import {addToPlace} from '#/ledger/stock/places';
import {useOnObject} from '#/ledger/stock/reusable';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {expectRefused, openBooks} from '../../../tests/books/books';
import {
  deleteMaterial,
  deleteObject,
  deleteWorkType,
  hideWorkType,
  setWorkTypeUnit,
  workTypeUsed,
} from './deletion';

const HAS_RECORDS =
  'На объекте есть записи - его можно убрать в архив: деньги, история и долг останутся';
const HAS_MOVEMENTS =
  'У материала есть движения - его можно объединить с другим, история перейдёт к нему';
/**
 * A week after the time at which the books open, 2026-03-10T09:00, so that a row marked now can't
 * be taken for one marked earlier.
 */
const LATER = '2026-03-17T09:00:00.000Z';

/**
 * The work types are created before the object, because the object's price list is expected to
 * hold a line for each of them. The first line belongs to the socket and the second to the lamp;
 * the tests rely on that order.
 */
function openSite() {
  const books = openBooks();
  const {db, deps} = books;
  const [socket, lamp] = ['Розетка', 'Светильник'].map(name =>
    createWorkType(db, {name, unit: 'шт', default_price: 1000}, deps),
  ) as [string, string];
  const site = createObject(db, {name: 'Дом'}, deps);
  const lines = listObjectPrice(db, site).map(line => line.object_work_id) as [string, string];
  return {
    ...books,
    socket,
    lamp,
    site,
    lines,
    // Null makes a draft, which goes with the object; a time makes a sent report, which keeps the
    // object from being deleted.
    report: (sent_at: string | null) => {
      const period = {period_from: '2026-03-01', period_to: '2026-03-31'};
      const amounts = {total_fact: 0, total_billed: 0};
      const row = {...stamp(deps), object_id: site, ...period, ...amounts, sent_at};
      db.insert(reports).values(row).run();
    },
    output: (line = lines[0]) =>
      createOutput(
        db,
        {
          object_id: site,
          work_date: '2026-03-10',
          items: [{object_work_id: line, qty: 1}],
          writeoffs: [],
        },
        deps,
      ),
  };
}

type Site = ReturnType<typeof openSite>;

describe('an object', () => {
  it('goes with its price list and drafts of reports, each marked with the one time', () => {
    const {db, deps, site, lines, report} = openSite();
    report(null);
    // Removed while the clock still shows the opening time, so this line is already deleted when
    // the object goes.
    removeObjectWork(db, lines[0], deps);
    deps.at(LATER);
    deleteObject(db, site, deps);
    const gone = {deleted_at: LATER, updated_at: LATER};
    expect(db.select().from(objects).all()).toMatchObject([gone]);
    expect(db.select().from(reports).all()).toMatchObject([gone]);
    const line = (id: string) => db.select().from(objectWorks).where(eq(objectWorks.id, id)).get();
    // The line that was removed earlier keeps its own time. Only the rows that went with the
    // object share the object's time, and that is how the two can be told apart.
    expect(line(lines[0])).toMatchObject({deleted_at: '2026-03-10T09:00:00.000Z'});
    expect(line(lines[1])).toMatchObject(gone);
    expect(db.select().from(trash).all()).toMatchObject([
      {kind: 'object', record_id: site, label: 'Объект · Дом'},
    ]);
    expectRefused(db, () => deleteObject(db, site, deps), 'Объект уже удалён');
  });

  // Each case leaves a single kind of trace on a new site, and any one of them is enough for the
  // refusal. The last shows that stock is compared with exact zero: 0.001 still counts.
  it.each<[string, (site: Site) => void]>([
    ['work', ({output}) => void output()],
    ['a purchase', ({material, buy, site}) => void buy(material(), 1, 100, site)],
    [
      'money',
      ({db, deps, site: object_id}) =>
        void createCashOp(
          db,
          {kind: 'out', category: 'fuel', amount: 1, op_date: '2026-03-10', object_id},
          deps,
        ),
    ],
    [
      'a write-off',
      ({db, deps, material, site: object_id}) =>
        void createManualWriteoff(db, {material_id: material(), qty: 1, object_id}, deps),
    ],
    [
      'material that has only passed through',
      ({db, deps, material, buy, site, object}) => {
        // One unit is bought into the general stock, moved to the site and moved on to another
        // object. The site's balance is 1 - 1 = 0, so the moves themselves have to be what blocks
        // the deletion.
        const material_id = material();
        buy(material_id, 1, 100);
        const move = {material_id, qty: 1, move_date: '2026-03-10'};
        createMove(db, {...move, from_object_id: null, to_object_id: site}, deps);
        createMove(db, {...move, from_object_id: site, to_object_id: object()}, deps);
      },
    ],
    [
      'a tool that was used',
      ({db, deps, material, site: object_id}) => {
        // Nothing is bought or moved here; the recorded use by itself ties the tool to the object.
        const material_id = material({is_reusable: true});
        useOnObject(db, {material_id, object_id, use_date: '2026-03-10'}, deps);
      },
    ],
    ['a sent report', ({report, deps}) => report(deps.now())],
    [
      'a crumb of stock',
      ({db, deps, material, site}) => addToPlace(db, material(), site, {own: 0.001}, deps),
    ],
  ])('with %s can only be archived', (_, record) => {
    const books = openSite();
    record(books);
    const {db, deps, site} = books;
    expectRefused(db, () => deleteObject(db, site, deps), HAS_RECORDS);
  });

  // This object has no records, yet it is refused: whose object it is gets checked first, and the
  // answer is a different text.
  it('of a crew is its owner’s to delete', () => {
    const {db, deps, crewObject} = openBooks();
    const crew = crewObject();
    expectRefused(
      db,
      () => deleteObject(db, crew, deps),
      'Объект бригады удаляет заказчик: его можно убрать в архив',
    );
  });
});

describe('a material', () => {
  it('goes with its norms, and the buy list keeps its name', () => {
    const {db, deps, socket, material} = openSite();
    const cable = material();
    upsertNorm(db, {work_type_id: socket, material_id: cable, qty_per_unit: 2}, deps);
    // Three items that differ only in state: the first stays open, the second is done, the third
    // is deleted.
    const items = ['self', 'self', 'self'].map(() =>
      addBuyItem(db, {name: '', material_id: cable, who: 'self'}, deps),
    );
    setBuyDone(db, items[1]!, true, deps);
    deleteBuyItem(db, items[2]!, deps);
    deps.at(LATER);
    deleteMaterial(db, cable, deps);
    const gone = {deleted_at: LATER, updated_at: LATER};
    expect(db.select().from(materials).all()).toMatchObject([gone]);
    expect(db.select().from(consumptionNorms).all()).toMatchObject([gone]);
    // The link is cut on done and deleted items as well, and each takes over the material's name,
    // since it could no longer be looked up through the link.
    const unlinked = {material_id: null, name: 'Кабель', updated_at: LATER};
    expect(db.select().from(buyItems).all()).toMatchObject([unlinked, unlinked, unlinked]);
    expect(db.select().from(trash).all()).toMatchObject([{kind: 'material', record_id: cable}]);
    expectRefused(db, () => deleteMaterial(db, cable, deps), 'Материал уже удалён');
  });

  it('that has moved, or that a crew holds, stays', () => {
    const {db, deps, site, material, buy} = openSite();
    const cable = material();
    buy(cable, 5, 100);
    // Bought 5 and written off 5, so the stock is 0. The live purchase and write-off still count
    // as movements.
    createManualWriteoff(db, {material_id: cable, qty: 5}, deps);
    expectRefused(db, () => deleteMaterial(db, cable, deps), HAS_MOVEMENTS);
    // The movements are still there, but what a crew holds is checked before them, so the refusal
    // changes.
    const given = {id: 'given', member_id: 'ivan', object_id: site, part: 'own', qty: 1} as const;
    addGiven(db, {...given, material_id: cable, source: 'handover', ref_id: 'h'}, deps.now());
    expectRefused(db, () => deleteMaterial(db, cable, deps), RESERVED_MATERIAL);
  });
});

describe('a work type', () => {
  it('goes with its prices and norms, also once it is hidden, but only once', () => {
    const {db, deps, socket, site, material} = openSite();
    upsertNorm(db, {work_type_id: socket, material_id: material(), qty_per_unit: 2}, deps);
    // Hiding marks just the work type as deleted. It leaves the default list, while the object's
    // price list keeps both lines and nothing comes to the trash.
    hideWorkType(db, socket, deps);
    expect(listWorkTypes(db).map(({name}) => name)).toEqual(['Светильник']);
    expect(listObjectPrice(db, site)).toHaveLength(2);
    expect(db.select().from(trash).all()).toEqual([]);

    deps.at(LATER);
    // The hidden row already has a deletion time, and it is overwritten: the work type must carry
    // the same time as the prices and norms that go with it.
    deleteWorkType(db, socket, deps);
    expect(listObjectPrice(db, site).map(({name}) => name)).toEqual(['Светильник']);
    expect(listNorms(db)).toEqual([]);
    // A second deletion would part it from the rows that come back with it.
    deps.at('2026-03-18T09:00:00.000Z');
    deleteWorkType(db, socket, deps);
    // Hiding touches live rows only, so it can't move the time either.
    hideWorkType(db, socket, deps);
    const stored = db.select().from(workTypes).where(eq(workTypes.id, socket)).get();
    expect(stored).toMatchObject({deleted_at: LATER});
    expect(db.select().from(trash).all()).toMatchObject([{kind: 'work_type', record_id: socket}]);

    // As the sync brings it back, from another device.
    db.update(workTypes).set({deleted_at: null}).where(eq(workTypes.id, socket)).run();
    // The first line is still in the trash, but the work itself is live again, so this counts as a
    // new deletion and writes a second line.
    deleteWorkType(db, socket, deps);
    expect(listWorkTypes(db).map(({name}) => name)).toEqual(['Светильник']);
    expect(db.select().from(trash).all()).toHaveLength(2);
  });

  it('with recorded work keeps its unit and stays, also when the object dropped it', () => {
    const {db, deps, socket, lamp, lines, output, site} = openSite();
    output(lines[0]);
    // Takes the line off the object's price list, but the recorded output still points at it, and
    // the check for use reads removed lines too.
    removeObjectWork(db, lines[0], deps);
    expect([workTypeUsed(db, socket), workTypeUsed(db, lamp)]).toEqual([true, false]);
    expectRefused(
      db,
      () => deleteWorkType(db, socket, deps),
      'По этой работе есть выработка - её можно скрыть из прайса по умолчанию',
    );
    expectRefused(
      db,
      () => setWorkTypeUnit(db, socket, 'м', deps),
      'По этой работе уже есть выработка - единицу не сменить. Заведите новую работу с нужной единицей',
    );
    // The lamp has no output, so its unit may change, and the object's price list shows the new
    // one at once.
    setWorkTypeUnit(db, lamp, 'компл', deps);
    expect(listObjectPrice(db, site)).toMatchObject([{name: 'Светильник', unit: 'компл'}]);
  });
});
