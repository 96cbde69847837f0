/*
 * Plays the user of the books for one made-up month: opens them with stock, norms and prices, then
 * makes up entries, types them in rightly or wrongly, and corrects or deletes them through the
 * program's own entry and ledger functions. What is said in an entry names sites, works and
 * materials by their place in the lists here, and ids are looked up only when it is entered, so
 * one story can be told again in freshly opened books. The string that entering gives back has to
 * be kept, since correcting and removing start from it. Dates come from the entry's day, while the
 * moment of entry comes from the clock in deps, which the caller moves.
 */
import {separateMoments} from '#/db/deps';
import type {Money} from '#/domain';
import {formatDate, groupBy, localDay, totalQty} from '#/domain';
import {openOutput} from '#/entry/output/open-output';
import {movedOutput} from '#/entry/output/output-move';
import type {OutputState} from '#/entry/output/output-state';
import {changeWorks, draftOf, withTypedWriteoff} from '#/entry/output/output-state';
import {volumesOf} from '#/entry/output/output-works';
import {postOutput} from '#/entry/output/post-output';
import {deleteRecord} from '#/entry/record/deletion';
import {updatePurchase} from '#/ledger/buying/purchase-edits';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {addBuyItem, deleteBuyItem, listOpenBuy, updateBuyItem} from '#/ledger/buying/buy-list';
import type {CashInput} from '#/ledger/money/cash';
import {createCashOp, updateCashOp} from '#/ledger/money/cash';
import {createObject, getObject} from '#/ledger/objects/objects';
import {normMaterials} from '#/ledger/output/norm-material';
import {saveManualDraft} from '#/ledger/output/output-drafts';
import {planOutputMove} from '#/ledger/output/output-edits';
import {setObjectMarkup} from '#/ledger/bills/markup';
import {takeByNewNorm, takenByOldNorm} from '#/ledger/output/recorded-norm';
import {correctRecordedPrices} from '#/ledger/output/recorded-price';
import {upsertNorm} from '#/ledger/prices/norms';
import {listObjectPrice, setObjectWorkPrice} from '#/ledger/prices/object-price-list';
import {createWorkType} from '#/ledger/prices/work-types';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {updateWriteoff} from '#/ledger/stock/writeoff-edits';
import {recordNow} from '#/ledger/trash/versions';
import {openBooks} from './books';
import {filledOutput} from './filled-output';
import type {Dice} from './random-bookkeeping';

export const SITES = ['Дом', 'Дача', 'Гараж'];
const ROOMS = ['Кухня', 'Спальня', ''];
/**
 * The order matters: norms, purchases and wishes point here by index, PRIMER is the last index,
 * and typedWork takes the first one for the material whose quantity may be typed by hand.
 */
export const MATERIALS = [
  {name: 'Кабель ВВГ', unit: 'м', price: 60_00},
  {name: 'Клипса', unit: 'шт', price: 5_00},
  {name: 'Розетка', unit: 'шт', price: 400_00},
  {name: 'Грунтовка', unit: 'л', price: 150_00},
];
/**
 * A norm is a pair of material index and quantity per unit of work. Ten units of the first work
 * thus ask for 10 × 1.05 = 10.5 of material 0 and 10 × 2 = 20 of material 1.
 */
export const WORKS = [
  {
    name: 'Прокладка кабеля',
    unit: 'м',
    price: 90_00,
    norms: [
      [0, 1.05],
      [1, 2],
    ],
  },
  {name: 'Монтаж розетки', unit: 'шт', price: 350_00, norms: [[2, 1]]},
  {name: 'Штробление', unit: 'м', price: 200_00, norms: []},
] as const;
const dayOf = (day: number) => `2026-03-${String(day).padStart(2, '0')}`;

/** In percent, on material. */
const MARKUP = 10;

/** Lies on the objects alone. */
const PRIMER = 3;

/**
 * Enough in the warehouse of what the norms ask for, and everything at one price: what is used then costs the same and
 * comes from the same place whenever it is entered.
 */
export function openMonth() {
  // The clock starts on the last day of February and the stock is dated the same, so it is there
  // before anything from day 1 on can draw on it.
  const books = openBooks('2026-02-28T05:00:00.000Z');
  const {db, deps} = books;
  const materials = MATERIALS.map(({name, unit}) => books.material({name, unit}));
  const works = WORKS.map(({name, unit, price, norms}) => {
    const work_type_id = createWorkType(db, {name, unit, default_price: price}, deps);
    for (const [material, qty_per_unit] of norms) {
      upsertNorm(db, {work_type_id, material_id: materials[material]!, qty_per_unit}, deps);
    }
    return work_type_id;
  });
  const sites = SITES.map(name => createObject(db, {name}, deps));
  // The same percent that markup.any gives, so a rightly entered markup changes nothing.
  for (const site of sites) setObjectMarkup(db, site, 'material', MARKUP, deps);
  materials.forEach((id, i) => {
    // Primer is bought once for each site and the other materials once with no site, which puts
    // them in the warehouse.
    for (const place of i === PRIMER ? sites : [null]) {
      books.buy(id, 5000, MATERIALS[i]!.price, place, {doc_date: '2026-02-28'});
    }
  });
  // Norms and prices may change during the month, but a work is found on a site by its type, so
  // callers needn't keep line ids. A work that the site's price list lacks makes this throw.
  const lineOf = (site: number, work: number) =>
    listObjectPrice(db, sites[site]!).find(line => line.work_type_id === works[work])!
      .object_work_id;
  return {...books, materials, works, sites, lineOf};
}

export type Books = ReturnType<typeof openMonth>;

/** What there is to enter, and how its screen does it. */
interface Kind<Said> {
  any: (dice: Dice, day: number) => Said;
  /**
   * Gives what correct and remove later take as their id. For a price or a norm that is the value
   * entered, as text, because the correction looks for what was recorded by it.
   */
  enter: (books: Books, said: Said) => string;
  /** What may be typed instead. */
  wrong: (dice: Dice, said: Said) => Said;
  correct: (books: Books, id: string, said: Said) => string;
  remove: (books: Books, id: string) => void;
}

export const today = ({deps}: Books) => localDay(deps.now());

/**
 * The site is an index into SITES, and volumes run parallel to WORKS, with 0 for a work that
 * wasn't done.
 */
interface Done {
  site: number;
  day: number;
  room: string;
  volumes: number[];
  /** So much of the first material instead of what the norms ask for. */
  typed?: number;
}

/**
 * Fills the form in the order a person would: works first, since the materials asked for follow
 * from them, then the first material, then room and date. It serves both a new output and a
 * correction, so what the state held before has to be replaced here.
 */
function typedWork(
  books: Books,
  state: OutputState,
  {site, day, room, volumes, typed}: Done,
): OutputState {
  const {db} = books;
  // The quantities are built anew, not added to the old ones, so a work with volume 0 gets no key:
  // [10, 0, 4] gives two lines, "10" and "4".
  const {entry, ...worked} = changeWorks(
    state,
    ({picked}) => ({
      picked,
      qty: Object.fromEntries(
        volumes.flatMap((qty, work) => (qty ? [[books.lineOf(site, work), String(qty)]] : [])),
      ),
    }),
    qty => normMaterials(db, volumesOf(qty)),
  );
  const [cable] = books.materials;
  const asked = normMaterials(db, volumesOf(entry.qty)).get(cable!)?.qty;
  // Where nothing else was typed, the norm's own figure is typed in, so a correction also replaces
  // a quantity mistyped earlier. If the works ask for none of this material, nothing is typed and
  // the entry stays as it was.
  const used = asked && withTypedWriteoff(entry, cable!, String(typed ?? asked));
  return {...worked, entry: {...(used || entry), note: room, date: formatDate(dayOf(day))}};
}

/**
 * Has to be read right after posting, as it simply takes the newest row that isn't deleted. With
 * no output at all it throws.
 */
const latestOutput = ({db}: Books) =>
  db.values<[string]>(
    'select id from outputs where deleted_at is null order by rowid desc limit 1',
  )[0]![0];

const work: Kind<Done> = {
  // The first work falls back to 10, so an output is never empty: [0, 0, 5] becomes [10, 0, 5].
  // The order of the draws is part of the story: moving one gives another month for the same seed.
  any: (dice, day) => {
    const volumes = WORKS.map((): number => (dice.chance(0.5) ? 1 + dice.upTo(30) : 0));
    const [first = 0, ...others] = volumes;
    const typed = dice.chance(0.2) && {typed: 1 + dice.upTo(50)};
    const done = {site: dice.upTo(1), day, room: dice.pick(ROOMS), ...typed};
    return {...done, volumes: [first || 10, ...others]};
  },
  // The whole list is built before one is picked, so the dice are thrown for the variants not
  // chosen, too. Volumes may slip to the neighbouring work, [10, 0, 5] becoming [0, 5, 10]. A
  // variant may also equal the truth, such as an earlier day for day 1, which stays 1.
  wrong: (dice, said) =>
    dice.pick([
      {...said, volumes: said.volumes.map(qty => qty * 10)},
      {...said, volumes: [...said.volumes.slice(1), said.volumes[0]!]},
      {...said, site: 1 - said.site},
      {...said, room: dice.pick(ROOMS)},
      {...said, typed: 1 + dice.upTo(50)},
      {...said, day: Math.max(1, said.day - dice.upTo(3))},
    ]),
  enter(books, said) {
    const {db, deps, sites} = books;
    const site = sites[said.site]!;
    const opened = openOutput(db, {objectId: site, workDate: dayOf(said.day)}, today(books))!;
    const state = typedWork(books, opened.start, said);
    saveManualDraft(db, site, draftOf(state.entry), deps);
    postOutput(db, opened, filledOutput(db, opened, state), deps);
    return latestOutput(books);
  },
  correct(books, id, said) {
    const {db, deps, sites} = books;
    const opened = openOutput(db, {editId: recordNow(db, 'output', id)}, today(books))!;
    const {saved, start} = opened;
    const site = getObject(db, sites[said.site]!)!;
    // Moving to another site comes before typing, because typedWork names works by the price lines
    // of the site that was meant.
    const state =
      start.objectId === site.id
        ? start
        : movedOutput(start, site, planOutputMove(db, saved!.items, site.id, saved!.output));
    postOutput(db, opened, filledOutput(db, opened, typedWork(books, state, said)), deps);
    return latestOutput(books);
  },
  remove: ({db, deps}, id) => deleteRecord(db, 'output', id, deps),
};

interface Bought {
  site: number | null;
  day: number;
  lines: {material: number; qty: number; price: Money}[];
  fromCustomer?: boolean;
}

/**
 * Only a purchase for a site can count as supplied by the customer, whereas cash_out follows the
 * flag alone.
 */
const purchaseOf = ({sites, materials}: Books, {site, day, lines, fromCustomer}: Bought) => ({
  is_customer_supplied: site !== null && fromCustomer === true,
  cash_out: !fromCustomer,
  doc_date: dayOf(day),
  object_id: site === null ? null : sites[site]!,
  items: lines.map(({material, ...line}) => ({...line, material_id: materials[material]!})),
});

const purchase: Kind<Bought> = {
  // Primer goes straight to a site and the rest to the warehouse, as in the opening stock, and at
  // the opening price. So a purchase entered late or twice doesn't change what a unit costs.
  any: (dice, day) => {
    const site = dice.pick([null, 0, 1]);
    const material = site === null ? dice.upTo(PRIMER - 1) : PRIMER;
    const line = {material, qty: 1 + dice.upTo(40), price: MATERIALS[material]!.price};
    return {site, day, lines: [line]};
  },
  wrong: (dice, said) =>
    dice.pick([
      {...said, lines: said.lines.map(line => ({...line, qty: line.qty * 10}))},
      {...said, lines: said.lines.map(line => ({...line, price: line.price * 10}))},
      {...said, site: said.site === null ? dice.upTo(1) : 1 - said.site},
      {...said, lines: said.lines.map(line => ({...line, material: dice.upTo(PRIMER)}))},
      {...said, fromCustomer: true},
      {...said, day: Math.max(1, said.day - dice.upTo(3))},
    ]),
  enter: (books, said) => createManualPurchase(books.db, purchaseOf(books, said), books.deps),
  correct: (books, id, said) => updatePurchase(books.db, id, purchaseOf(books, said), books.deps),
  remove: ({db, deps}, id) => deleteRecord(db, 'purchase', id, deps),
};

interface Paid extends Pick<CashInput, 'kind' | 'category' | 'amount'> {
  site: number;
  day: number;
}

const cashOf = ({sites}: Books, {site, day, ...paid}: Paid): CashInput => ({
  ...paid,
  object_id: sites[site]!,
  op_date: dayOf(day),
});

const payment: Kind<Paid> = {
  // Customer payments stand twice in the list to come up as often as both expenses together.
  // Amounts are whole multiples of 100_00.
  any: (dice, day) => ({
    ...dice.pick([
      {kind: 'in', category: 'customer_payment'} as const,
      {kind: 'in', category: 'customer_payment'} as const,
      {kind: 'out', category: 'consumables'} as const,
      {kind: 'out', category: 'fuel'} as const,
    ]),
    amount: 100_00 * (1 + dice.upTo(200)),
    site: dice.upTo(1),
    day,
  }),
  wrong: (dice, said) =>
    dice.pick([
      {...said, amount: said.amount * 10},
      {...said, site: 1 - said.site},
      {...said, day: Math.max(1, said.day - dice.upTo(3))},
    ]),
  enter: (books, said) => createCashOp(books.db, cashOf(books, said), books.deps),
  correct: (books, id, said) => updateCashOp(books.db, id, cashOf(books, said), books.deps),
  remove: ({db, deps}, id) => deleteRecord(db, 'cash', id, deps),
};

interface Used {
  site: number;
  day: number;
  qty: number;
}

const usedOf = ({sites, materials}: Books, {site, day, qty}: Used) => ({
  material_id: materials[PRIMER]!,
  object_id: sites[site]!,
  qty,
  for_date: dayOf(day),
});

/**
 * Primer is written off only by hand: the norms here never name it, so these entries don't mix
 * with what outputs take.
 */
const used: Kind<Used> = {
  any: (dice, day) => ({site: dice.upTo(1), day, qty: 1 + dice.upTo(9)}),
  wrong: (dice, said) =>
    dice.pick([
      {...said, qty: said.qty * 10},
      {...said, site: 1 - said.site},
      {...said, day: Math.max(1, said.day - dice.upTo(3))},
    ]),
  enter: (books, said) => createManualWriteoff(books.db, usedOf(books, said), books.deps),
  correct: (books, id, said) => updateWriteoff(books.db, id, usedOf(books, said), books.deps),
  remove: ({db, deps}, id) => deleteRecord(db, 'writeoff', id, deps),
};

interface Wanted extends Used {
  material: number;
}

/**
 * With no wrong variant, a wish is never given a mistake by the story. It can still be split when
 * a purchase is deleted, which joinWishes makes up for.
 */
const wish: Pick<Kind<Wanted>, 'any' | 'enter'> = {
  any: (dice, day) => ({...used.any(dice, day), material: dice.upTo(PRIMER)}),
  // Only primer is wanted for a site; for other materials the site drawn is dropped. The day isn't
  // passed on either.
  enter({db, deps, sites, materials}, {site, material, qty}) {
    const object_id = material === PRIMER ? sites[site]! : null;
    const item = {name: '', material_id: materials[material]!, object_id, qty};
    return addBuyItem(db, {...item, who: 'self'}, deps);
  },
};

/** Once one of two purchases is deleted, what it had brought is wanted again in a line of its own. */
export function joinWishes({db, deps}: Books): void {
  // Pieces of one wish share its moment of entry and material, and the caller moves the clock
  // between entries, so separate wishes stay apart. Pieces of 10 and 15 become 25 in the first
  // line, and the other is deleted.
  const wishes = groupBy(listOpenBuy(db), item => [item.created_at, item.material_id].join());
  for (const [first, ...others] of wishes.values()) {
    const qty = totalQty([first, ...others].map(item => ({qty: item.qty!})));
    updateBuyItem(db, first.id, {...first, qty}, deps);
    for (const {id} of others) deleteBuyItem(db, id, deps);
  }
}

interface Priced {
  site: number;
  work: number;
  price: Money;
}

/** As the question about the old price has it corrected wherever it stands. */
const price: Omit<Kind<Priced>, 'remove'> = {
  any: dice => ({site: dice.upTo(1), work: dice.upTo(2), price: 10_00 * (5 + dice.upTo(30))}),
  // The added 1 keeps a mistyped price from equaling a right one, as those are multiples of 10_00:
  // 100_00 becomes 100_001. The correction finds records by the old price, so it must not catch
  // others.
  wrong: (_, said) => ({...said, price: said.price * 10 + 1}),
  enter(books, {site, work, price}) {
    setObjectWorkPrice(books.db, books.lineOf(site, work), price, books.deps);
    return String(price);
  },
  // Here old is the mistyped price, not an id. The list gets the right price first, then what was
  // recorded at the old one is changed, billed work included.
  correct(books, old, said) {
    const {db, deps} = books;
    const line = books.lineOf(said.site, said.work);
    const change = {
      work_type_id: books.works[said.work]!,
      old_price: Number(old),
      price: said.price,
    };
    setObjectWorkPrice(db, line, said.price, deps);
    correctRecordedPrices(db, [{...change, lineIds: [line]}], separateMoments(deps), {
      withBilled: true,
    });
    return old;
  },
};

interface Normed {
  work: number;
  material: number;
  qty: number;
}

/** As the question about what was taken by the old norm has it corrected. */
const norm: Omit<Kind<Normed>, 'remove'> = {
  any: dice => ({work: dice.upTo(2), material: dice.upTo(PRIMER - 1), qty: 1 + dice.upTo(3)}),
  wrong: (_, said) => ({...said, qty: said.qty * 10}),
  enter(books, said) {
    upsertNorm(books.db, normOf(books, said), books.deps);
    return String(said.qty);
  },
  correct(books, old, said) {
    const {db, deps} = books;
    const right = normOf(books, said);
    // The new norm has to be in place before anything is taken by it. From then on the list no
    // longer holds the old figure, which is why it is handed over as a number.
    upsertNorm(db, right, deps);
    takeByNewNorm(db, right.material_id, takenByOldNorm(db, right, Number(old)), deps);
    return old;
  },
};

const normOf = ({works, materials}: Books, {work, material, qty}: Normed) => ({
  work_type_id: works[work]!,
  material_id: materials[material]!,
  qty_per_unit: qty,
});

interface MarkedUp {
  site: number;
  percent: number;
}

/** It is the same all month: what is billed late would have the later one. */
const markup: Omit<Kind<MarkedUp>, 'remove'> = {
  any: dice => ({site: dice.upTo(1), percent: MARKUP}),
  wrong: (_, said) => ({...said, percent: 2 * MARKUP}),
  enter({db, deps, sites}, {site, percent}) {
    setObjectMarkup(db, sites[site]!, 'material', percent, deps);
    return '';
  },
  // Setting the percent again is the whole correction, so the empty string from enter is never
  // needed.
  correct: (books, _, said) => markup.enter(books, said),
};

/** Any of them, as a story handles it that doesn't know which. */
export type AnyKind = Pick<Kind<object>, 'any' | 'enter'> & Partial<Kind<object>>;

/**
 * The keys are the names that steps of a story carry, so renaming one changes the story's lists as
 * well.
 */
export const KINDS = {work, purchase, payment, used, wish, price, norm, markup};
