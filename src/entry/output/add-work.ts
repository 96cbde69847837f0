/*
 * Turns a typed work into the id of a price line of the object. A work matched by name is used
 * directly; otherwise `addDoneWorkGuarded` finds or adds it and may ask first. If the line was
 * already listed at another price, the user then decides which price holds.
 */
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import type {Money} from '#/domain';
import {formatRub, pricePerUnit} from '#/domain';
import type {Ask} from '#/ledger/prices/new-work';
import {addDoneWorkGuarded} from '#/ledger/prices/new-work';
import type {NewWork, PriceLine} from '#/ledger/prices/object-price-list';
import {listObjectPrice, setObjectWorkPrice} from '#/ledger/prices/object-price-list';
import {worksByName} from '#/ledger/prices/works-by-name';

/** The price line of the typed work, or null where the user thinks better of it. */
export async function addTypedWork(
  ask: Ask,
  db: Database,
  objectId: string,
  work: NewWork,
  deps: ServiceDeps,
  onError: (error: unknown) => void,
): Promise<string | null> {
  // Read before anything is added. A line created below is therefore absent from this list, and
  // the price question is skipped for it.
  const own = listObjectPrice(db, objectId);
  const workTypeId = worksByName(db, objectId).named(work);
  const same = own.find(({work_type_id}) => work_type_id === workTypeId);
  const line =
    same?.object_work_id ?? (await addDoneWorkGuarded(ask, db, objectId, work, deps, onError));
  const listed = own.find(({object_work_id}) => object_work_id === line);
  if (!line || !listed || listed.price === work.price) return line;
  const answer = await askWhichPrice(ask, listed, work.price);
  if (answer === 'cancel') return null;
  try {
    if (answer === 'typed') setObjectWorkPrice(db, line, work.price, deps);
    return line;
  } catch (error) {
    // The old price still stands if the update fails, so the caller gets null rather than a line
    // at a price the user did not choose.
    onError(error);
    return null;
  }
}

function askWhichPrice(
  ask: Ask,
  listed: PriceLine,
  typed: Money,
): Promise<'typed' | 'listed' | 'cancel'> {
  // Settles only through a button. An answer added without a `resolve` would leave `addTypedWork`
  // waiting for good.
  return new Promise(resolve => {
    ask(
      `«${listed.name}» уже есть в прайсе объекта`,
      `В прайсе ${pricePerUnit(listed)}, вы ввели ${formatRub(typed)}.`,
      [
        {text: 'Обновить расценку объекта', onPress: () => resolve('typed')},
        {text: 'Взять по цене прайса', onPress: () => resolve('listed')},
        {text: 'Отмена', style: 'cancel', onPress: () => resolve('cancel')},
      ],
    );
  });
}
