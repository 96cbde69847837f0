import type {Database} from '#/db/database';
import {DomainError} from '#/db/domain-error';
import {formatDate} from '#/domain';
import {joinedVolume} from '#/ledger/output/output-drafts';
import {idNow} from '#/ledger/successors';
import {followed, renamed} from '#/ui/forms/follow';
import {isTyped} from '#/ui/forms/typed';

/** What a form starts from: its fields, and whatever else it read of the books. */
export interface Opened {
  start: object;
}

/** With the day of the record as a field like the others, as typed. */
export type Dated<Form extends Opened> = Form & {start: Form['start'] & {date: string}};

export function withDate<Form extends Opened & {date: string | null}>(opened: Form): Dated<Form> {
  const {date, start} = opened;
  return {...opened, start: {...start, date: date ? formatDate(date) : ''}};
}

export interface Filled<Form extends Opened> {
  opened: Form;
  /** The fields as the books had them when they were last read. */
  start: Form['start'];
  fields: Form['start'];
  /** The day that a new entry is for until the user names another. */
  today: string;
}

export interface FormState<Form extends Opened> extends Filled<Form> {
  /** What the form stands on was posted, deleted or merged away: nothing may be written from it. */
  isGone: boolean;
}

/** The date field of an entry on which nothing was typed yet: a day that nobody chose gives way to today. */
export function dateNow(typed: string, {today: before}: {today: string}, today: string): string {
  return typed === formatDate(before) ? formatDate(today) : typed;
}

/**
 * Reads what a form stands on, or what stands in its place by now; null when that is gone. It gives
 * `fields` of their own to a form that opens with something unsaved, as photos from the screen before,
 * and to one that is open already, and hands in its state, where what was typed can't stand beside the
 * new state.
 */
export type ReadForm<Form extends Opened> = (
  today: string,
  filled: Filled<Form> | null,
) => (Form & {fields?: Form['start']}) | null;

export function openForm<Form extends Opened>(
  read: ReadForm<Form>,
  today: string,
): FormState<Form> | null {
  const state = read(today, null);
  return state && {...opening(state, state.start), today, isGone: false};
}

/** What the reading gave for the fields counts once: the form it opens goes on from there. */
function opening<Form extends Opened>(
  {fields, ...opened}: Form & {fields?: Form['start']},
  otherwise: Form['start'],
) {
  return {opened: opened as Opened as Form, start: opened.start, fields: fields ?? otherwise};
}

/**
 * The same form after the books have changed, or on a new day. An entry that was begun stays one of the
 * day on which it was begun.
 */
export function followBooks<Form extends Opened>(
  db: Database,
  form: FormState<Form>,
  read: ReadForm<Form>,
  now: string,
  successorOf = (id: string) => idNow(db, id),
): FormState<Form> {
  const present = (fields: Form['start']) => renamed(fields, successorOf, joinedTexts);
  const {opened, ...rest} = form;
  const filled = {...rest, opened, start: present(rest.start), fields: present(rest.fields)};
  const today = isTyped(rest.start, rest.fields) ? rest.today : now;
  const state = read(today, filled);
  if (!state) return {...filled, isGone: true};
  const next = opening(state, filled.fields);
  return {
    ...next,
    fields: followed(filled.start, next.fields, next.start),
    today,
    isGone: false,
  };
}

/** For an action on the stored record that closes its form: what was typed there would be lost. */
export function requireStored(form: {isTyped: boolean}): void {
  if (form.isTyped) throw new DomainError('Сначала сохраните изменения этой записи');
}

function joinedTexts(kept: unknown, merged: unknown): unknown {
  return typeof kept === 'string' && typeof merged === 'string' ? joinedVolume(kept, merged) : kept;
}
