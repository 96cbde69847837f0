import type {Database} from '#/db/database';
import {planOutputMove} from '#/ledger/output/output-edits';
import {objectWorksByIds} from '#/ledger/prices/object-price-list';
import type {Filled} from '#/widgets/forms/form-state';
import type {OpenedOutput} from './open-output';
import type {OutputEntry, OutputState} from './output-state';

type Texts = Readonly<Record<string, string>>;

/**
 * The form as it was typed, for a record that another screen has changed: what was typed for a work or
 * a material goes on with it, under the line that stands for it by now.
 */
export function typedOver(
  db: Database,
  {start: next}: OpenedOutput,
  {start, fields}: Pick<Filled<OpenedOutput>, 'start' | 'fields'>,
): OutputState {
  const {entry} = fields;
  const typed = Object.keys(entry.wo).filter(id => entry.wo[id] !== start.entry.wo[id]);
  const lineOf = (id: string) => {
    const stood = start.entry.woSwap[id];
    const line = materialLine(next.entry, stood ?? id);
    // What the user has put in the place of a material stays there, as long as the line does.
    const isLineGone = !(id in next.entry.wo) && line in next.entry.wo;
    return entry.woSwap[id] === stood || isLineGone ? line : id;
  };
  // The record may have been left without it, and its line starts off then.
  const on = typed.map(lineOf).filter(id => !(id in next.entry.wo) && !(id in entry.woOff));
  return {
    ...fields,
    entry: {
      ...entry,
      qty: carried(start.entry.qty, entry.qty, workLines(db, next, {start, fields})),
      wo: carried(start.entry.wo, entry.wo, lineOf),
      woSwap: carried(start.entry.woSwap, entry.woSwap, lineOf),
      woOff: {...entry.woOff, ...Object.fromEntries(on.map(id => [id, false]))},
    },
  };
}

/** What was typed goes to where `lineNow` says, and leaves its old line as it was read. */
function carried(start: Texts, fields: Texts, lineNow: (id: string) => string) {
  const texts = {...fields};
  for (const [id, text] of Object.entries(fields)) {
    const now = lineNow(id);
    if (text === start[id] || now === id) continue;
    if (start[id] === undefined) delete texts[id];
    else texts[id] = start[id];
    texts[now] = text;
  }
  return texts;
}

/** The line under which the material is written off: its own, or that of the one it was taken for. */
export function materialLine({wo, woSwap}: OutputEntry, materialId: string): string {
  return Object.keys(wo).find(id => woSwap[id] === materialId) ?? materialId;
}

/** On another object the works stand under lines of that object, which may have left its price list. */
function workLines(
  db: Database,
  {objectId, entry}: OutputState,
  {start, fields}: Pick<Filled<OpenedOutput>, 'start' | 'fields'>,
): (id: string) => string {
  const isMoved = objectId !== start.objectId && fields.objectId === start.objectId;
  if (!isMoved || !objectId) return id => id;
  const works = Object.keys(fields.entry.qty).map(object_work_id => ({object_work_id, price: 0}));
  const recorded = new Map(
    objectWorksByIds(db, Object.keys(entry.qty)).map(line => [
      line.work_type_id,
      line.object_work_id,
    ]),
  );
  const there = new Map(
    planOutputMove(db, works, objectId).map(line => [
      line.from_object_work_id,
      recorded.get(line.work_type_id) ?? line.to_object_work_id,
    ]),
  );
  return id => there.get(id) ?? id;
}
