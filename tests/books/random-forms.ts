import {sql} from 'drizzle-orm';
import {expect} from 'vitest';
import type {openBooks} from './books';
import type {LeftForm} from './left-forms';
import {formsOf} from './left-forms';
import type {Dice} from './random-bookkeeping';

const KINDS = ['outputs', 'outputs', 'purchases', 'writeoffs', 'stock_moves', 'cash_ops'] as const;
type Kind = (typeof KINDS)[number];

const MOST_OPEN = 5;

/**
 * Forms are opened on stored records, often two on one, and saved once the books have moved on. A saved
 * form changes what was typed in it and nothing else. Gives the next of it.
 */
export function forms(
  books: ReturnType<typeof openBooks>,
  dice: Dice,
  anyRecord: (kind: Kind) => string | null,
): {next: () => {name: string; run: () => void}; closeAll: () => void} {
  const {db} = books;
  const openers = formsOf(books, dice);
  const open: {kind: Kind; id: string; form: LeftForm}[] = [];
  // A move that another one has left nothing to carry comes back with the next correction.
  const standing = (kind: Kind) =>
    kind === 'stock_moves' ? 'deleted_at is null or asked_qty is not null' : 'deleted_at is null';
  const count = (kind: Kind) =>
    db.all(sql.raw(`select count(*) live from ${kind} where ${standing(kind)}`));

  function openOne(): void {
    const [first] = open;
    const again = first && dice.chance(0.4) ? dice.pick(open) : null;
    const kind = again?.kind ?? dice.pick(KINDS);
    const id = again?.id ?? anyRecord(kind);
    const form = id && openers[kind](id);
    if (!form) return;
    open.push({kind, id, form});
    if (open.length > MOST_OPEN) open.shift();
  }

  function type(form: LeftForm): void {
    if (form.comeBack()) form.type();
  }

  function save({kind, form}: (typeof open)[number]): void {
    if (!form.comeBack()) return;
    if (dice.chance(0.5)) form.type();
    const [expected, before] = [form.expected(), count(kind)];
    form.save();
    expect(count(kind)).toEqual(before);
    if (expected) expect(form.record(), form.story()).toEqual(expected);
  }

  function next(): {name: string; run: () => void} {
    const left = dice.pick(open);
    if (!left || dice.chance(0.4)) return {name: 'open a form', run: openOne};
    const name = `of ${left.kind}`;
    if (dice.chance(0.3)) return {name: `type in a form ${name}`, run: () => type(left.form)};
    open.splice(open.indexOf(left), 1);
    return {name: `save a form ${name}`, run: () => save(left)};
  }
  return {next, closeAll: () => void open.splice(0)};
}
