import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {outputPhotos} from '#/db/schema/ledger';
import {getObjectFinance} from '#/ledger/objects/object-finance';
import {placeQty} from '#/ledger/stock/places';
import {acceptRequest} from '#/team/owner/apply/acceptance';
import {unreportedRequests} from '#/team/owner/apply/journal';
import {forgetOutcomes} from '#/team/owner/apply/outcomes';
import {teamSteps} from '#/team/passes/steps';
import {withCrew} from '../../../../tests/server/crew';
import {JPEG} from '../../../../tests/server/pictures';
import {applyDepsInMemory, commandDepsInMemory} from '../../../../tests/team/applying';
import {finishUnaccept} from './unaccept';

// The void matters: Vitest runs a function returned from beforeEach as a cleanup, and a spy is
// itself a function.
beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));
afterEach(() => void vi.restoreAllMocks());

const ANY_CALL = /^/;
/**
 * Money is in kopecks. The cable starts at 100 m, and the 12 m used leave 88; a second entry of
 * the same work would show in each of these numbers.
 */
const ONCE = {earned: 900_00, material: 564_00, labor: 540_00, cable: 88, photos: 1};
const NOT_AT_ALL = {earned: 0, material: 0, labor: 0, cable: 100, photos: 0};

/** A crew has sent ten metres of chasing with 12 m of the owner's cable and a photo. */
async function sentWork() {
  const {standIn, owner, member, space} = await withCrew();
  const {db, deps, files, client, team, house} = owner;
  const file = member.deps.newId();
  const photo = {uri: 'file:///photo.jpg', name: 'photo.jpg', type: 'image/jpeg'};
  member.files.set(photo.uri, JPEG);
  // The upload comes before the request, which refers to the file by its id.
  await member.team.uploadFile(space, house.id, file, photo);
  const materials = [{name: 'Кабель', unit: 'м', qty: 12}];
  const {id} = await member.post({files: [file], materials});
  const context = applyDepsInMemory(deps, files, client.razu, space);
  const onServer = async () => (await team.lookup(space, [id]))[0]!;
  // Looked up once, while still pending. Each accept passes this same view, even after an undo, as
  // a tap on an outdated screen would.
  const shown = await onServer();

  async function tail(): Promise<void> {
    const commandDeps = () => commandDepsInMemory(deps, files, client.razu, space);
    const given = {db, deps, client, space, applyDeps: () => context, commandDeps};
    for (const step of teamSteps().tail) await step.run(given);
  }

  function books() {
    const {earned, material, labor} = getObjectFinance(db, house.id);
    const photos = db.select().from(outputPhotos).all();
    return {
      ...{earned, material, labor},
      cable: placeQty(db, owner.materials.cable, house.id).own,
      photos: photos.filter(row => !row.deleted_at).length,
    };
  }

  /** As after a new start of the app; gives the status on which both sides have come to rest. */
  async function settled(): Promise<string> {
    // The faults go first, since the pass and the push below need the server to answer.
    standIn.faults.clear();
    forgetOutcomes();
    await tail();
    await owner.push();
    const {status, unaccept_phase} = await onServer();
    expect(books()).toEqual(status === 'applied' ? ONCE : NOT_AT_ALL);
    // Equal books aren't enough: no undoing may be left halfway, and no entered request may be
    // left unreported to the server.
    expect([unaccept_phase, unreportedRequests(db).size]).toEqual([null, 0]);
    return status;
  }

  return {
    faults: standIn.faults,
    tail,
    settled,
    approve: () => team.approve(space, id),
    accept: () => acceptRequest(db, team, space, shown, context),
    undo: async () => finishUnaccept(db, team, space, await team.unaccept(space, id), deps),
  };
}

// The number is how many calls get through before the fault. The two statuses are where things
// settle if the next call is lost on its way there, or if just its answer is. For the first call
// of an action they differ; later the server already knows the decision, so both are the same.
test.each([
  ['accept', 'approve', 0, 'pending', 'applied'],
  ['accept', 'the photo', 1, 'applied', 'applied'],
  ['accept', 'applied', 2, 'applied', 'applied'],
  ['undo', 'unaccept', 0, 'applied', 'pending'],
  ['undo', 'confirm', 1, 'pending', 'pending'],
] as const)('%s, cut at %s', async (action, _name, call, before, after) => {
  for (const [fault, status] of [
    ['dropRequest', before],
    ['loseAnswer', after],
  ] as const) {
    const work = await sentWork();
    if (action === 'undo') await work.accept();
    work.faults.add(ANY_CALL, (request, pass) => pass(request), call);
    work.faults[fault](ANY_CALL);

    await expect(work[action]()).rejects.toMatchObject({kind: 'network'});

    expect(await work.settled()).toBe(status);
    // Accepting must work from either outcome: it enters a pending request, and leaves an applied
    // one entered once.
    await work.accept();
    expect(await work.settled()).toBe('applied');
  }
});

test('undone and accepted again while the first acceptance was never reported', async () => {
  const work = await sentWork();
  // The approval and the photo get through and the closing report is lost, so the undo meets an
  // acceptance that the server hasn't heard the end of.
  work.faults.dropRequest(/applied$/);
  await expect(work.accept()).rejects.toThrow();
  await work.undo();
  await work.accept();
  expect(await work.settled()).toBe('applied');
});

test('two taps enter it once', async () => {
  const work = await sentWork();
  const [first, second] = await Promise.all([work.accept(), work.accept()]);
  expect(second).toEqual(first);
  expect(await work.settled()).toBe('applied');
});

test.each([/to-apply$/, /files\//, /applied$/])(
  'so does a tap while a pass waits for %s',
  async path => {
    const work = await sentWork();
    await work.approve();
    const held = work.faults.hold(path);
    const pass = work.tail();
    // Makes sure that the pass is in the middle of this call when the tap comes.
    await held.arrived;
    // Not awaited yet: if the tap waits for the pass, awaiting it before the release would hang
    // the test.
    const tap = work.accept();
    held.release();
    await Promise.all([pass, tap]);
    expect(await work.settled()).toBe('applied');
  },
);

test('a pass whose list has grown old brings no undone request back for good', async () => {
  const work = await sentWork();
  await work.approve();
  const held = work.faults.hold(/to-apply$/);
  const pass = work.tail();
  await held.arrived;
  // The undo runs to its end while the pass still waits for its list, so the pass goes on with a
  // request that is no longer approved.
  await work.undo();
  held.release();
  await pass;
  expect(await work.settled()).toBe('pending');
});
