import {z} from 'zod';
import type {Database} from '#/db/database';
import {DomainError} from '#/db/domain-error';
import {immediately} from '#/db/immediately';
import type {RecordRef} from '#/ledger/crews/origins';
import {addToJournal} from '#/ledger/crews/origins';
import {RecordId} from '#/server/formats/team-records';
import {recordKey} from '#/sync/capture/entity-order';
import type {Sha1} from '#/sync/name-ids';
import {failureReason} from '#/sync/pass/failures';
import {budgetDeps, findRecords, requestIds} from '#/team/owner/apply/id-budget';
import {appliedRecords} from '#/team/owner/apply/journal';
import {serial} from '#/team/owner/apply/serial';
import {BASE_HANDLERS} from './base-handlers';
import {extraIds, extraName, idBudget} from './command-ids';
import {EDIT_HANDLERS} from './edit-handlers';
import type {CommandContext, Handlers} from './handler';
import {afterJoins} from './joins';
import type {CommandKind, Payloads} from './payloads';
import {COMMAND_PAYLOADS, OWNER_COMMAND_KINDS} from './payloads';
import {attachCheck} from './photos';

/** A change that the owner made in the web cabinet. */
export interface OwnerCommand {
  /** Makes a repeat harmless: the ids of all new rows come from it. */
  id: string;
  kind: string;
  payload?: unknown;
}

export interface CommandDeps {
  now: () => string;
  sha1: Sha1;
  /** Gives the address of an attachment on this phone. */
  saveFile?: (fileId: string) => Promise<string>;
  dropFile?: (fileId: string, uri: string) => unknown;
}

/** The command's attachment is not to be had yet. */
export class CommandRetryError extends Error {
  override name = 'CommandRetryError';
}

type Checked<Kinds extends CommandKind = CommandKind> = {
  [Kind in Kinds]: {id: string; kind: Kind; payload: Payloads[Kind]};
}[Kinds];

/** All that the transaction would otherwise have to wait for. */
interface Prepared {
  budget: string[];
  extra: Map<string, string>;
  file: string | null;
}

const Envelope = z.object({id: RecordId, kind: z.enum(OWNER_COMMAND_KINDS)});

const HANDLERS: Handlers = {...BASE_HANDLERS, ...EDIT_HANDLERS};

type Alongside = (tx: Database, records: RecordRef[]) => void;

/**
 * However often it is started, the command enters the books once, and whole or not at all.
 * `alongside` is the last step of that transaction.
 */
export async function applyOwnerCommand(
  db: Database,
  given: OwnerCommand,
  deps: CommandDeps,
  alongside?: Alongside,
): Promise<RecordRef[]> {
  const command = checked(given);
  return serial(() => appliedRecords(db, command.id) ?? applyAnew(db, command, deps, alongside));
}

function checked(command: OwnerCommand): Checked {
  const envelope = Envelope.safeParse(command).data;
  if (!envelope) throw new DomainError('Неизвестная команда кабинета');
  const payload = COMMAND_PAYLOADS[envelope.kind].safeParse(command.payload).data;
  if (!payload) throw new DomainError('Команда кабинета не по формату');
  return {...envelope, payload} as Checked;
}

async function applyAnew(
  db: Database,
  command: Checked,
  deps: CommandDeps,
  alongside?: Alongside,
): Promise<RecordRef[]> {
  const {id, kind, payload} = command;
  const budget = await requestIds(id, deps.sha1, idBudget(db, kind, payload));
  const extra = await extraIds(id, payload, deps.sha1);
  if (kind === 'attach_photo') attachCheck(db, payload);
  const file =
    'file_id' in payload && payload.file_id ? await fetched(payload.file_id, deps) : null;
  try {
    return immediately(db, tx => {
      const records = applyInTx(tx, command, {budget, extra, file}, deps.now());
      alongside?.(tx, records);
      return records;
    });
  } catch (error) {
    if (error instanceof DomainError && kind === 'attach_photo' && file) {
      await dropped(payload.file_id, file, deps);
    }
    throw error;
  }
}

async function fetched(fileId: string, {saveFile}: CommandDeps): Promise<string> {
  if (!saveFile) throw new CommandRetryError('Вложение с ПК пока не скачать');
  try {
    return await saveFile(fileId);
  } catch (error) {
    throw new CommandRetryError(`Вложение с ПК не скачалось: ${failureReason(error)}`);
  }
}

async function dropped(fileId: string, uri: string, {dropFile}: CommandDeps): Promise<void> {
  try {
    await dropFile?.(fileId, uri);
  } catch {
    // A file too many does no harm, and the cabinet is to hear the refusal.
  }
}

function applyInTx(tx: Database, command: Checked, prepared: Prepared, now: string): RecordRef[] {
  const known = appliedRecords(tx, command.id);
  if (known) return known;
  // The rows may have come by sync or with a copy; the journal travels with neither.
  const existing = findRecords(tx, [...prepared.budget, ...prepared.extra.values()]);
  const records = existing.length > 0 ? existing : carryOut(tx, command, prepared, now);
  addToJournal(tx, {request_id: command.id, created_at: now}, records);
  return records;
}

function carryOut<Kind extends CommandKind>(
  tx: Database,
  {kind, payload}: Checked<Kind>,
  {budget, extra, file}: Prepared,
  now: string,
): RecordRef[] {
  const deps = budgetDeps(budget, now, 'Команда слишком большая');
  const context: CommandContext = {
    file,
    extraId: (novelty, index) => extra.get(extraName(novelty, index)),
  };
  const changed = HANDLERS[kind](tx, afterJoins(tx, kind, payload), deps, context);
  const records = [...changed, ...findRecords(tx, [...deps.drawn(), ...extra.values()])];
  return [...new Map(records.map(record => [recordKey(record), record])).values()];
}
