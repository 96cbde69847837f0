/*
 * Opens edit forms on stored records and plays a user who types, leaves, comes back and saves
 * while the books change underneath. `formsOf` describes for each kind of record how it is read,
 * typed in and saved, and `leave` runs that description and holds the form's state. Typing yields
 * both new fields and a function that makes the same change to the record's content. Replayed over
 * what the form was last opened with, these functions give the content to expect, which can be
 * compared with the record read afresh after saving.
 */
import {eq} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {DomainError} from '#/db/domain-error';
import {materials, objectWorks, workTypes} from '#/db/schema/ledger';
import {formatDate, parseRuDate, roundQty} from '#/domain';
import {readCash} from '#/entry/cash/cash-form';
import {openCash} from '#/entry/cash/open-cash';
import {readMove} from '#/entry/move/move-form';
import {openMove} from '#/entry/move/open-move';
import type {OpenedOutput} from '#/entry/output/open-output';
import type {OutputState} from '#/entry/output/output-state';
import {postOutput} from '#/entry/output/post-output';
import {readOutput} from '#/entry/output/read-output';
import {purchaseInput, purchaseLines} from '#/entry/purchase/purchase-form';
import {savePurchase} from '#/entry/purchase/purchase-record';
import {readPurchase} from '#/entry/purchase/read-purchase';
import {openWriteoff} from '#/entry/writeoff/open-writeoff';
import {readWriteoff} from '#/entry/writeoff/writeoff-form';
import {updateCashOp} from '#/ledger/money/cash';
import {listMaterials} from '#/ledger/stock/materials';
import {updateMove} from '#/ledger/stock/moves';
import {updateWriteoff} from '#/ledger/stock/writeoff-edits';
import {recordNow} from '#/ledger/trash/versions';
import type {Dated, FormState, Opened, ReadForm} from '#/widgets/forms/form-state';
import {followBooks, openForm, withDate} from '#/widgets/forms/form-state';
import type {openBooks} from './books';
import {filledOutput} from './filled-output';
import type {Dice} from './random-bookkeeping';

/** A form that stands open on a stored record while the user goes on elsewhere. */
export interface LeftForm {
  /** Looks at the books as a screen does that comes to the front; false when the record is gone. */
  comeBack(): boolean;
  /**
   * May be called several times; the changes add up, and a later one wins over an earlier one in
   * the same field.
   */
  type(): void;
  save(): void;
  /** The record as the form has to leave it; null where a merge makes that a matter of taste. */
  expected(): unknown;
  /**
   * Read from the books at the moment of the call, so it shows the result of `save` only when
   * called after it.
   */
  record(): unknown;
  /** What it was opened with, what was typed, and what it found when it came back. */
  story(): string;
}

/** What typing in a field does to the record. */
type Change<Content> = (now: Content) => Content | null;

/**
 * `type` returns two accounts of one edit, as text in the fields and as values in the content.
 * They have to agree, or `expected` differs from a record that was saved correctly.
 */
interface FormKind<Form extends Opened, Content> {
  read: ReadForm<Form>;
  contentOf: (opened: Form) => Content;
  type: (fields: Form['start']) => [fields: Form['start'], change: Change<Content>];
  save: (opened: Form, fields: Form['start']) => void;
}

function leave<Form extends Opened, Content>(
  db: Database,
  {read, contentOf, type, save}: FormKind<Form, Content>,
): LeftForm | null {
  const first = openForm(read, TODAY);
  if (!first) return null;
  let state: FormState<Form> = first;
  const changes: Change<Content>[] = [];
  const told: unknown[] = ['opened', contentOf(first.opened)];
  return {
    comeBack() {
      // `changes` is left as it is here: what was typed before is replayed over the newly opened
      // content.
      state = followBooks(db, state, read, TODAY);
      if (!state.isGone) told.push('came back', contentOf(state.opened), state.fields);
      return !state.isGone;
    },
    story: () => told.map(part => JSON.stringify(part)).join('\n'),
    type() {
      const [fields, change] = type(state.fields);
      state = {...state, fields};
      changes.push(change);
      told.push('typed', fields);
    },
    save: () => save(state.opened, state.fields),
    // Null sticks: once one change can't tell the outcome, the later ones aren't asked. With a
    // quantity of 12.5 and then a new day typed, the opened content comes out with both replaced.
    expected: () =>
      changes.reduce<Content | null>((now, change) => now && change(now), contentOf(state.opened)),
    record: () => contentOf(read(TODAY, null)!),
  };
}

/**
 * Opening, coming back and reading the record all use this one day, so a form never meets a change
 * of date.
 */
const TODAY = '2026-03-31';

/** The button of a form waits until all is entered. */
function entered<Input>(input: Input | null): Input {
  // Throws before anything is stored, so a half-filled form can't pass for a saved one.
  if (input === null) throw new DomainError('Заполнено не всё');
  return input;
}

/**
 * Forms take a decimal comma: 12.345 is typed as "12,345".
 */
const asText = (qty: number) => String(qty).replace('.', ',');

/**
 * Lines with the same id are added up, so [a, 2] and [a, 3] give {a: 5}. Rounding at each step
 * keeps binary fractions from building up and spoiling an exact comparison.
 */
function sums(lines: readonly (readonly [id: string, qty: number])[]): Record<string, number> {
  const byId: Record<string, number> = {};
  for (const [id, qty] of lines) byId[id] = roundQty((byId[id] ?? 0) + qty);
  return byId;
}

/** The ways to open a form on a stored record; each gives null where the record has no form. */
export function formsOf({db, deps}: ReturnType<typeof openBooks>, dice: Dice) {
  // A row that doesn't exist gives undefined, which isn't null, so it counts as not live, just as
  // a deleted one does.
  const isLive = (table: typeof materials | typeof workTypes, id: string) =>
    db.select().from(table).where(eq(table.id, id)).get()?.deleted_at === null;
  // Shared by all forms from one call of `formsOf`, so two forms open side by side don't type the
  // same quantity either.
  const typed = new Set<number>();
  /** Never the same twice, and more than norms ask for: what is typed as it stood is no change. */
  function anyQty(): number {
    // Works in thousandths to get three decimals: a roll of 2344 gives 12345 / 1000 = 12.345.
    const qty = (10_001 + dice.upTo(9000)) / 1000;
    if (typed.has(qty)) return anyQty();
    typed.add(qty);
    return qty;
  }
  let days = 0;
  // Day 0 of February is the last of January, so the first call gives 2026-01-31, the next
  // 2026-01-30, and so on backwards without repeating.
  const anyDay = () => new Date(Date.UTC(2026, 1, -days++)).toISOString().slice(0, 10);

  /** Quantity and day, which all the short forms have. */
  const typeQtyOrDay = <Fields extends {qty: string; date: string}>(
    fields: Fields,
  ): [Fields, Change<{qty: number; day: string}>] => {
    // Both are drawn though one is used, so the day moves on even when the quantity is typed.
    const [qty, day] = [anyQty(), anyDay()];
    return dice.chance(0.5)
      ? [{...fields, qty: asText(qty)}, now => ({...now, qty})]
      : [{...fields, date: formatDate(day)}, now => ({...now, day})];
  };

  function typeOutput(state: OutputState): [OutputState, Change<OutputContent>] {
    const {entry} = state;
    const qty = anyQty();
    const field = dice.pick(['note', 'qty', 'wo'] as const);
    if (field === 'note') {
      const note = `этаж ${qty}`;
      return [{...state, entry: {...entry, note}}, now => ({...now, note})];
    }
    const line = dice.pick(Object.keys(entry[field]));
    // A material line keeps the key it began with, while `woSwap` names what has been taken in its
    // place. `id` is the material that is really used.
    const id = field === 'wo' ? (entry.woSwap[line] ?? line) : line;
    const isTool = (of: string) =>
      db.select().from(materials).where(eq(materials.id, of)).get()?.is_reusable;
    // With no line to type in, or a reusable material on it, the form stays as it is and the
    // expected content with it.
    if (!id || isTool(id)) return [state, now => now];
    if (field === 'wo' && dice.chance(0.3)) return takeInstead(state, line, id);
    // The text goes under `line`, the expected quantity under `id`. If A was swapped for B, typing
    // 12,5 sets `wo[A]` but changes `used[B]`.
    const typed = {...state, entry: {...entry, [field]: {...entry[field], [line]: asText(qty)}}};
    if (field === 'wo') {
      // The materials are noted when the typing happens, but whether they are still live is asked
      // only when `expected` runs, so deletions in between count.
      const stood = Object.keys(entry.wo).map(of => entry.woSwap[of] ?? of);
      const change: Change<OutputContent> = now => {
        // What another screen has put in its place takes the typed quantity, and so does a merged one.
        const isTold = id in now.used && stood.every(of => isLive(materials, of));
        return isTold ? {...now, used: {...now.used, [id]: qty}} : null;
      };
      return [typed, change];
    }
    const stood = Object.keys(entry.qty).map(of => typeOfWork(db, of));
    // Content lists works by type, so the id of the object's work has to be translated before its
    // volume can be set.
    const type = typeOfWork(db, id);
    return [
      typed,
      now => {
        // A merge adds volumes up, and another work would bring material of its own.
        const isTold = stood.every(of => of in now.works && isLive(workTypes, of));
        return isTold ? {...now, works: {...now.works, [type]: qty}} : null;
      },
    ];
  }

  /** Another material was taken than the one that stands there. */
  function takeInstead(
    state: OutputState,
    line: string,
    old: string,
  ): [OutputState, Change<OutputContent>] {
    const {wo, woSwap} = state.entry;
    // Holds the original materials as well as their replacements, so the pick can't bring in one
    // that already has a line here.
    const used = new Set([...Object.keys(wo), ...Object.values(woSwap)]);
    const others = listMaterials(db).filter(({id, is_reusable}) => !is_reusable && !used.has(id));
    const taken = dice.pick(others)?.id;
    if (!taken) return [state, now => now];
    return [
      {...state, entry: {...state.entry, woSwap: {...woSwap, [line]: taken}}},
      now => {
        // Moves the quantity to the new material: {A: 4} becomes {B: 4}. The outcome is left open
        // if A is no longer used or live, or if B already has a quantity that this one would
        // overwrite.
        const {[old]: qty, ...rest} = now.used;
        if (qty === undefined || taken in rest || !isLive(materials, old)) return null;
        return isLive(materials, taken) ? {...now, used: {...rest, [taken]: qty}} : null;
      },
    ];
  }

  return {
    outputs: (editId: string) =>
      leave<OpenedOutput, OutputContent>(db, {
        read: readOutput(db, {editId}),
        contentOf: opened => outputContent(db, opened),
        type: typeOutput,
        // What was typed is a whole screen state, so it first passes through `filledOutput`, which
        // makes the items and write-offs to post.
        save: (opened, state) => postOutput(db, opened, filledOutput(db, opened, state), deps),
      }),

    purchases: (editId: string) =>
      leave(db, {
        read: readPurchase(db, {editId}),
        contentOf({edited}) {
          const {supplier, doc_date, object_id, total, is_customer_supplied} = edited!.purchase;
          const lines = edited!.items.map(item => [item.material_id, item.qty, item.price]);
          return {supplier, doc_date, object_id, total, is_customer_supplied, lines};
        },
        // Only the supplier is typed, so total, lines, date and object are expected to come
        // through the saving unchanged.
        type(fields) {
          const supplier = `База ${anyQty()}`;
          return [{...fields, supplier}, now => ({...now, supplier})];
        },
        save(opened, fields) {
          const {fromCustomer} = fields;
          const items = entered(purchaseLines(fields.lines, fromCustomer));
          const read = {items, docDate: parseRuDate(fields.date)!, fromCustomer};
          savePurchase(db, opened, purchaseInput(fields, read), deps);
        },
      }),

    writeoffs: (editId: string) =>
      leave(db, {
        // `recordNow` is asked at every read and not once in advance, so the form follows if its
        // answer changes while the form stands open.
        read: () => dated(openWriteoff(db, recordNow(db, 'writeoff', editId))),
        // Taken from the fields the form started with, not from those typed in later. The quantity
        // is text there, so "12,5" is turned back into 12.5 to compare as a number.
        contentOf: ({start: {material_id, place, qty}, date: day}) => ({
          ...{material_id, place, day},
          qty: Number(qty.replace(',', '.')),
        }),
        type: typeQtyOrDay as never,
        save: ({edited}, fields) => {
          const input = entered(readWriteoff(fields, parseRuDate(fields.date)));
          updateWriteoff(db, edited!.id, input, deps);
        },
      }),

    stock_moves: (editId: string) =>
      leave(db, {
        read: () => dated(openMove(db, {editId: recordNow(db, 'move', editId)}, TODAY)),
        contentOf: ({start: {material_id, from, to, qty}, date: day}) => ({
          ...{material_id, from, to, day},
          qty: Number(qty.replace(',', '.')),
        }),
        type: typeQtyOrDay as never,
        save: ({edited}, fields) => {
          updateMove(db, edited!.id, entered(readMove(fields, parseRuDate(fields.date))), deps);
        },
      }),

    cash_ops: (editId: string) =>
      leave(db, {
        read: () => {
          const opened = openCash(db, recordNow(db, 'cash', editId));
          // A refusal counts as no form at all, so `leave` returns null for it on opening.
          return dated('refusal' in opened ? null : opened);
        },
        // The amount in the start fields is text; it is dropped in favour of the stored number.
        contentOf: ({start: {amount: _, ...start}, date: day, edited}) => ({
          ...{...start, day},
          amount: edited!.amount,
        }),
        type(fields) {
          // Typed in rubles but stored in hundredths: 250 in the field is expected as 25000.
          const rubles = 1 + dice.upTo(5000);
          return [{...fields, amount: String(rubles)}, now => ({...now, amount: rubles * 100})];
        },
        save({edited, start}, fields) {
          updateCashOp(
            db,
            edited!.id,
            entered(readCash(fields, parseRuDate(fields.date), start)),
            deps,
          );
        },
      }),
  };
}

function dated<Form extends Opened & {date: string}>(opened: Form | null): Dated<Form> | null {
  return opened && withDate(opened);
}

interface OutputContent {
  place: string;
  day: string;
  note: string | null;
  /** By type, for the record may go to another object. */
  works: Record<string, number>;
  /**
   * By material, summed over all write-offs of the output.
   */
  used: Record<string, number>;
  photos: string[];
}

/**
 * Doesn't filter out deleted rows, so a work that was taken off still gives its type. An id
 * without a row throws.
 */
function typeOfWork(db: Database, objectWorkId: string): string {
  return db.select().from(objectWorks).where(eq(objectWorks.id, objectWorkId)).get()!.work_type_id;
}

/**
 * Needs an output that was opened from a saved one. Two lines of the same work type become one
 * sum, so how the volume is split among lines makes no difference.
 */
function outputContent(db: Database, {saved}: OpenedOutput): OutputContent {
  const {output, items, writeoffs, photos} = saved!;
  return {
    ...{place: output.object_id, day: output.work_date, note: output.note, photos},
    works: sums(items.map(item => [typeOfWork(db, item.object_work_id), item.qty])),
    used: sums(writeoffs.map(writeoff => [writeoff.material_id, writeoff.qty])),
  };
}
