/*
 * Joins a test phone to the team passes by giving them its database, clients and file access, and
 * the events that wake them. Table changes and the test's own signals travel through one emitter.
 * Member passes start at once, while owner passes follow the identity, starting anew whenever it
 * reports a change.
 */
import {EventEmitter} from 'node:events';
import {onTestFinished} from 'vitest';
import {VerifiedTeamFiles} from '#/sync/files/verified-files';
import {identityOf, watchIdentity} from '#/team/passes/identity-watch';
import {teamSteps} from '#/team/passes/steps';
import type {TeamSteps} from '#/team/passes/team-passes';
import {TeamPasses} from '#/team/passes/team-passes';
import type {Stop, TeamPhone} from '#/team/passes/team-phone';
import {connectionOf, watchTables} from '../sqlite';
import {applyDepsInMemory, commandDepsInMemory} from '../team/applying';
import type {TestPhone} from './phone';

type Hosted = Omit<TestPhone, 'files' | 'signIn'> & Partial<Pick<TestPhone, 'files'>>;

interface Options {
  steps?: TeamSteps;
  teamFiles?: TeamPhone['teamFiles'];
}

/**
 * Rejects instead of throwing at once, so a caller meets the failure where it awaits the file.
 */
const refuse = () => Promise.reject(new Error('This phone has no files.'));

function noFiles(): VerifiedTeamFiles {
  return new VerifiedTeamFiles({
    read: refuse,
    readToSend: refuse,
    hash: refuse,
    fileId: refuse,
    upload: refuse,
    download: refuse,
    save: refuse,
  });
}

/** Runs the phone's team work as the app's hosts do, by the clock of the process. */
export function hosted(
  {db, deps, client, scopedClient, sessionClient, breakOffTeam, files}: Hosted,
  {steps = teamSteps(), teamFiles = noFiles}: Options = {},
) {
  // Table names and the two app signals share this emitter, so `happens('online')` wakes listeners
  // just as a write to a watched table does.
  const events = new EventEmitter();
  function on(names: readonly string[], listener: () => void): Stop {
    names.forEach(name => events.on(name, listener));
    return () => names.forEach(name => events.off(name, listener));
  }
  watchTables(connectionOf(db), table => events.emit(table));
  const phone: TeamPhone = {
    db,
    deps: {now: () => new Date().toISOString(), newId: () => deps.newId()},
    client,
    scopedClient,
    sessionClient,
    breakOffTeam,
    teamFiles,
    // `phone` is named inside its own initializer, which works only because these functions run
    // after the assignment.
    applyDeps: (api, space) => applyDepsInMemory(phone.deps, files, api, space),
    commandDeps: (api, space) => commandDepsInMemory(phone.deps, files, api, space),
    hasFile: uri => files?.has(uri) ?? false,
    onForeground: listener => on(['foreground'], listener),
    onOnline: listener => on(['online'], listener),
    onChangeOf: on,
  };

  const passes = new TeamPasses(phone, steps);
  const identity = identityOf(phone);
  let stopOwner: Stop | null = null;
  identity.subscribe(() => {
    const account = identity.getSnapshot();
    // The former account's passes stop before the next one's start, so two owners never run side
    // by side here; a null account starts none.
    stopOwner?.();
    stopOwner = account === null ? null : passes.startOwner(account);
  });
  // Comes after the subscription above, so an account found as soon as the watch starts is not
  // missed.
  const stops = [watchIdentity(phone, identity), passes.startMember()];
  const close = () => stops.forEach(stop => stop());
  onTestFinished(close);
  return {passes, identity, close, happens: (event: 'foreground' | 'online') => events.emit(event)};
}
