import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import type {Money, WorkMatch, WorkRef} from '#/domain';
import {formatRub, likelyPrice, matchWork, pricePerUnit} from '#/domain';
import type {NewWork} from './object-price-list';
import {
  addKnownWorkToObject,
  addObjectWork,
  ensureObjectWork,
  listObjectPrice,
} from './object-price-list';
import {nameableWorks} from './works-by-name';

type NewWorkAnswer = 'new' | 'take' | 'cancel';

export interface DialogAnswer {
  text: string;
  style?: 'cancel';
  onPress: () => void;
}

/** Shows a question; with a "cancel" answer it can also be dismissed, which gives that answer. */
export type Ask = (title: string, message: string, answers: DialogAnswer[]) => void;

export const checkNewWork = (refs: readonly WorkRef[], name: string, unit: string): WorkMatch =>
  matchWork({name, unit}, refs);

/** Asks whether the new work is the one it matched. `blockSame`: the same work can't be taken. */
export function askNewWork(
  ask: Ask,
  match: WorkMatch,
  {blockSame, price = 0}: {blockSame: boolean; price?: Money},
): Promise<NewWorkAnswer> {
  if (match.kind === 'none') return Promise.resolve('new');
  const {name} = match.ref;
  const isFar = likelyPrice(price, [match.ref.price]) !== null;
  const cost = pricePerUnit(match.ref) + (isFar ? `, а у вас ${formatRub(price)}` : '');
  return new Promise(resolve => {
    const answer = (text: string, chosen: NewWorkAnswer) => ({
      text,
      onPress: () => resolve(chosen),
    });
    const cancel = {...answer('Отмена', 'cancel'), style: 'cancel' as const};
    if (match.kind === 'similar') {
      ask(
        `Похоже на «${name}» - это она?`,
        `${cost}${match.unitDiffers ? ' - единица другая' : ''}.`,
        [answer('Да, взять её', 'take'), answer('Нет, добавить новую', 'new'), cancel],
      );
    } else if (blockSame) {
      ask(`Такая работа уже есть: «${name}»`, `${cost}. Цену можно поменять в списке.`, [
        answer('Понятно', 'cancel'),
      ]);
    } else {
      ask(`Такая работа уже есть: «${name}»`, `${cost}. Взять её?`, [
        answer('Взять её', 'take'),
        cancel,
      ]);
    }
  });
}

/**
 * Adds a work to the object's price list, unless the user recognises it as one that is there. Gives
 * the price line that carries the work, or null when none was added.
 */
export async function addObjectWorkGuarded(
  ask: Ask,
  db: Database,
  objectId: string,
  work: NewWork,
  deps: ServiceDeps,
  onError: (error: unknown) => void = rethrow,
  putKnown = addKnownWorkToObject,
): Promise<string | null> {
  const {name, unit, price} = work;
  const match = checkNewWork(nameableWorks(db, objectId), name, unit);
  if (match.kind === 'same' && isOnObject(db, objectId, match.ref.id)) {
    await askNewWork(ask, match, {blockSame: true});
    return null;
  }
  const answer = await askNewWork(ask, match, {blockSame: false, price});
  if (answer === 'cancel') return null;
  try {
    return answer === 'take' && match.kind !== 'none'
      ? putKnown(db, objectId, match.ref.id, price, deps)
      : addObjectWork(db, objectId, work, deps);
  } catch (error) {
    onError(error);
    return null;
  }
}

/** The same for work that was done: «двадцать пятой по пятьсот» is no new price for all other pipe on the object. */
export const addDoneWorkGuarded = (
  ...[ask, db, objectId, work, deps, onError]: Parameters<typeof addObjectWorkGuarded>
): Promise<string | null> =>
  addObjectWorkGuarded(ask, db, objectId, work, deps, onError, ensureObjectWork);

export function rethrow(error: unknown): never {
  throw error;
}

function isOnObject(db: Database, objectId: string, workTypeId: string): boolean {
  return listObjectPrice(db, objectId).some(line => line.work_type_id === workTypeId);
}
