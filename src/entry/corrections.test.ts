/*
 * Checks that material follows when the volume of recorded work is corrected, and that a quantity
 * left behind is named to the user. openSite builds books with known prices, norms and stock, WAYS
 * makes the same correction by form, by dictation and by an owner's command, and booked reads the
 * outcome back, so one table of expectations serves the three. openForm stands for the form by
 * keeping its state and typing into it. Later groups cover older norms, substitutes, copies of a
 * record and parts without a norm. Tests build their own books, so the stock starts full in each.
 */
import {changedLine} from '#/ui/kit/line-key';
import {describe, expect, it, test} from 'vitest';
import {lineAmount, sumKopecks} from '#/domain';
import type {JobContext} from '#/ledger/jobs/jobs';
import {enqueueJob, settleJob, takeJob} from '#/ledger/jobs/jobs';
import type {VoiceOutputResult} from '#/ledger/jobs/voice-output-result';
import {normedWork} from '#/ledger/output/corrected-material';
import {normMaterials} from '#/ledger/output/norm-material';
import {getOutputForEdit} from '#/ledger/output/output-edits';
import {createOutput, listOutputs} from '#/ledger/output/outputs';
import {upsertNorm} from '#/ledger/prices/norms';
import {
  addObjectWork,
  objectWorksByIds,
  setObjectWorkPrice,
} from '#/ledger/prices/object-price-list';
import {listMaterials} from '#/ledger/stock/materials';
import {postDictation} from '#/recognition/voice/booking';
import {openDictation} from '#/recognition/voice/dictation';
import {pricedWorks} from '#/recognition/voice/what-is-meant';
import {chosenWork} from '#/recognition/voice/draft';
import {staleWriteoffs, withWorks} from '#/recognition/voice/followed-writeoffs';
import {startLines} from '#/reports/lines/draft-lines';
import {applyOwnerCommand} from '#/team/owner/commands/application';
import {filledOutput} from '../../tests/books/filled-output';
import {openWorkBooks} from '../../tests/books/work-books';
import {openOwnerBooks} from '../../tests/team/owner-books';
import type {OutputParams} from './output/open-output';
import {openOutput} from './output/open-output';
import type {OutputState} from './output/output-state';
import {atListedPrice, withTypedWriteoff} from './output/output-state';
import {postOutput} from './output/post-output';
import {withVolumes} from './output/followed-material';
import {formWriteoffs, staleQuantities} from './output/writeoff-stock';

const DAY = '2026-03-10';
/**
 * The period of the bill in booked; DAY has to lie within it, or the bill would be empty.
 */
const MARCH = {from: '2026-03-01', to: '2026-03-31'};

/**
 * A material that is missing here isn't written off at all.
 */
type Used = Partial<Record<'cable' | 'clip' | 'wire' | 'foam' | 'thick', number>>;
type Volume = ['laying' | 'wiring', number];

/**
 * Laying cable costs 90 ₽ a metre and takes 1.05 m of cable at 60 ₽ and two clips at 5 ₽; wiring costs
 * 50 ₽ and takes a metre of wire at 20 ₽ and a clip. Of each material there is 1 000 in the warehouse.
 */
function openSite() {
  const books = openOwnerBooks();
  const {db, deps, house} = books;
  const stocked = (name: string, unit: string, price: number) => {
    const id = books.material({name, unit});
    // Prices are in kopecks. The 1000 is what booked subtracts from, so the two must change
    // together.
    books.buy(id, 1000, price);
    return id;
  };
  const materials = {
    cable: stocked('ВВГ', 'м', 60_00),
    clip: stocked('Клипса', 'шт', 5_00),
    wire: stocked('Провод', 'м', 20_00),
    foam: stocked('Пена', 'шт', 300_00),
    thick: stocked('ВВГ толстый', 'м', 80_00),
  };
  const work = (name: string, price: number, norms: Used) => {
    const line = addObjectWork(db, house, {name, unit: 'м', price}, deps);
    // The norm belongs to the type of work, not to the line in the object's price list, so the
    // type is looked up first.
    const {work_type_id} = objectWorksByIds(db, [line])[0]!;
    const setNorm = (material: keyof Used, qty_per_unit: number) =>
      upsertNorm(db, {work_type_id, material_id: materials[material], qty_per_unit}, deps);
    for (const [material, qty] of Object.entries(norms)) setNorm(material as keyof Used, qty);
    // setNorm is handed out so that a test can change a norm after the work was recorded.
    return {line, setNorm};
  };
  const works = {
    laying: work('Прокладка', 90_00, {cable: 1.05, clip: 2}),
    wiring: work('Проводка', 50_00, {wire: 1, clip: 1}),
  };
  const usedLines = (used: Used) =>
    Object.entries(used).map(([name, qty]) => ({material_id: materials[name as keyof Used], qty}));
  const itemsOf = (volumes: Volume[]) =>
    volumes.map(([name, qty]) => ({object_work_id: works[name].line, qty}));
  const record = (volumes: Volume[], used: Used) =>
    createOutput(
      db,
      {object_id: house, work_date: DAY, items: itemsOf(volumes), writeoffs: usedLines(used)},
      deps,
    );

  /** What has gone from the warehouse, what the one output holds, and what the next bill asks for. */
  const booked = () => {
    const [output, ...others] = listOutputs(db);
    // A correction has to leave one output; a second one would take the material twice.
    expect(others).toEqual([]);
    const {writeoffs} = getOutputForEdit(db, output!.id)!;
    const names = Object.entries(materials) as [keyof Used, string][];
    const gone = names.flatMap(([name, id]) => {
      const taken = 1000 - books.card(id)[0];
      // Rounding drops the binary remainder: 1000 - 993.334 isn't exactly 6.666. Untouched
      // material gets no key, so the tests list only what was used.
      return taken === 0 ? [] : [[name, Number(taken.toFixed(3))] as const];
    });
    const used = writeoffs.map(({material_id, qty}) => {
      return [names.find(([, id]) => id === material_id)![0], qty] as const;
    });
    // The stock and the lines of the output are two records of one thing; this fails if a
    // correction reaches only one of them.
    expect(Object.fromEntries(used)).toEqual(Object.fromEntries(gone));
    const bill = startLines(db, house, MARCH);
    const sums = bill.map(line => lineAmount(line.qty_billed, line.price_billed));
    // In roubles. Ten metres of laying make 900 for the work, 10.5 × 60 = 630 for cable and 20 × 5
    // = 100 for clips: 1630.
    return {used: Object.fromEntries(gone), bill: sumKopecks(sums) / 100};
  };
  return {...books, materials, works, usedLines, itemsOf, record, booked};
}

type Site = ReturnType<typeof openSite>;

/** As the form of the record, with each figure typed digit by digit. */
function openForm({db, deps}: Pick<Site, 'db' | 'deps'>, params: OutputParams) {
  const opened = openOutput(db, params, DAY)!;
  let state: OutputState = opened.start;
  const volume = (id: string, text: string) => {
    // withVolumes gets the change as a function and returns the state with its material brought in
    // line; `opened` stays what the record held at the start.
    state = withVolumes(db, opened, state, old => ({...old, qty: {...old.qty, [id]: text}}));
  };
  return {
    volume(id: string, qty: number) {
      const text = String(qty).replace('.', ',');
      // Starts from the empty field, so 10 passes through "", "1" and "10". The figures in between
      // must leave no trace in the material.
      for (let end = 0; end <= text.length; end++) volume(id, text.slice(0, end));
    },
    takeListed(id: string) {
      state = atListedPrice(state, id);
    },
    use(id: string, text: string) {
      // Typed by hand, unlike what `volume` works out, and so treated as the user's own quantity.
      state = {...state, entry: withTypedWriteoff(state.entry, id, text)};
    },
    named(): string[] {
      // Follows the form's own path: the filled output gives the works, these give the norms, and
      // the entry is held against both.
      const materials = new Map(listMaterials(db).map(material => [material.id, material]));
      const {items} = filledOutput(db, opened, state);
      const {norms} = formWriteoffs(db, opened, state, items, materials);
      return staleQuantities(db, materials, norms, state.entry, normedWork(db, items));
    },
    save: () => postOutput(db, opened, filledOutput(db, opened, state), deps),
  };
}

/** Each takes the record with these volumes and this material, and corrects its works only. */
const WAYS = {
  form(site: Site, before: Volume[], used: Used, after: Volume[]) {
    const form = openForm(site, {editId: site.record(before, used)});
    const volumes = new Map(after);
    // A work that is gone from `after` still has its line in the form, and is taken out by a
    // volume of zero.
    for (const [name] of before) if (!volumes.has(name)) form.volume(site.works[name].line, 0);
    for (const [name, qty] of after) form.volume(site.works[name].line, qty);
    // Asked before saving, while the form is still open, as the user would see it.
    const named = form.named();
    form.save();
    return named;
  },

  dictation(site: Site, before: Volume[], used: Used, after: Volume[]) {
    const {db, deps, house} = site;
    // The norms for the volumes before the correction, against which it is decided what has to be
    // said aloud.
    const norms = normMaterials(db, site.itemsOf(before));
    const taken = site.usedLines(used);
    const left = [...norms.keys()].filter(id => !taken.some(line => line.material_id === id));
    // Only what departs from the norm is told. With 105 m of cable and no clips for 100 m, the
    // cable matches and isn't mentioned, while the clips are told as zero, or the norm would put
    // them in.
    const told = [
      ...taken.filter(line => norms.get(line.material_id)?.qty !== line.qty),
      ...left.map(material_id => ({material_id, qty: 0})),
    ];
    const result: VoiceOutputResult = {
      transcript: '',
      items: site.itemsOf(before).map(({object_work_id: work_match, qty}) => {
        const price = {price: 0, amount: 0, spoken_price: null};
        return {work_name: 'работа', work_match, qty, unit: 'м', confidence: 1, ...price};
      }),
      writeoffs: told.map(({material_id: material_match, qty}) => {
        return {material_name: 'материал', material_match, qty, unit: '', reason: ''};
      }),
      buys: [],
      warnings: [],
    };
    // The cast lets the context hold just these fields.
    const context: JobContext = {
      kind: 'voice_output',
      object_id: house,
      ctx: {today: DAY},
    } as never;
    // openDictation reads a stored job, so the result goes through the queue as a finished one
    // would: put in, taken, settled.
    const id = enqueueJob(db, {payload_uri: 'clip.m4a', context}, deps);
    takeJob(db, id, 0);
    settleJob(db, id, {status: 'done', result_json: JSON.stringify(result)});
    const opened = openDictation(db, id)!;
    let draft = opened.start;
    // Lines are paired by position: the first of `after` corrects the first of `before`, also when
    // it is another work. `after` therefore may not be the longer one.
    after.forEach(([name, qty], key) => {
      const chosen = chosenWork(
        draft.items[key]!,
        pricedWorks(db, house).find(({id}) => id === site.works[name].line)!,
      );
      const text = String(qty);
      // First the work is chosen, then the field is emptied and typed in two steps. The material
      // is carried along after each, so an unfinished figure is tried here too.
      for (const changed of [chosen, {qty: ''}, {qty: text.slice(0, 1)}, {qty: text}]) {
        draft = withWorks(db, draft, changedLine(draft.items, key, changed));
      }
    });
    const named = staleWriteoffs(db, listMaterials(db), draft).map(issue => issue.text);
    postDictation(db, opened, draft, DAY, deps);
    return named;
  },

  async cabinet(site: Site, before: Volume[], used: Used, after: Volume[]) {
    const {db, deps, house} = site;
    const {now, sha1} = site.context;
    const output_id = site.record(before, used);
    // Carries works but no write-offs: applying the command has to work out the material from the
    // record.
    const payload = {output_id, object_id: house, work_date: DAY, items: site.itemsOf(after)};
    await applyOwnerCommand(db, {id: deps.newId(), kind: 'output_edit', payload}, {now, sha1});
    // There is no form that could name anything, so null makes the test skip that check.
    return null;
  },
};

/**
 * What 100 m of laying take: 100 × 1.05 of cable and 100 × 2 clips.
 */
const BY_NORM = {cable: 105, clip: 200};
const STAYED = 'объём работ изменился, списание осталось прежним';

/**
 * Without `before` and `used`, a row starts from 100 m of laying with material by norm. What
 * matched the norm follows the volume; another number stays, and the form names it in `named`.
 * Typed cable of 90 m stays at ten metres: 90 / 100 × 10 makes the 9 in the message, 10 × 1.05 the
 * 10,5. But 43 m, typed for two metres and corrected to forty, isn't named, as the norm asks for
 * 42. The bill is in roubles: for the typed quantity 900 + 5400 + 100 + 600 = 7000.
 */
const CORRECTIONS: [
  string,
  {before?: Volume[]; used?: Used; after: Volume[]; then: Used; bill: number; named?: string[]},
][] = [
  ['a smaller volume', {after: [['laying', 10]], then: {cable: 10.5, clip: 20}, bill: 1630}],
  ['a larger volume', {after: [['laying', 200]], then: {cable: 210, clip: 400}, bill: 32_600}],
  ['the same volume', {after: [['laying', 100]], then: BY_NORM, bill: 16_300}],
  [
    'a volume whose norm is rounded',
    {after: [['laying', 3.333]], then: {cable: 3.5, clip: 6.666}, bill: 543.3},
  ],
  ['another work', {after: [['wiring', 100]], then: {wire: 100, clip: 100}, bill: 7500}],
  [
    'a typed quantity',
    {
      used: {cable: 90, clip: 200, foam: 2},
      after: [['laying', 10]],
      then: {cable: 90, clip: 20, foam: 2},
      bill: 7000,
      named: [
        `«ВВГ»: ${STAYED} - 90\u00a0м, а при таком же расходе нужно 9\u00a0м, по норме - 10,5\u00a0м.`,
      ],
    },
  ],
  [
    'the volume for which the material was typed',
    {
      before: [['laying', 2]],
      used: {cable: 43, clip: 4},
      after: [['laying', 40]],
      then: {cable: 43, clip: 80},
      bill: 6580,
    },
  ],
  [
    'one of two works, of which the other took as much of a typed material',
    {
      before: [
        ['laying', 100],
        ['wiring', 24],
      ],
      used: {cable: 105, wire: 24, clip: 224, foam: 24},
      after: [
        ['laying', 10],
        ['wiring', 24],
      ],
      then: {cable: 10.5, wire: 24, clip: 44, foam: 24},
      bill: 10_630,
    },
  ],
  [
    'material that was left out',
    {used: {cable: 105}, after: [['laying', 10]], then: {cable: 10.5}, bill: 1530},
  ],
  [
    'one of two works that take the same material',
    {
      before: [
        ['laying', 100],
        ['wiring', 50],
      ],
      used: {cable: 105, wire: 50, clip: 250},
      after: [
        ['laying', 10],
        ['wiring', 50],
      ],
      then: {cable: 10.5, wire: 50, clip: 70},
      bill: 5380,
    },
  ],
];

/**
 * Crosses each correction with each way, so a new row is at once tried in the three of them.
 */
const EVERY = CORRECTIONS.flatMap(([name, correction]) =>
  (['form', 'dictation', 'cabinet'] as const).map(way => [name, way, correction] as const),
);

test.each(EVERY)('%s, corrected by %s, takes its material along', async (_, way, correction) => {
  // The defaults match the usual case of the table; a row without `named` expects silence.
  const {before = [['laying', 100]], used = BY_NORM, after, then, bill, named = []} = correction;
  const site = openSite();
  const said = await WAYS[way](site, before, used, after);
  expect(site.booked()).toEqual({used: then, bill});
  // Who dictates names what he has used, however much work is heard.
  if (said) expect(said.sort()).toEqual(way === 'dictation' ? [] : named);
});

describe('a corrected record', () => {
  const toTen = (site: Site, id: string) => {
    const form = openForm(site, {editId: id});
    form.volume(site.works.laying.line, 10);
    return form;
  };

  it('keeps what an older norm gave, and names it', () => {
    const site = openSite();
    const id = site.record([['laying', 100]], BY_NORM);
    // Comes after the record, which was made at 1.05. Now 100 m would need 110, so 105 no longer
    // passes for a quantity by norm and stays, while the clips still match and fall to 20.
    site.works.laying.setNorm('cable', 1.1);
    const form = toTen(site, id);
    expect(form.named()).toEqual([`«ВВГ»: ${STAYED} - 105\u00a0м, а по норме нужно 11\u00a0м.`]);
    form.save();
    expect(site.booked().used).toEqual({cable: 105, clip: 20});
  });

  it('takes along what was used in place of the norm’s material', () => {
    const site = openSite();
    // The thick cable has no norm, but 105 m is just what the norm asks of the missing one, so it
    // follows in its stead to 10 × 1.05.
    toTen(site, site.record([['laying', 100]], {thick: 105, clip: 200})).save();
    expect(site.booked().used).toEqual({thick: 10.5, clip: 20});
  });

  it('is asked about two sections of a cable as one', () => {
    const site = openSite();
    // Neither section meets the norm alone, but 30 + 75 = 105 does. How the new 10,5 m should be
    // split isn't known, so both stay and share one message.
    const form = toTen(site, site.record([['laying', 100]], {cable: 30, thick: 75, clip: 200}));
    expect(form.named()).toEqual([
      `«ВВГ и ВВГ толстый»: ${STAYED} - 105\u00a0м, а по норме нужно 10,5\u00a0м.`,
    ]);
    // 3 + 75 is still too much, so the message remains; with 7,5 of the thick one the sum is 10,5
    // and it goes.
    form.use(site.materials.cable, '3');
    expect(form.named()).toHaveLength(1);
    form.use(site.materials.thick, '7,5');
    expect(form.named()).toEqual([]);
  });

  it('names what was used in its place in a quantity of its own, and no free line', () => {
    const site = openSite();
    const used = {thick: 90, clip: 200, foam: 2};
    const id = site.record([['laying', 100]], used);
    // A copy is a new record, in which 90 m for a hundred becomes 9 m for ten. It is never saved,
    // so booked still finds a single output.
    const again = openForm(site, {copyId: id});
    again.volume(site.works.laying.line, 10);
    const form = toTen(site, id);
    const named = `«ВВГ толстый»: ${STAYED} - 90\u00a0м, а при таком же расходе нужно 9\u00a0м, по норме - 10,5\u00a0м.`;
    // Done again for ten metres, the work takes as much a metre as before.
    expect([again.named(), form.named()]).toEqual([[], [named]]);
    form.save();
    expect(site.booked().used).toEqual({thick: 90, clip: 20, foam: 2});
  });

  it('names a typed quantity until it is typed again for the new volume, or the old one is back', () => {
    const site = openSite();
    const {cable} = site.materials;
    const form = openForm(site, {editId: site.record([['laying', 100]], BY_NORM)});
    // Typed while the volume is 100, so it belongs to that volume and isn't questioned until the
    // volume changes.
    form.use(cable, '90');
    expect(form.named()).toEqual([]);
    form.volume(site.works.laying.line, 10);
    expect(form.named()).toHaveLength(1);
    form.volume(site.works.laying.line, 100);
    expect(form.named()).toEqual([]);
    form.volume(site.works.laying.line, 10);
    // Differs from the norm of 10,5 m, but was typed after the volume, and so is taken as meant
    // for it.
    form.use(cable, '9');
    expect(form.named()).toEqual([]);
  });

  it('names material that is called like a work which has left it', () => {
    const site = openSite();
    // No norm links it to the work; only its name resembles that of the laying.
    const gasket = site.material({name: 'Прокладка резиновая', unit: 'шт'});
    site.buy(gasket, 10, 100_00);
    const items = site.itemsOf([
      ['laying', 100],
      ['wiring', 24],
    ]);
    const writeoffs = [...site.usedLines({foam: 2}), {material_id: gasket, qty: 7}];
    const work = {object_id: site.house, work_date: DAY, items, writeoffs};
    const form = openForm(site, {editId: createOutput(site.db, work, site.deps)});
    // While the laying keeps some volume, seven gaskets may still be right. At zero the work has
    // left the record, and they are named; the foam, whose name is like no work, isn't.
    form.volume(site.works.laying.line, 90);
    expect(form.named()).toEqual([]);
    form.volume(site.works.laying.line, 0);
    expect(form.named()).toEqual([`«Прокладка резиновая»: ${STAYED} - 7\u00a0шт.`]);
  });

  // The norm asks for 63 m on 60 m of laying. A told 60 equals the metres laid, so it follows to
  // 40; 65 is neither of the two and stays.
  it.each([
    ['goes along', 60, 40],
    ['stays in another number', 65, 65],
  ])('takes cable that was told in the metres of its laying: it %s', (_, told, then) => {
    const site = openOwnerBooks();
    const {db, deps, house} = site;
    const laying = {name: 'Прокладка кабеля', unit: 'м', price: 90_00} as const;
    const lineId = addObjectWork(db, house, laying, deps);
    const {work_type_id} = objectWorksByIds(db, [lineId])[0]!;
    const cable = site.material({name: 'Кабель ВВГнг-LS 3×1,5', unit: 'м'});
    site.buy(cable, 200, 58_00);
    upsertNorm(db, {work_type_id, material_id: cable, qty_per_unit: 1.05}, deps);
    const items = [{object_work_id: lineId, qty: 60}];
    const writeoffs = [{material_id: cable, qty: told}];
    const day = {object_id: house, work_date: DAY, items, writeoffs};
    // The new volume comes with the parameters, so the material has to follow on opening, without
    // any typing.
    openForm(site, {editId: createOutput(db, day, deps), lineId, qty: '40'}).save();
    expect(site.card(cable)[0]).toBe(200 - then);
  });

  it('gives the customer’s material back to him, and bills none of it', () => {
    const site = openSite();
    const {db, house, materials, buy, at, record} = site;
    // The second number of `at` is the customer's share. The record needs 105 m, so his 40 are
    // used up and 65 come from the warehouse.
    buy(materials.cable, 40, 0, house, {is_customer_supplied: true});
    const id = record([['laying', 100]], BY_NORM);
    expect(at(materials.cable, house)).toEqual([0, 0]);
    toTen(site, id).save();
    // Of the 10.5 m that are left, all are his: 40 - 10.5 = 29.5 return to him, and the warehouse
    // has its 65 back.
    expect(at(materials.cable, house)).toEqual([0, 29.5]);
    expect(at(materials.cable, null)).toEqual([1000, 0]);
    expect(getOutputForEdit(db, listOutputs(db)[0]!.id)!.writeoffs[0]).toMatchObject({cost: 0});
  });
});

it('takes no more from an owner’s object than lies there', () => {
  const {db, deps, crewObject, workType, priced, material, buy, at, work} = openWorkBooks();
  const [site, laying, cable] = [crewObject(), workType(), material()];
  const line = priced(site, 100, laying);
  upsertNorm(db, {work_type_id: laying, material_id: cable, qty_per_unit: 1}, deps);
  buy(cable, 20, 50_00, site);
  // Plenty in the warehouse, to show that it isn't drawn on for an owner's object.
  buy(cable, 500, 50_00);
  const writeoffs = [{material_id: cable, qty: 10}];
  const editId = work(site, line, {items: [{object_work_id: line, qty: 10}], writeoffs});
  const form = openForm({db, deps}, {editId});
  form.volume(line, 100);
  // The ten metres of the old record count as returned: 100 needed less the 20 that were brought
  // makes 80.
  const refusal = 'Не хватает на объекте бригады: 80\u00a0м «Кабель»';
  expect(() => form.save()).toThrow(refusal);
  // After the refusal the same form can still be corrected and saved; 20 - 1 leaves 19, so the
  // failed attempt took nothing.
  form.volume(line, 1);
  form.save();
  expect(at(cable, site)).toEqual([19, 0]);
});

it('keeps its price until the list’s is taken, whatever became of the list', () => {
  const site = openSite();
  const {db, deps, works} = site;
  setObjectWorkPrice(db, works.laying.line, 900_00, deps);
  // Recorded while the list says 900 ₽ and without material, so the bill is the work alone: 2 ×
  // 900, and later 2 × 90.
  site.record([['laying', 2]], {});
  setObjectWorkPrice(db, works.laying.line, 90_00, deps);
  // Looks the record up again for each edit instead of holding on to an id from before a save.
  const edit = () => openForm(site, {editId: listOutputs(db)[0]!.id});
  // Saving without a change must not bring in the price of the list.
  edit().save();
  expect(site.booked().bill).toBe(1800);
  const form = edit();
  form.takeListed(works.laying.line);
  form.save();
  expect(site.booked().bill).toBe(180);
});

describe('a repeated record', () => {
  it('takes up the norms that were made or changed since', () => {
    const site = openSite();
    const {db, deps, works} = site;
    const id = site.record([['laying', 100]], {cable: 105});
    // The clock moves on before the norms change, so that they count as made since the record.
    deps.at('2026-03-12T09:00:00.000Z');
    works.laying.setNorm('cable', 1.1);
    // Foam had no norm when the work was recorded, so the copy gains it: 100 × 0.01 = 1. Clips had
    // one and were still missing, so they stay out.
    works.laying.setNorm('foam', 0.01);
    openForm(site, {copyId: id}).save();
    const [copy] = listOutputs(db).map(output => getOutputForEdit(db, output.id)!.writeoffs);
    const used = copy!.map(line => [line.material_id, line.qty]);
    // The clips were left out on purpose.
    expect(used).toEqual(site.usedLines({cable: 110, foam: 1}).map(line => Object.values(line)));
  });

  // With no norm to go by, the old rate serves: 3 m of wire for ten metres become 2.1 for seven,
  // while the foam, counted in pieces, stays at 5. Material of two works follows if both shrink
  // alike, as 50 to 25 with both halved; if only one does, its share is unknown and 50 stays.
  it.each<[string, before: Volume[], used: Used, after: Volume[], then: Used]>([
    ['follows its one work', [['laying', 10]], {foam: 5, wire: 3}, [['laying', 7]], {wire: 2.1}],
    [
      'follows all of its works',
      [
        ['laying', 10],
        ['wiring', 4],
      ],
      {thick: 50},
      [
        ['laying', 5],
        ['wiring', 2],
      ],
      {thick: 25},
    ],
    [
      'stays where only one of them is another',
      [
        ['laying', 10],
        ['wiring', 4],
      ],
      {thick: 50},
      [['laying', 5]],
      {thick: 50},
    ],
  ])('takes material that no norm knows of: it %s', (_, before, used, after, then) => {
    const site = openSite();
    const id = site.record(before, used);
    const form = openForm(site, {copyId: id});
    for (const [name, qty] of after) form.volume(site.works[name].line, qty);
    form.save();
    const copy = listOutputs(site.db).find(output => output.id !== id)!;
    const lines = getOutputForEdit(site.db, copy.id)!.writeoffs;
    const taken = lines.map(({material_id, qty}) => ({material_id, qty}));
    // `then` overrides what was used before; a material that it doesn't mention must be copied
    // unchanged.
    expect(taken).toEqual(site.usedLines({...used, ...then}));
  });

  it('keeps what was typed for today', () => {
    const site = openSite();
    const id = site.record([['laying', 10]], {thick: 50});
    const form = openForm(site, {copyId: id});
    // Typed before the volume changes: following it, 50 m would have become 35, but the typed 40
    // has to stand.
    form.use(site.materials.thick, '40');
    form.volume(site.works.laying.line, 7);
    form.save();
    const copy = listOutputs(site.db).find(output => output.id !== id)!;
    expect(getOutputForEdit(site.db, copy.id)!.writeoffs).toMatchObject([{qty: 40}]);
  });
});

describe('parts without a norm', () => {
  type Done = Record<'basin' | 'toilet', number>;

  /** Basins and toilets were put in, with as many of each from the warehouse. */
  function openBathroom(done: Done, used: Done = done) {
    const site = openOwnerBooks();
    const {db, deps, house} = site;
    const thing = (name: string, work: string) => {
      const material = site.material({name, unit: 'шт'});
      site.buy(material, 10, 5000_00);
      // The price plays no part here, as these tests look at the stock only.
      return {material, work: addObjectWork(db, house, {name: work, unit: 'шт', price: 1}, deps)};
    };
    const things = {
      basin: thing('Раковина Cersanit 60', 'Установка раковины'),
      toilet: thing('Унитаз', 'Установка унитаза'),
    };
    const names = ['basin', 'toilet'] as const;
    // Lists both works each time, because the command in the test below sends the full list of a
    // record.
    const items = (volumes: Done) =>
      names.map(name => ({object_work_id: things[name].work, qty: volumes[name]}));
    const writeoffs = names.map(name => ({material_id: things[name].material, qty: used[name]}));
    const day = {object_id: house, work_date: DAY, items: items(done), writeoffs};
    const id = createOutput(db, day, deps);
    const taken = () => names.map(name => 10 - site.card(things[name].material)[0]);
    return {...site, things, items, id, taken};
  }

  // No norms are set, so a part has to be tied to its work otherwise. In the second row both
  // numbers are 2, and still only the basins may change. In the third, three basins for two
  // fittings don't match, so they stay.
  it.each<[string, done: Done, used: Done, now: number, taken: number[]]>([
    ['as many as were put in', {basin: 2, toilet: 1}, {basin: 2, toilet: 1}, 1, [1, 1]],
    ['more of them', {basin: 2, toilet: 2}, {basin: 2, toilet: 2}, 3, [3, 2]],
    ['another number', {basin: 2, toilet: 1}, {basin: 3, toilet: 1}, 1, [3, 1]],
  ])('go with their corrected work: %s', async (_, done, used, now, taken) => {
    const typed = openBathroom(done, used);
    const form = openForm(typed, {editId: typed.id});
    form.volume(typed.things.basin.work, now);
    form.save();

    const told = openBathroom(done, used);
    const lineId = told.things.basin.work;
    // The same correction through the parameters of the form, as told instead of typed.
    openForm(told, {editId: told.id, lineId, qty: String(now)}).save();

    const cabinet = openBathroom(done, used);
    const {now: clock, sha1} = cabinet.context;
    const items = cabinet.items({...done, basin: now});
    const payload = {output_id: cabinet.id, object_id: cabinet.house, work_date: DAY, items};
    const command = {id: cabinet.deps.newId(), kind: 'output_edit' as const, payload};
    await applyOwnerCommand(cabinet.db, command, {now: clock, sha1});

    // The three ways must leave the same stock, not just plausible ones.
    expect([typed, told, cabinet].map(books => books.taken())).toEqual([taken, taken, taken]);
  });

  it('are named where two sorts make up the number', () => {
    const site = openOwnerBooks();
    const {db, deps, house} = site;
    const price = {unit: 'шт', price: 1200_00} as const;
    const work = addObjectWork(db, house, {name: 'Монтаж смесителя', ...price}, deps);
    // One of each sort makes up the two that were fitted, so neither number equals the work's by
    // itself.
    const sorts = ['Смеситель Grohe', 'Смеситель Iddis'].map(name => {
      const material_id = site.material({name, unit: 'шт'});
      site.buy(material_id, 5, 4000_00);
      return {material_id, qty: 1};
    });
    const items = [{object_work_id: work, qty: 2}];
    const day = {object_id: house, work_date: DAY, items, writeoffs: sorts};
    const form = openForm(site, {editId: createOutput(db, day, deps)});
    expect(form.named()).toEqual([]);
    // One tap less, but nothing tells which sort it was: both stay and are named together, 2
    // against 1.
    form.volume(work, 1);
    const named = `«Смеситель Grohe и Смеситель Iddis»: ${STAYED} - 2\u00a0шт, а при таком же расходе нужно 1\u00a0шт.`;
    expect(form.named()).toEqual([named]);
    // Striking out one sort leaves a total of one, which fits the corrected work again.
    form.use(sorts[1]!.material_id, '0');
    expect(form.named()).toEqual([]);
  });
});
