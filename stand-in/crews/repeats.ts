import {z} from 'zod';
import {AnyUuid} from '#/server/formats/team/values';
import type {Call} from '../frame/family';
import {Refusal} from '../frame/refusal';
import type {Crew} from './crew';
import {membership} from './crew';

/** Of a create's body only the id so far: a repeat is answered whatever else it says. */
export const Identified = z.looseObject({id: AnyUuid});

interface Sent {
  space_id: string;
  /** He keeps what he has sent when he is revoked and invited again. */
  account_id: number | null;
}

export function isSentByCaller({accountId, params}: Call<'account'>, row: Sent): boolean {
  return row.account_id === accountId && row.space_id === params.space;
}

export function idTaken(): Refusal {
  return new Refusal(409, 'Этот номер записи уже занят');
}

/**
 * A member's create; `known` is what is stored under its id. His repeat is answered also when his
 * access has ended: told "no", his phone would undo what the owner can still accept.
 */
export function createdByMember<Row extends Sent>(
  call: Call<'account'>,
  known: Row | undefined,
  create: (crew: Crew) => Row,
): Row {
  if (known && isSentByCaller(call, known)) return known;
  const crew = membership(call);
  if (known) throw idTaken();
  return create(crew);
}
