import {beforeEach, expect, test, vi} from 'vitest';
import {ConnectionLost, copierOf} from '../../../../tests/server/faults';
import type {WorkingMember} from '../../../../tests/team/member-books';
import {workingMember} from '../../../../tests/team/member-books';

/** What becomes of the call at which the member acts. */
const FATES = ['never arrives', 'loses its answer', 'arrives after the next pass', 'is answered'];
const ACTIONS = ['waits', 'edits', 'deletes'] as const;

/** Spaces, objects, a view, a cancel, twice an upload and a post, the statuses, payouts, handovers. */
const CALLS = 11;

const ANY_CALL = /^/;

beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));

/** Live outputs with their metres, by their note. */
type Live = Map<string, {id: string; qty: number}>;

/** A record that was sent and corrected since, and a new one; each has a photo. */
async function busyMember(phone: WorkingMember) {
  const live: Live = new Map();
  function save(note: string, qty: number): void {
    const changes = {note, photo_uris: [phone.photo(note)]};
    const before = live.get(note);
    live.set(note, {
      qty,
      id: before ? phone.edit(before.id, qty, changes) : phone.work(qty, changes),
    });
  }
  function removeAll(): void {
    live.forEach(({id}) => phone.remove(id));
    live.clear();
  }
  save('corrected', 5);
  await phone.pass();
  save('corrected', 6);
  save('new', 10);
  const actions = {
    waits: () => {},
    edits: () => live.forEach(({qty}, note) => save(note, qty + 1)),
    deletes: removeAll,
  };
  return {live, actions};
}

/** Runs a pass whose call of this number meets the fate; gives what is still on its way to the server. */
async function cutPass(phone: WorkingMember, call: number, fate: string, act: () => void) {
  const {faults} = phone.standIn;
  let deliver = (): Promise<unknown> => Promise.resolve();
  let isCut = false;
  faults.add(ANY_CALL, (request, pass) => pass(request), call);
  faults.add(ANY_CALL, async (request, pass) => {
    const copy = await copierOf(request);
    const isServed = fate === 'loses its answer' || fate === 'is answered';
    const response = isServed ? await pass(copy()) : null;
    if (fate === 'arrives after the next pass') deliver = () => pass(copy());
    act();
    isCut = true;
    if (response && fate === 'is answered') return response;
    throw new ConnectionLost();
  });
  const failed = await phone.pass().then(
    () => false,
    () => true,
  );
  expect({isCut, failed}).toEqual({isCut: true, failed: fate !== 'is answered'});
  return deliver;
}

const cases = FATES.flatMap(fate => ACTIONS.map(action => [fate, action] as const));

test.each(cases)(
  'whichever call %s while the member %s, each record waits once',
  async (fate, action) => {
    const phone = await workingMember();
    for (let call = 0; call < CALLS; call++) {
      const {live, actions} = await busyMember(phone);
      const deliver = await cutPass(phone, call, fate, actions[action]);
      await phone.pass();
      await deliver();

      const waiting = phone.standIn.crews.waiting();
      const held = waiting.map(({note, items, files}) => [note, items[0]!.qty, files.length]);
      expect(held.sort(), `call ${call}`).toEqual([...live].map(([note, {qty}]) => [note, qty, 1]));
      const open = phone.rows().filter(({status}) => status !== 'cancelled');
      expect(open.map(({request_id, status, error}) => [request_id, status, error]).sort()).toEqual(
        waiting.map(({id}) => [id, 'pending', null]).sort(),
      );
      actions.deletes();
      await phone.pass();
    }
  },
);

test('the calls that are cut are all the calls of the pass', async () => {
  const phone = await workingMember();
  await busyMember(phone);
  const before = phone.standIn.requests().length;
  await phone.pass();
  expect(phone.standIn.requests().length - before).toBe(CALLS);
});
