/*
 * Lets a test play the owner who takes in crews' requests, on top of a phone that syncs. The
 * database, clock and sync are those of the phone that is passed in, and `tail` and `accept` share
 * one apply context built when the device is made. `pass` syncs and then runs the tail, after
 * which a test can accept a request or undo that.
 */
import {expect} from 'vitest';
import {createObject} from '#/ledger/objects/objects';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {acceptRequest} from '#/team/owner/apply/acceptance';
import type {MaterialChoices} from '#/team/owner/apply/material-choice';
import {finishUnaccept} from '#/team/owner/inbox/unaccept';
import {OwnerTail} from '#/team/passes/owner-tail';
import {teamSteps} from '#/team/passes/steps';
import type {ControlledStandIn} from '../server/controls';
import type {SyncingPhone} from '../sync/syncing-phone';
import {syncingPhone} from '../sync/syncing-phone';
import {applyDepsInMemory, commandDepsInMemory} from './applying';

export type OwnerDevice = ReturnType<typeof ownerDevice>;

/** One of the owner's devices, with its passes and what he decides on it about crews' requests. */
export function ownerDevice({db, deps, files, client, sync}: SyncingPhone, space: string) {
  const {team} = client;
  const context = applyDepsInMemory(deps, files, client.razu, space);
  async function tail(): Promise<void> {
    const commandDeps = () => commandDepsInMemory(deps, files, client.razu, space);
    const phone = {db, deps, scopedClient: () => client, applyDeps: () => context, commandDeps};
    await new OwnerTail(phone, teamSteps().tail).run(0);
  }
  return {
    ...{db, deps, sync, tail},
    // Counted from the phone's own time and not from the real clock: 10 minutes add 600,000 ms to
    // `deps.now()`.
    later: (minutes = 10) =>
      deps.at(new Date(Date.parse(deps.now()) + minutes * 60_000).toISOString()),
    // The outcome is checked before the tail starts, so a sync that ends as anything but `done`
    // fails the test here.
    async pass() {
      expect(await sync()).toMatchObject({kind: 'done'});
      await tail();
    },
    // Pass `shown` to decide on a copy of the request read earlier; without it the request is
    // looked up now, and the id has to be one that the lookup finds.
    async accept(id: string, choices?: MaterialChoices, shown?: OwnerRequest) {
      const request = shown ?? (await team.lookup(space, [id]))[0]!;
      return acceptRequest(db, team, space, request, context, choices);
    },
    // The server is asked first, and its answer is what `finishUnaccept` works from; if the call
    // rejects, that second half doesn't run.
    undo: async (id: string) =>
      finishUnaccept(db, team, space, await team.unaccept(space, id), deps),
  };
}

/** Signed in on another device, with an object of its own: books without one don't sync. */
export async function nextOwnerDevice(standIn: ControlledStandIn, space: string) {
  const phone = await syncingPhone(standIn);
  createObject(phone.db, {name: 'Баня'}, phone.deps);
  return ownerDevice(phone, space);
}
