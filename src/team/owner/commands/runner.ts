import type {Database} from '#/db/database';
import {DomainError} from '#/db/domain-error';
import {engineMessage} from '#/db/engine-message';
import type {RecordRef} from '#/ledger/crews/origins';
import {recordRefs} from '#/ledger/crews/origins';
import {TOO_MUCH} from '#/ledger/limits';
import type {KeloClient} from '#/server/client/kelo-client';
import {
  errorStatus,
  errorText,
  failureReason,
  isBackingOff,
  isUnreadable,
  teamBackoffMs,
} from '#/sync/pass/failures';
import type {CommandDeps, OwnerCommand} from './application';
import {applyOwnerCommand} from './application';
import type {CommandRow, Outcome} from './command-journal';
import {commandRow, markCommandReported, unreportedCommands, writeOutcome} from './command-journal';
import {namesFile, objectOf, recordOf} from './object-of';
import {isCommandKind} from './payloads';

export const FK_MISSING =
  'Связанной записи нет на телефоне - обновите страницу кабинета и повторите';

const unknownKind = (kind: string) =>
  `Неизвестная команда кабинета: ${kind.slice(0, 40)} - обновите приложение на телефоне`;

const GIVEN_UP =
  'Телефон много раз не смог записать это изменение - проверьте на нём свободное место и повторите';

/** With the waits between them, half an hour: what holds back the others must end. */
const MOST_TRIES = 6;

type CommandsApi = Pick<
  KeloClient['team'],
  'commandsToApply' | 'commandStatus' | 'commandApplied' | 'commandFailed'
>;

export interface CabinetDeps extends CommandDeps {
  nowMs: () => number;
}

interface CabinetCounts {
  applied: number;
  failed: number;
  retry: number;
  cancelled?: number;
  skipped?: 'no-route';
}

type Counter = Exclude<keyof CabinetCounts, 'skipped'>;

type Note = (db: Database, outcome: Outcome) => void;

interface Run {
  db: Database;
  api: CommandsApi;
  space: string;
  deps: CabinetDeps;
}

/** Enters what the owner did in the web cabinet, and tells the server what became of each command. */
export async function applyCabinetCommands(
  db: Database,
  api: CommandsApi,
  space: string,
  deps: CabinetDeps,
): Promise<CabinetCounts> {
  const counts: CabinetCounts = {applied: 0, failed: 0, retry: 0};
  const commands = await api.commandsToApply(space).catch((error: unknown) => {
    if (errorStatus(error) === 404) return null;
    throw error;
  });
  if (!commands) return {...counts, skipped: 'no-route'};
  const run = {db, api, space, deps};
  const listed = commands.map(({id}) => id);
  for (const [before, command] of commands.entries()) {
    const counter = await dealWith(run, command);
    if (counter === 'held') {
      // A later one may set the same price anew: overtaken, the earlier would undo it.
      counts.retry += commands.length - before;
      listed.length = before;
      break;
    }
    if (counter) counts[counter] = (counts[counter] ?? 0) + 1;
  }
  for (const row of unreportedCommands(db)) if (!listed.includes(row.id)) await report(run, row);
  return counts;
}

/** Gives "held" for what isn't settled and holds back the rest. */
async function dealWith(run: Run, command: OwnerCommand): Promise<Counter | 'held' | null> {
  const {db, deps} = run;
  const {id, kind} = command;
  const known = commandRow(db, id);
  if (known?.status === 'skipped') return null;
  if (known?.status === 'applied' || known?.status === 'failed') {
    await report(run, known);
    return known.status;
  }
  const retry = namesFile(command) ? 'retry' : 'held';
  if (known?.next_at && isBackingOff(Date.parse(known.next_at), deps.nowMs())) return retry;

  const object_id = objectOf(db, command);
  const note: Note = (tx, outcome) => writeOutcome(tx, {id, kind, object_id}, outcome, deps.now());
  // Asked afresh: the owner may have withdrawn it while earlier ones were being applied.
  const status = await liveStatus(run, id);
  if (status === null) return 'held';
  const outcome: Outcome =
    status === 'pending'
      ? await attempt(run, command, known?.attempts ?? 0, note)
      : {status: 'skipped', error: status, reported: 1};
  note(db, outcome);
  // Another phone is at work on them, and what follows may count with what it has made.
  if (status === 'applied') return 'held';
  if (outcome.status === 'skipped') return 'cancelled';
  if (outcome.status === 'retry') return retry;
  await report(run, commandRow(db, id)!);
  return outcome.status;
}

/** How often in a row the server couldn't tell the status of a command for these books. */
const unanswered = new WeakMap<Database, number>();

/** Null while it can't be had. */
async function liveStatus({db, api, space}: Run, id: string): Promise<string | null> {
  try {
    const {status} = await api.commandStatus(space, id);
    unanswered.delete(db);
    return status;
  } catch (error) {
    const answer = errorStatus(error);
    // A server without this route can't withdraw a command.
    if (answer === 404) return 'pending';
    if (answer === null && !isUnreadable(error)) return null;
    const times = (unanswered.get(db) ?? 0) + 1;
    unanswered.set(db, times);
    // In the end the list must do, which says that it waits: nothing may block the others for ever.
    return times > MOST_TRIES ? 'pending' : null;
  }
}

const applied = (records: RecordRef[]): Outcome => ({
  status: 'applied',
  records: JSON.stringify(records),
  error: null,
});

function failed(command: OwnerCommand, reason: string): Outcome {
  const record = recordOf(command);
  return {
    status: 'failed',
    records: record && JSON.stringify([record]),
    error: errorText(reason),
  };
}

async function attempt(
  {db, deps}: Run,
  command: OwnerCommand,
  before: number,
  note: Note,
): Promise<Outcome> {
  try {
    if (!isCommandKind(command.kind)) throw new DomainError(unknownKind(command.kind));
    // Noted with the books: after a kill the server may never list the command again.
    return applied(
      await applyOwnerCommand(db, command, deps, (tx, made) => note(tx, applied(made))),
    );
  } catch (error) {
    const reason = permanentReason(error);
    if (reason !== null) return failed(command, reason);
    const attempts = before + 1;
    if (attempts > MOST_TRIES && !namesFile(command)) return failed(command, GIVEN_UP);
    const next_at = new Date(deps.nowMs() + teamBackoffMs(attempts)).toISOString();
    return {status: 'retry', error: failureReason(error), attempts, next_at};
  }
}

/** Why a command is given up; null when the trouble may pass. */
export function permanentReason(error: unknown): string | null {
  if (error instanceof DomainError) return error.message;
  if (error instanceof RangeError) return TOO_MUCH;
  return /FOREIGN KEY constraint failed/i.test(engineMessage(error)) ? FK_MISSING : null;
}

/** What doesn't get through is sent again by a later run. */
async function report(run: Run, row: CommandRow): Promise<void> {
  const {db, api, space, deps} = run;
  if (row.reported) return;
  try {
    if (row.status === 'applied') {
      await api.commandApplied(space, row.id, recordRefs(row.records));
    } else {
      await api.commandFailed(space, row.id, row.error || 'Ошибка');
    }
  } catch (error) {
    // With 409 the server has an outcome already.
    if (errorStatus(error) !== 409) return;
    if (row.status === 'failed') {
      const status = await liveStatus(run, row.id);
      if (status === null) return;
      // Another phone has carried it out: still called a failure here, it would be entered again.
      if (status === 'applied')
        writeOutcome(db, row, {status: 'skipped', error: status}, deps.now());
    }
  }
  markCommandReported(db, row.id, deps.now());
}
