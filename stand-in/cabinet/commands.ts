/*
 * Keeps the changes that a computer leaves for a space until the owner's phone reports what became
 * of them. `leaveCommand` stores a command as pending, the phone fetches the waiting ones and
 * posts `applied` or `failed`, and `settle` records it. A command can also be cancelled, singly or
 * with its whole session. Pending leads to one outcome, and the sole step after that is from
 * cancelled to applied.
 */
import {z} from 'zod';
import type {CabinetCommand} from '#/server/formats/team/cabinet';
import {AppliedRecord} from '#/server/formats/team/requests';
import type {Call, Family} from '../frame/family';
import {route} from '../frame/family';
import {MIB} from '../frame/incoming';
import {Refusal} from '../frame/refusal';
import type {Services} from '../frame/services';
import type {Store} from '../frame/store';
import {ownSpace} from '../team/spaces';

/**
 * The status has its own column and the other fields go into `report` as JSON; `keepOutcome` takes
 * them apart and `outcomeOf` joins them again.
 */
export type Outcome =
  | {status: 'pending' | 'cancelled'}
  | {status: 'applied'; records: AppliedRecord[]}
  | {status: 'failed'; error: string};

interface Row {
  id: string;
  status: Outcome['status'];
  /** The kind and the payload as they came, in JSON. */
  content: string;
  /** The records or the reason, in JSON. */
  report: string;
  created_at: string;
}

/** Changes that wait for the owner's phone, which alone judges them. */
export const commands: Family = {
  tables: `
    CREATE TABLE cabinet_commands (
      space_id TEXT NOT NULL REFERENCES spaces ON DELETE CASCADE,
      id TEXT NOT NULL,
      session_id TEXT NOT NULL,
      content TEXT NOT NULL,
      created_at TEXT NOT NULL,
      status TEXT NOT NULL DEFAULT 'pending',
      report TEXT NOT NULL DEFAULT '{}',
      PRIMARY KEY (space_id, id)
    );`,
  routes: [
    route('GET /razu/spaces/:space/commands/to-apply', {
      access: 'account',
      answer(call) {
        // Sorting by `rowid` gives the order of insertion even when commands have the same
        // `created_at`.
        const sql = `SELECT * FROM cabinet_commands WHERE space_id = ? AND status = 'pending' ORDER BY rowid`;
        const waiting = call.store.all<Row>(sql, ownSpace(call, call.params.space).id);
        return {commands: waiting.map(commandView)};
      },
    }),
    route('GET /razu/spaces/:space/commands/:command', {
      access: 'account',
      answer(call) {
        const {space, id} = named(call);
        return {id, status: outcomeOf(call.store, space, id).status};
      },
    }),
    route('POST /razu/spaces/:space/commands/:command/applied', {
      access: 'account',
      maxBytes: MIB,
      json: z.object({records: z.array(AppliedRecord)}),
      // Also after a cancellation that came too late: the books have changed.
      answer: (call, {records}) => settle(call, {status: 'applied', records}, 'cancelled'),
    }),
    route('POST /razu/spaces/:space/commands/:command/failed', {
      access: 'account',
      json: z.object({error: z.string().max(300)}),
      // No second status is allowed here: a failure after a cancellation changes nothing in the
      // books, so it gets 409.
      answer: (call, {error}) => settle(call, {status: 'failed', error}),
    }),
  ],
};

/**
 * The session is stored so that `cancelCommandsOf` can find the command later. Status and report
 * take their defaults, and an id already used in the space breaks the primary key.
 */
export function leaveCommand(
  {store, clock}: Services,
  space: string,
  session: string,
  {id, kind, payload}: CabinetCommand,
): void {
  store.run(
    'INSERT INTO cabinet_commands (space_id, id, session_id, content, created_at) VALUES (?, ?, ?, ?, ?)',
    space,
    id,
    session,
    JSON.stringify({kind, payload}),
    clock.now(),
  );
}

/**
 * An unknown command gives 404 from `outcomeOf`, and one that is no longer pending gives 409.
 */
export function cancelCommand(store: Store, space: string, id: string): void {
  if (outcomeOf(store, space, id).status !== 'pending') throw settledAlready();
  keepOutcome(store, space, id, {status: 'cancelled'});
}

/** Those that the session has left and that still wait. */
export function cancelCommandsOf(store: Store, session: string): void {
  // The condition on the status protects outcomes already reported. The report keeps its default
  // `{}`, so nothing but the status is read back.
  const sql = `UPDATE cabinet_commands SET status = 'cancelled' WHERE session_id = ? AND status = 'pending'`;
  store.run(sql, session);
}

export function outcomeOf(store: Store, space: string, id: string): Outcome {
  const sql = 'SELECT status, report FROM cabinet_commands WHERE space_id = ? AND id = ?';
  const row = store.get<Row>(sql, space, id);
  if (!row) throw new Refusal(404, 'Команда не найдена');
  // A row with status `failed` and report `{"error":"Нет"}` becomes `{status: 'failed', error:
  // 'Нет'}`.
  return {status: row.status, ...JSON.parse(row.report)} as Outcome;
}

function named(call: Call<'account'>): {space: string; id: string} {
  return {space: ownSpace(call, call.params.space).id, id: call.params.command ?? ''};
}

/**
 * `alsoFrom` names one status besides pending that the outcome may replace. Without it the
 * comparison is with `undefined`, which no status equals.
 */
function settle(call: Call<'account'>, outcome: Outcome, alsoFrom?: Outcome['status']): object {
  const {space, id} = named(call);
  const {status} = outcomeOf(call.store, space, id);
  if (status !== 'pending' && status !== alsoFrom) throw settledAlready();
  keepOutcome(call.store, space, id, outcome);
  return {};
}

/**
 * Overwrites whatever is there, so callers must check the present status first.
 */
function keepOutcome(store: Store, space: string, id: string, {status, ...report}: Outcome): void {
  const sql = 'UPDATE cabinet_commands SET status = ?, report = ? WHERE space_id = ? AND id = ?';
  store.run(sql, status, JSON.stringify(report), space, id);
}

function settledAlready(): Refusal {
  return new Refusal(409, 'У этой команды уже есть итог');
}

/**
 * Leaves out the status, report, space and session of the row, and unpacks `content` into `kind`
 * and `payload`.
 */
function commandView({id, content, created_at}: Row): CabinetCommand {
  return {...(JSON.parse(content) as Pick<CabinetCommand, 'kind' | 'payload'>), id, created_at};
}
