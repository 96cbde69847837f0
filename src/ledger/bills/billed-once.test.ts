/*
 * Takes one output worth 100 through moves between objects, new dates and deletion, with a report
 * sent before or midway, and checks the money of its home object at the end. The steps of
 * `openTravels` share one current output id and one clock, so their order is the order of the
 * calls. Work that a report has billed must come back billed, and work that a report went out
 * without must come back unbilled.
 */
import {expect, it, test} from 'vitest';
import {stamp} from '#/db/deps';
import {reports, trash} from '#/db/schema/records';
import {getObjectFinance} from '#/ledger/objects/object-finance';
import {
  deleteOutput,
  getOutputForEdit,
  planOutputMove,
  updateOutput,
} from '#/ledger/output/output-edits';
import {restoreFromTrash} from '#/ledger/trash/restore';
import {openWorkBooks} from '../../../tests/books/work-books';

/** Work for 100 on an object, which goes away and comes back an hour a step. */
function openTravels() {
  const {db, deps, object, priced, work} = openWorkBooks();
  // Counted up before use, so the first step is at 10:00 and the hour needs no padding; a
  // fifteenth step would pass 23:00.
  let hour = 9;
  const later = () => deps.at(`2026-03-10T${++hour}:00:00.000Z`);
  const [home, other, third] = [object(), object('Дача'), object('Гараж')];
  let output = work(home, priced(home));

  const bill = (total_billed: number) => {
    later();
    const period = {period_from: '2026-03-01', period_to: '2026-03-31'};
    // No lines are stored with it, so `reportContents` takes the held work from `total_fact`: 100
    // holds the output, 0 holds nothing.
    const sent = {object_id: home, total_fact: total_billed, total_billed, sent_at: deps.now()};
    db.insert(reports)
      .values({...stamp(deps), ...period, ...sent})
      .run();
  };
  const save = (changed: {object_id?: string; work_date?: string}) => {
    later();
    const {output: old, items} = getOutputForEdit(db, output)!;
    const {object_id, work_date} = {...old, ...changed};
    const plan = old.object_id === object_id ? [] : planOutputMove(db, items, object_id);
    const input = {object_id, work_date, items, writeoffs: []};
    // The returned id replaces the old one, so that the next step acts on the current record.
    output = updateOutput(db, output, input, deps, plan);
  };
  const saveOn = (object_id: string) => save({object_id});
  const date = (work_date: string) => save({work_date});
  const trashed = () => {
    later();
    deleteOutput(db, output, deps);
  };
  const restore = () => {
    later();
    restoreFromTrash(db, db.select().from(trash).get()!.id, deps);
  };
  const money = () => {
    // Reads the home object alone, so a scenario has to end with the output back there.
    const {billed, unbilled} = getObjectFinance(db, home);
    return {billed, unbilled};
  };
  return {home, other, third, bill, saveOn, date, trashed, restore, money};
}

type Travels = ReturnType<typeof openTravels>;

test.each<[string, (travels: Travels) => void]>([
  ['moved to another object and back', ({home, other, saveOn}) => [other, home].forEach(saveOn)],
  [
    'moved over two objects and edited on the way',
    ({home, other, third, saveOn}) => [other, other, third, third, home, home].forEach(saveOn),
  ],
  [
    'moved away and back twice',
    ({home, other, saveOn}) => [other, home, other, home].forEach(saveOn),
  ],
  [
    'dated after the report and back',
    ({date}) => ['2026-04-02', '2026-04-03', '2026-03-11'].forEach(date),
  ],
  [
    'deleted and restored',
    ({trashed, restore}) => {
      trashed();
      restore();
    },
  ],
])('billed work that was %s counts once', (_, travel) => {
  const travels = openTravels();
  travels.bill(100);
  travel(travels);
  expect(travels.money()).toEqual({billed: 100, unbilled: 0});
});

it('is still to be billed when a report went out without it meanwhile', () => {
  const moved = openTravels();
  moved.saveOn(moved.other);
  moved.bill(0);
  moved.saveOn(moved.home);
  // The report is for 0, yet `billed` is 100 as in the tests above; it is `unbilled` that tells
  // the outcomes apart.
  expect(moved.money()).toEqual({billed: 100, unbilled: 100});

  const restored = openTravels();
  restored.trashed();
  restored.bill(0);
  restored.restore();
  expect(restored.money()).toEqual({billed: 100, unbilled: 100});

  const dated = openTravels();
  dated.date('2026-04-02');
  dated.bill(0);
  ['2026-03-10', '2026-03-11'].forEach(dated.date);
  expect(dated.money()).toEqual({billed: 100, unbilled: 100});
});
