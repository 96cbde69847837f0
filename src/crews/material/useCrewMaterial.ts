/*
 * Joins the phone's books with the server's balances for one crew and offers the owner's actions
 * on its material. The local part comes from a live query, while balances are fetched by load and
 * stay null until the server answers. Every action that changes something goes through act, which
 * runs it as a team task and loads the balances again afterwards.
 */
import {router} from 'expo-router';
import {useCallback, useEffect, useState} from 'react';
import {useOwnerTeam} from '#/crews/useOwnerTeam';
import {seedDeps} from '#/db/app-db';
import {DomainError} from '#/db/domain-error';
import {localDay} from '#/domain';
import {memberHasGiven} from '#/ledger/crews/reserve';
import type {GivenRow} from '#/server/formats/team/handovers';
import {goneCrews} from '#/team/crews/crew-rows';
import {requestTeamRetry, teamExclusive} from '#/team/hosts/team-sync';
import {useTeamLive} from '#/team/hosts/useTeamLive';
import type {GiveInput} from '#/team/owner/handovers/gives';
import {cancelHandover, createHandover} from '#/team/owner/handovers/gives';
import {givenToPerson} from '#/team/owner/handovers/held-by-person';
import {decideReturn, takeBackRemainder} from '#/team/owner/handovers/returns';
import {syncHandovers} from '#/team/owner/handovers/sync-handovers';
import {showError} from '#/ui/errors/show-error';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useInFront} from '#/ui/navigation/useInFront';
import {mayTakeBack, nothingToTake, readCrewMaterial} from './crew-material';

export type CrewMaterial = ReturnType<typeof useCrewMaterial>;

/**
 * What the form supplies; the member, date and space are added in this hook.
 */
type Give = Pick<GiveInput, 'brigade' | 'object_id' | 'source_object_id' | 'lines'>;

/**
 * Turns a rejected promise into undefined, which lets load carry on after a failed step.
 */
const ignore = () => {};

/** One crew's material by the phone's books and by the server, and all that the owner does with it. */
export function useCrewMaterial(id: string) {
  const team = useOwnerTeam();
  const {api, ensureSpace, w} = team;
  const {db, account} = w;
  const [local] = useDbQuery(() => readCrewMaterial(db, id), [db, id]);
  const [balances, setBalances] = useState<GivenRow[] | null>(null);
  const isInFront = useInFront();
  // Never reset after an action; the returned value is masked by team.busy instead, so an old name
  // doesn't show.
  const [pressed, setPressed] = useState<string | null>(null);

  // No task of the team, or a press during a slow load would be dropped; it waits at the gate instead.
  const load = useCallback(async () => {
    if (account === null) return;
    const space = await ensureSpace();
    // A failed sync doesn't stop the question that follows.
    await teamExclusive(() => syncHandovers(db, api(), space, seedDeps)).catch(ignore);
    // On failure the balances go back to null, so old figures are not shown as the server's
    // current ones.
    const given = await givenToPerson(db, api(), space, id).catch(ignore);
    setBalances(given ?? null);
  }, [account, api, db, ensureSpace, id]);
  // Only ensureSpace can still reject inside load: here that is shown, while the live refresh
  // swallows it.
  useEffect(() => void load().catch(showError), [load]);
  const refresh = useTeamLive({askServer: () => load().catch(ignore)});

  // If the work throws, neither done nor the reload runs, so forms keep their input. The reload
  // isn't awaited, so the task ends without waiting for it.
  function act(button: string, work: (space: string) => unknown, done?: () => void): void {
    void team.task(async () => {
      setPressed(button);
      const space = await ensureSpace();
      await teamExclusive(() => work(space));
      done?.();
      load().catch(ignore);
    });
  }

  return {
    ...local,
    team,
    crew: team.rows.find(row => row.id === id),
    goneHolders: goneCrews(team.rows).filter(row => memberHasGiven(db, row.id)),
    balances,
    refresh,
    /** The button whose action is under way. */
    pressed: team.busy ? pressed : null,
    give(give: Give, done: () => void) {
      // The day is fixed at the press, before any waiting for the space or the gate.
      const input = {...give, member_id: id, date: localDay(seedDeps.now())};
      act(
        'give',
        space => createHandover(db, {...input, space}, seedDeps),
        () => {
          done();
          requestTeamRetry();
        },
      );
    },
    cancel: (give: string) =>
      act(`cancel:${give}`, () => cancelHandover(db, give, seedDeps), requestTeamRetry),
    accept: (back: string) =>
      act(`accept:${back}`, space => decideReturn(db, api(), space, back, true, seedDeps)),
    reject: (back: string, reason: string, done: () => void) =>
      act(
        `reject:${back}`,
        space => decideReturn(db, api(), space, back, false, seedDeps, reason),
        done,
      ),
    /** The crew may have received it since the server was last asked, so that is asked again before it is refused. */
    askToTakeBack(object: string, ask: (rows: GivenRow[] | null) => void) {
      // Null balances count as a yes, so an unknown state leads to the question and not to a
      // refusal.
      if (mayTakeBack(balances, object)) {
        ask(balances);
        return;
      }
      act(`take:${object}`, async space => {
        await syncHandovers(db, api(), space, seedDeps);
        // Unlike in load, errors are not swallowed: a failed request must not be taken for an
        // empty balance.
        const given = await givenToPerson(db, api(), space, id);
        setBalances(given);
        if (!mayTakeBack(given, object)) throw new DomainError(nothingToTake(given, object));
        // The user may have left the screen during the requests, and then no question should pop
        // up.
        if (isInFront()) ask(given);
      });
    },
    takeBack: (object: string, how = {isUsed: false}) =>
      act(
        `take:${object}`,
        async space => {
          const lines = await takeBackRemainder(db, api(), space, id, object, seedDeps, how);
          // Zero lines means nothing was taken back; throwing also skips the step to the write-off
          // form.
          if (lines === 0) throw new DomainError(nothingToTake(balances, object));
        },
        () => {
          // For used material the write-off form opens with this object, but only after the
          // take-back succeeded and if the screen is still in front.
          if (how.isUsed && isInFront()) {
            router.push({pathname: '/writeoff/new', params: {lying: object}});
          }
        },
      ),
  };
}
