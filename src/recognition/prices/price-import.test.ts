/*
 * Checks the whole way of a price list into the books: planning rows, materials and norms against
 * what is there, the user's answers, saving, and what is left over for another round. Many tests
 * plan first, then change the books, and only then apply, because a plan can be out of date by the
 * time it is saved. Each test gets its own database with one work in it, whose id the tests share
 * as `socket`. Results are mostly read back from the books rather than from the plan.
 */
import {beforeEach, describe, expect, it, test} from 'vitest';
import {mergeMaterials} from '#/assistant/audit/merge-materials';
import {mergeWorkTypes} from '#/assistant/audit/merge-works';
import type {Database} from '#/db/database';
import {materials as cards} from '#/db/schema/ledger';
import type {IncomingRow, ReviewRow} from '#/domain';
import {TOO_MUCH} from '#/ledger/limits';
import {createObject} from '#/ledger/objects/objects';
import {listNorms, upsertNorm} from '#/ledger/prices/norms';
import {syncObjectPrice} from '#/ledger/prices/object-price-list';
import {
  createWorkType,
  listWorkTypes,
  setWorkTypePrice,
  workTypeRefs,
} from '#/ledger/prices/work-types';
import {createMaterial, listMaterials} from '#/ledger/stock/materials';
import {forgetSuccessors} from '#/ledger/successors';
import {deleteWorkType} from '#/ledger/trash/deletion';
import {buildPriceTemplateXlsx} from '#/reports/documents/prices/price-workbooks';
import type {PriceImportResult} from '#/server/formats/price-import';
import {fixedDeps, memoryDb} from '../../../tests/support';
import {applyImport, applyReviewTx, changedNorms} from './apply-import';
import {keepImport, keptImport} from './kept-import';
import {readTemplates} from './price-files';
import type {ImportPlan} from './price-import';
import {asIt, planImport, planRows} from './price-import';
import {answerSimilar, leaveOut, setRowName} from './review-row';
import {importSummary, normLine, templateWarnings} from './review-texts';

const deps = fixedDeps();

/** Of a merge only the books tell on another device, or once the app has started anew. */
const forgetting = (goOn: (open: ImportPlan) => ImportPlan) => (open: ImportPlan) => {
  // Has to come before `goOn`, which may read the plan back from the books, so that both the
  // reading and the saving do without the remembered merges.
  forgetSuccessors();
  return goOn(open);
};

let db: Database;
let socket: string;

// Prices are in kopecks, so the one work that every test starts with costs 500 ₽.
beforeEach(() => {
  db = memoryDb();
  socket = createWorkType(db, {name: 'Розетка', unit: 'шт', default_price: 50000}, deps);
});

/**
 * With a null id the row can find its work by name only; a null price stands for an empty cell.
 */
const row = (name: string, price: number | null, id: string | null = null): IncomingRow => ({
  key: name,
  id,
  name,
  unit: 'шт',
  price,
});
const NOTHING_ELSE = {materials: [], norms: [], warnings: [], files: {}};
/**
 * Formatted amounts hold no-break spaces, which would make a comparison with text typed here fail
 * without a visible difference.
 */
const plain = (text?: string) => text?.replaceAll('\u00a0', ' ');
const prices = () => listWorkTypes(db).map(({name, default_price}) => [name, default_price]);

it('writes what was accepted', () => {
  // One row of each kind: the first finds its work by id and changes the price, the second has no
  // work and adds one, and the third has no price and so leaves no trace in the books.
  const rows = planRows(
    db,
    [row('Розетка', 60000, socket), row('Щит', 450000), row('Люстра', null)],
    'excel',
  );
  const outcome = db.transaction(tx => applyReviewTx(tx, rows, deps));
  const update = {work_type_id: socket, name: 'Розетка', old_price: 50000, price: 60000};
  expect(outcome).toMatchObject({added: 1, replaced: 1, updates: [update]});
  expect(prices()).toEqual([
    ['Розетка', 60000],
    ['Щит', 450000],
  ]);
});

describe('an accepted row that the price list no longer fits', () => {
  const panel = () => row('Щит', 450000);
  const lamp = row('Люстра', 100);

  // Each case gives the row, what happens to the books between planning and saving, and the row as
  // it must come back. The id «w» in the first belongs to no work, so that row is found by its
  // name. Only the last needs no change in between, as its price is too large from the start.
  test.each<[string, IncomingRow, () => void, Partial<ReviewRow>]>([
    [
      'another price',
      row('Розетка', 60000, 'w'),
      () => setWorkTypePrice(db, socket, 55000, deps),
      {status: 'change', price: 60000, accept: true, refusal: 'Цену уже поменяли: сейчас 550 ₽.'},
    ],
    [
      'its deletion',
      row('Розетка', 60000),
      () => deleteWorkType(db, socket, deps),
      {status: 'new', name: 'Розетка', price: 60000, accept: false, current: null},
    ],
    [
      'the same new work',
      panel(),
      () => createWorkType(db, {name: 'ЩИТ', unit: 'шт', default_price: 1}, deps),
      {status: 'similar', price: 450000, accept: false, asNew: false},
    ],
    [
      'an impossible price',
      row('Щит', 5e14),
      () => {},
      {status: 'new', price: 5e14, accept: true, refusal: TOO_MUCH},
    ],
  ])('is left to the user after %s, while the others are saved', (_, one, meanwhile, left) => {
    // The plan has to be made before `meanwhile` runs; made after it, the plan would already know
    // of the change and there would be nothing to notice on saving.
    const planned = {rows: planRows(db, [one, lamp], 'file'), ...NOTHING_ELSE};
    meanwhile();
    const outcome = applyImport(db, planned, deps);
    expect(outcome).toMatchObject({added: 1, replaced: 0});
    expect(outcome.rest?.rows.map(own => ({...own, refusal: plain(own.refusal)}))).toMatchObject([
      left,
    ]);
    expect(prices()).toContainEqual(['Люстра', 100]);
    // Guards against a row that is both handed back and written.
    expect(prices()).not.toContainEqual([one.name, one.price]);
  });

  it('waits with its norms and their materials, and is saved once the user has settled it', () => {
    const material = {name: 'Рейка', unit: 'шт', material_match: null, confidence: 1};
    const works = [
      {name: 'Щит', work_match: null, unit: 'шт', price: 450000, confidence: 1},
      {name: 'Бра', work_match: null, unit: 'шт', price: 100, confidence: 1},
    ];
    const norms = works.map(({name}) => ({
      work_name: name,
      material_name: 'Рейка',
      qty_per_unit: 2,
    }));
    const planned = planImport(db, {works, materials: [material], norms, warnings: []});
    // The new name is that of a work already in the books, so the row turns into a question, while
    // its norm still calls the work «Щит», as the document does.
    const rows = planned.rows.map(own => (own.name === 'Щит' ? setRowName(own, 'розетка') : own));
    const {rest} = applyImport(db, {...planned, rows}, deps);
    expect(rest).toMatchObject({
      rows: [{name: 'розетка', candidate: {id: socket}}],
      norms: [norms[0]],
    });
    // The answer false means that it isn't a new work, so the price goes to the existing «Розетка»
    // and the waiting norm follows it there. The material was saved in the first round, hence none
    // is added now.
    const settled = rest!.rows.map(own => answerSimilar(own, false));
    expect(applyImport(db, {...rest!, rows: settled}, deps)).toMatchObject({
      ...{added: 0, replaced: 1, materials: 0, norms: 1},
      rest: null,
    });
    expect(listNorms(db).map(own => own.work_name)).toEqual(['Бра', 'Розетка']);
    expect(prices()).toContainEqual(['Розетка', 450000]);
  });
});

it('keeps no list that has nothing to save and nothing to ask', () => {
  // All three calls use one database. The second gives the price that the work already has, and
  // its null shows that it also clears what the first call kept.
  const kept = (price: number) => {
    keepImport(
      db,
      {plan: {rows: planRows(db, [row('Розетка', price)], 'file'), ...NOTHING_ELSE}, saved: []},
      deps,
    );
    return keptImport(db) !== null;
  };
  expect([55000, 50000, 90000].map(kept)).toEqual([true, false, true]);
});

it('says which edits of the spreadsheet it leaves out', () => {
  // The row is tied to its work by id, so the other name in the file is not taken over. Both
  // warnings call the work by the name in the books, which is the one the user can look up.
  const rows = planRows(db, [row('Розетка двойная', null, socket)], 'excel');
  expect(templateWarnings(rows)).toEqual([
    'Цена пуста или не читается, останется прежняя: «Розетка».',
    'Из файла беру только цены, названия и единицы меняются в самом прайсе: «Розетка».',
  ]);
  expect(templateWarnings(planRows(db, [row('Розетка', 1, socket)], 'excel'))).toEqual([]);
});

it('reads several price lists as one, and none when another file is among them', async () => {
  const template = buildPriceTemplateXlsx(workTypeRefs(db));
  const file = (name: string) => ({uri: name, name, type: ''});
  // Only names that begin with «П» yield a real template. «Смета.xlsx» gets nine zero bytes: it
  // passes for a spreadsheet by its name and fails when it is read.
  const read = (uri: string) => Promise.resolve(uri.startsWith('П') ? template : new Uint8Array(9));
  const files = [file('Прайс.XLSX'), file('Прайс 2.xlsx')];
  // Both files hold the same work, yet its two rows stay apart, each with the number of its own
  // file. The types are empty, so the extension decides, in capitals too.
  expect((await readTemplates(files, read))?.map(({id, src}) => [id, src])).toEqual([
    [socket, [1]],
    [socket, [2]],
  ]);
  expect(await readTemplates([...files, file('Смета.xlsx')], read)).toBeNull();
  // The extension alone rules this list out, before the bytes of any file are read.
  expect(await readTemplates([...files, file('Прайс.pdf')], read)).toBeNull();
});

describe('a recognised price list', () => {
  const work = (name: string, price: number) => ({
    name,
    work_match: null,
    unit: 'шт',
    price,
    confidence: 1,
  });
  const material = (name: string, unit: string, material_match: string | null = null) => ({
    name,
    unit,
    material_match,
    confidence: 1,
  });
  const norm = (work_name: string, material_name: string) => ({
    work_name,
    material_name,
    qty_per_unit: 2,
  });
  // By default there is one work at the price it already has, so that a test about materials or
  // norms sees no change from works. A list passed in replaces the default whole.
  const plan = (result: Partial<PriceImportResult>) =>
    planImport(db, {
      works: [work('Розетка', 50000)],
      materials: [],
      norms: [],
      warnings: [],
      ...result,
    });
  const norms = () => listNorms(db).map(own => [own.work_name, own.material_name]);
  const CABLE = 'Кабель ВВГнг-LS 3×1,5';
  let cable: string;

  // Runs after the outer hook, so the card goes into the new database. Counts of materials below
  // therefore start from one.
  beforeEach(() => {
    cable = createMaterial(db, {name: CABLE, unit: 'м', is_consumable: false}, deps);
  });

  it('makes each new material once, and knows the old ones however they are written', () => {
    createMaterial(db, {name: 'Клей жёлтый', unit: 'шт', is_consumable: false}, deps);
    // The first two are the old glue: case, spaces and «ё» don't count, and an empty unit is read
    // as «шт». The next two are one new plug, whose made-up id matches no card and is passed over.
    // The last is counted in packs and so is a material of its own. That makes two new cards.
    const materials = [
      material(' клей  ЖЕЛТЫЙ', 'шт'),
      material('Клей жёлтый', ''),
      material('Дюбель', ' '),
      material('дюбель', 'шт', 'invented'),
      material('Дюбель', 'уп'),
    ];
    expect(applyImport(db, plan({materials}), deps)).toMatchObject({added: 0, materials: 2});
    expect(
      listMaterials(db)
        .map(({name, unit}) => `${name}, ${unit}`)
        .sort(),
    ).toEqual(['Дюбель, уп', 'Дюбель, шт', `${CABLE}, м`, 'Клей жёлтый, шт']);
  });

  it("writes a unit as the stock's own cards do, and keeps one of its own", () => {
    for (const [name, unit] of Object.entries({Рейка: 'шт', Лента: 'м.'})) {
      createMaterial(db, {name, unit, is_consumable: false}, deps);
    }
    // The first two have cards and leave their units alone, even the «м.» with its dot. The other
    // three are new and get the plain form: «п.м.» loses its last dot and is then understood as
    // «м».
    const materials = [
      material('рейка', 'шт.'),
      material('Лента', 'м'),
      material('Гофра', 'п.м.'),
      material('Плёнка', 'кв.м'),
      material('Щебень', 'т.'),
    ];
    const norms = [norm('Розетка', 'Гофра')];
    expect(applyImport(db, plan({materials, norms}), deps)).toMatchObject({materials: 3, norms: 1});
    const units = listMaterials(db).map(({name, unit}) => [name, unit]);
    expect(Object.fromEntries(units)).toEqual({
      ...{[CABLE]: 'м', Рейка: 'шт', Лента: 'м.'},
      ...{Гофра: 'м', Плёнка: 'м²', Щебень: 'т'},
    });
  });

  // A sack or bucket whose name tells its contents is counted by the contents, since norms are in
  // kilograms or litres. Without a weight in the name the sack stays, and the 2 kg of a drill
  // don't turn a piece into kilograms.
  it.each([
    ['Штукатурка Ротбанд 30 кг', 'мешок', 'кг'],
    ['Краска 9 л', 'ведро', 'л'],
    ['Штукатурка', 'мешок', 'мешок'],
    ['Дрель 2 кг', 'шт', 'шт'],
  ])('keeps «%s» by the %s in %s, as a receipt does', (name, written, unit) => {
    const planned = plan({materials: [material(name, written)]});
    expect(planned.materials).toMatchObject([{existingId: null, unit}]);
    applyImport(db, planned, deps);
    const card = listMaterials(db).find(own => own.name === name)!;
    expect(card.unit).toBe(unit);
    // The document says «мешок» again where the card now says «кг». The line still has to find
    // that card, or each later import would add another one.
    const [known] = plan({materials: [material(name, written)]}).materials;
    expect(known).toMatchObject({existingId: card.id, unit});
  });

  // The first differs from the card only in its alphabet and a space. Another size or another unit
  // is enough to make it a different material, however alike the names.
  it.each([
    ['Труба PPR 20мм', 'м', true],
    ['Труба PPR 25мм', 'м', false],
    ['Труба PPR 20мм', 'шт', false],
  ])('takes «%s», %s, for «Труба ППР 20 мм» in metres: %s', (name, unit, isKnown) => {
    const pipe = {name: 'Труба ППР 20 мм', unit: 'м', is_consumable: false};
    const existingId = createMaterial(db, pipe, deps);
    const [planned] = plan({materials: [material(name, unit)]}).materials;
    expect(planned!.existingId).toBe(isKnown ? existingId : null);
  });

  describe('for work that takes a pipe by a norm', () => {
    const PIPE = 'Труба ППР 20 мм';
    // Hides the outer `norm`: here the work is fixed and the quantity is 1.1, so that it can be
    // told from the 1.05 already in the books.
    const norm = (material_name: string) => ({
      ...{work_name: 'Розетка', material_name, qty_per_unit: 1.1},
    });
    const quantities = () => listNorms(db).map(own => [own.material_name, own.qty_per_unit]);
    let pipe: string;

    beforeEach(() => {
      pipe = createMaterial(db, {name: PIPE, unit: 'м', is_consumable: false}, deps);
      upsertNorm(db, {work_type_id: socket, material_id: pipe, qty_per_unit: 1.05}, deps);
    });

    // Without «мм» the name is only similar, not the same, so the pipe becomes a new card. Were
    // its norm added as well, each socket would use up 1.05 m of one pipe and 1.1 m of the other.
    it('adds none for another name of it, and says so', () => {
      const result = {materials: [material('Труба PPR 20', 'м')], norms: [norm('Труба PPR 20')]};
      const outcome = applyImport(db, plan(result), deps);
      expect(quantities()).toEqual([[PIPE, 1.05]]);
      expect(plain(importSummary(outcome, 0, false))).toBe(
        'материалов добавлено: 1\n\nНе добавлены нормы, с которыми похожий материал списывался бы дважды:\n• Розетка: «Труба PPR 20» (уже есть «Труба ППР 20 мм»)',
      );
    });

    it('takes its norm once the user has said that it is the same pipe', () => {
      const planned = plan({
        materials: [material('Труба PPR 20', 'м')],
        norms: [norm('Труба PPR 20')],
      });
      const [asked] = planned.materials;
      expect(asked).toMatchObject({isAsked: true, existingId: null});
      // Only the card changes. The recognised name stays in the material, and by it the norm for
      // «Труба PPR 20» reaches the old pipe and turns 1.05 into 1.1.
      const said = {
        ...planned,
        materials: [
          asIt(
            asked!,
            listMaterials(db).find(c => c.id === pipe)!,
          ),
        ],
      };
      expect(applyImport(db, said, deps)).toMatchObject({materials: 0, norms: 1, doubled: []});
      expect(quantities()).toEqual([[PIPE, 1.1]]);
      // Taking the answer back gives exactly the material that was asked about, question included,
      // because its name and unit are worked out anew from what was recognised.
      expect(asIt(said.materials[0]!, null)).toEqual(asked);
      // The next list finds it by that answer.
      const [known] = plan({materials: [material('Труба PPR 20', 'м')]}).materials;
      expect(known!.existingId).toBe(pipe);
    });

    it('names the quantity of his own that it would change', () => {
      const materials = [material('Рейка', 'шт'), material('Труба PPR 20мм', 'м')];
      const planned = plan({materials, norms: materials.map(({name}) => norm(name))});
      // The changes are keyed by the place of the norm in the plan. The rail at 0 has no norm in
      // the books to change, so only the pipe at 1 is there.
      const change = changedNorms(db, planned);
      expect(plain(normLine(planned.norms[1]!, change.get(1)))).toBe(
        'Розетка: Труба PPR 20мм - 1,05 → 1,1 на единицу',
      );
      // A material that the user leaves out takes its norm with it, even when it has a card, so no
      // change may be announced for it.
      const without = planned.materials.map(own => ({...own, include: false}));
      expect([change.size, changedNorms(db, {...planned, materials: without}).size]).toEqual([
        1, 0,
      ]);
      applyImport(db, planned, deps);
      expect(changedNorms(db, planned).size).toBe(0);
    });

    // The guard against double use doesn't apply when the document itself names both pipes. Nor
    // does it later stop 1.2 from replacing 1.1, as that pipe then has a norm of its own.
    it('adds both that a list names, and changes those that the user has', () => {
      const names = [PIPE, 'Труба PPR 20'];
      const result = {materials: names.map(name => material(name, 'м')), norms: names.map(norm)};
      applyImport(db, plan(result), deps);
      const both = [
        ['Труба PPR 20', 1.1],
        [PIPE, 1.1],
      ];
      expect(quantities()).toEqual(both);
      const again = {...norm('Труба PPR 20'), qty_per_unit: 1.2};
      applyImport(db, plan({materials: [material('Труба PPR 20', 'м')], norms: [again]}), deps);
      expect(quantities()).toEqual([['Труба PPR 20', 1.2], both[1]]);
    });
  });

  it('makes no twin of a material that has come since the review opened', () => {
    const planned = plan({materials: [material('Рейка', 'шт')], norms: [norm('Розетка', 'Рейка')]});
    applyImport(db, planned, deps);
    // The same plan still holds the material as new, with no card id. Saving has to look in the
    // books again instead of relying on it.
    expect(applyImport(db, planned, deps)).toMatchObject({materials: 0});
    expect([listMaterials(db).length, norms()]).toEqual([2, [['Розетка', 'Рейка']]]);
  });

  it.each([
    ['since the review opened', (open: ImportPlan) => open],
    ['on another device', forgetting(open => open)],
    ['while it lay unfinished', forgetting(() => keptImport(db)!.plan)],
  ])('goes to what a work and a material were merged into %s', (_, goOn) => {
    const planned = plan({
      works: [work('Розетка', 60000)],
      materials: [material('Кабель', 'м', cable)],
      norms: [norm('Розетка', 'Кабель')],
    });
    // Has to be kept before the merges, so that the stored plan names the work and the card that
    // are about to disappear.
    keepImport(db, {plan: planned, saved: []}, deps);
    syncObjectPrice(db, createObject(db, {name: 'Дом'}, deps), deps);
    const point = {name: 'Точка', unit: 'шт' as const, default_price: 50000};
    const wire = {name: 'Провод', unit: 'м', is_consumable: false};
    // The first id is the one that remains, and the second is merged into it. The plan still holds
    // the second, yet the price and the norm have to land on the first.
    mergeWorkTypes(db, createWorkType(db, point, deps), socket, deps);
    mergeMaterials(db, createMaterial(db, wire, deps), cable, deps);
    expect(applyImport(db, goOn(planned), deps)).toMatchObject({
      replaced: 1,
      norms: 1,
      rest: null,
    });
    expect([prices(), norms()]).toEqual([[['Точка', 60000]], [['Точка', 'Провод']]]);
  });

  it('ties norms to works and materials by the names that were recognised', () => {
    const planned = plan({
      works: [work('Розетка', 90000), work('Щит', 450000), work('Люстра', 0)],
      materials: [
        material('кабель ввг 3х1,5', 'М.', cable),
        material('Рейка', 'шт'),
        material('Крюк', 'шт'),
      ],
      norms: [
        norm('розетка', 'Кабель ВВГ 3×1.5'),
        norm('Щит', CABLE),
        norm('Щит', 'Рейка'),
        norm('Щит', 'Крюк'),
        norm('Люстра', 'Рейка'),
      ],
    });
    const rows = planned.rows.map(own =>
      own.name === 'Розетка' ? leaveOut(own) : setRowName(own, 'Сборка щита'),
    );
    const materials = planned.materials.map(own => ({...own, include: own.name !== 'Крюк'}));
    const outcome = applyImport(db, {...planned, rows, materials}, deps);
    expect(outcome).toMatchObject({
      ...{added: 1, replaced: 0, materials: 1, norms: 3, updates: []},
      // It has no price yet, so it is asked about again, with its norm.
      rest: {rows: [{incoming: {name: 'Люстра'}}], norms: [norm('Люстра', 'Рейка')]},
    });
    expect(norms()).toEqual([
      ['Розетка', CABLE],
      ['Сборка щита', CABLE],
      ['Сборка щита', 'Рейка'],
    ]);
    expect(importSummary(outcome, 0, true)).toMatch(
      /^новых работ: 1\nматериалов добавлено: 1\nнорм расхода: 3\n\n/,
    );
  });

  // The plan is complete in each case, and the norm fails only against the books. A quantity per
  // coil can't be written to a card in metres, and a deleted work or card must not come back
  // because a norm names it.
  test.each<[string, string, () => unknown]>([
    ['is counted in another unit', 'бухта', () => {}],
    ['has lost its work', 'м', () => deleteWorkType(db, socket, deps)],
    ['has lost its material', 'м', () => db.update(cards).set({deleted_at: deps.now()}).run()],
  ])('skips a norm that %s', (_, unit, meanwhile) => {
    const planned = plan({
      materials: [material('кабель', unit, cable)],
      norms: [norm('Розетка', 'кабель')],
    });
    meanwhile();
    expect(importSummary(applyImport(db, planned, deps), 0, true)).toBe('Изменений нет');
    expect(norms()).toEqual([]);
  });

  it('is saved whole or not at all', () => {
    const planned = plan({
      works: [work('Розетка', 60000)],
      materials: [material('Рейка', 'шт'), material(' ', 'шт')],
    });
    // The blank name makes saving throw. The new price and the rail, both valid by themselves,
    // must then be absent too: the work still costs 50 000 and the cable is the only card.
    expect(() => applyImport(db, planned, deps)).toThrow('Укажите название материала');
    expect([prices(), listMaterials(db).length]).toEqual([[['Розетка', 50000]], 1]);
  });
});
