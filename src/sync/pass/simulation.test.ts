/*
 * Runs a seeded simulation of syncing to its end, then checks what it gathered on the way and what
 * it left behind. The server's live records, with files compared by digest, are the one measure
 * for both phones, and each phone's stock is also checked against its own records.
 */
import {expect, onTestFailed, onTestFinished, test, vi} from 'vitest';
import {teamHasOutgoing} from '#/sync/capture/state';
import {CHANGED_ON_BOTH_SIDES} from '#/sync/pass/pull/remote-rows';
import {doubledNames} from '../../../tests/sync/desk';
import {
  liveInScope,
  liveOnServer,
  stockOnObjects,
  sumOfRecords,
} from '../../../tests/sync/expected-records';
import {doubledPresets} from '../../../tests/sync/picked-trade';
import {Simulation} from '../../../tests/sync/simulation';
import {digestOf} from '../../../tests/sync/syncing-phone';
import {seedsToRun} from '../../../tests/sync/troubles';

/**
 * Another account's phone, and an object that one phone has deleted and the other gone on with, which "Повторить"
 * settles.
 */
const EXPECTED_CONFLICTS = [
  'Общий учёт на этом телефоне принадлежит другому аккаунту',
  CHANGED_ON_BOTH_SIDES,
];

test.each(seedsToRun('1-6'))(
  'whatever happens, nothing is lost, doubled or misdirected: seed %i',
  async seed => {
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
    onTestFinished(() => warn.mockRestore());
    const simulation = new Simulation(seed);
    const {standIn, events, conflicts, clashes, early} = simulation;
    // Registered before the run, so that a run that throws also prints its seed and last 60
    // events.
    onTestFailed(() => console.error(`SEEDS=${seed} ended with\n${events.slice(-60).join('\n')}`));
    await simulation.run();

    // These reasons may occur but need not; any other one left over fails the test.
    for (const reason of EXPECTED_CONFLICTS) conflicts.delete(reason);
    expect([...conflicts]).toEqual([]);
    expect([...clashes]).not.toContain('material_stock');
    expect(early).toEqual([]);

    // Both phones must share one space: ensureTeamSpace takes over one that the server already
    // has.
    const [space, ...ofOthers] = standIn.spaces();
    expect(ofOthers).toEqual([]);
    const stored = standIn.spaceFiles(space!.id);
    const onServer = liveOnServer(standIn.spaceRecords(space!.id), reference =>
      digestOf(stored.find(({id}) => reference.endsWith(id))!.bytes),
    );
    for (const role of ['owner', 'second'] as const) {
      const {db, files} = simulation.phone(role);
      expect(teamHasOutgoing(db), role).toBe(false);
      expect(doubledPresets(db), role).toEqual([]);
      expect(doubledNames(db), role).toEqual([]);
      const onPhone = liveInScope(db, uri => digestOf(files.get(uri)!), onServer);
      expect(onServer, role).toEqual(onPhone);
      // Stock moved twice shows here even when all records agree.
      expect(stockOnObjects(db), `${role}'s stock`).toEqual(sumOfRecords(db));
    }
    expect(simulation.faults()).toEqual([]);
  },
);
