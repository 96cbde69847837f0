import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {groupBy, roomKey, sumLeftOut} from '#/domain';
import {hideFinding, readDismissed} from '#/ledger/dismissed-findings';
import type {LeftOut} from './draft-lines';

export const NOT_OWED = 'Заказчик не должен';

export interface PerhapsOwed extends LeftOut {
  /** Under which the answer is kept that he doesn't owe it. */
  answerKey: string;
  /** What was promised to the customer on the days of that bill. */
  promised?: readonly string[] | undefined;
}

/** The other half of a price is owed, though what was taken out beside it may be in that price. */
export const partOfRoom = ({line, billedAt}: LeftOut): string =>
  `${roomKey(line.zone) ?? ''}${billedAt === undefined ? '' : ':rest'}`;

/**
 * Without what the user has said that the customer doesn't owe: a lower price was agreed for a job that was given up. He
 * answers for a room of a bill, and of another sum he is asked anew.
 */
export function perhapsOwed(db: Database, left: readonly LeftOut[]): PerhapsOwed[] {
  if (left.length === 0) return [];
  const roomOf = (one: LeftOut) => `left_out:${one.bill.id}:${partOfRoom(one)}`;
  const rooms = groupBy(left, roomOf);
  const answered = readDismissed(db);
  return left.flatMap(one => {
    const room = roomOf(one);
    const answerKey = `${room}=${sumLeftOut(rooms.get(room)!.map(({line}) => line))}`;
    return answered.includes(answerKey) ? [] : {...one, answerKey};
  });
}

/** Neither a draft nor the closing of the object asks again. */
export function takeAsNotOwed(db: Database, left: readonly PerhapsOwed[], deps: ServiceDeps): void {
  db.transaction(tx => {
    for (const key of new Set(left.map(({answerKey}) => answerKey))) hideFinding(tx, key, deps);
  });
}
