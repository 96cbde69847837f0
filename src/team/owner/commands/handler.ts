import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import type {RecordRef} from '#/ledger/crews/origins';
import type {Entity} from '#/server/formats/team-records';
import type {CommandKind, Payloads} from './payloads';

/** What a line of a payload may bring into the dictionaries. */
export type Novelty = 'material' | 'work_type';

export interface CommandContext {
  /** The command's attachment on this phone. */
  file: string | null;
  /** The id of what the line at this index of the payload brings. */
  extraId: (novelty: Novelty, index: number) => string | undefined;
}

/** Gives the rows that it changed or removed; new ones are found by their ids. */
export type Handler<Kind extends CommandKind> = (
  tx: Database,
  payload: Payloads[Kind],
  deps: ServiceDeps,
  context: CommandContext,
) => RecordRef[];

export type Handlers<Kinds extends CommandKind = CommandKind> = {[Kind in Kinds]: Handler<Kind>};

export const ref = (entity: Entity, id: string): RecordRef => ({entity, id});
