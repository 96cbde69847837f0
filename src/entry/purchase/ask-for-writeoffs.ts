/*
 * Asks whether the write-offs made from a purchase should be corrected with it, and goes on with
 * those that should. Write-offs tied to the purchase come first, worded by what changed: place,
 * material or quantity. If there are none, it asks about records that were counted in the same
 * wrong unit. `goOn` gets the two kinds apart, as `along` and `alike`, and cancelling doesn't call
 * it.
 */
import type {Database} from '#/db/database';
import type {Quantity} from '#/domain';
import {groupBy, qtyWithUnit, roundQty} from '#/domain';
import type {CountedAlike} from '#/ledger/buying/counted-alike';
import {countedAlike} from '#/ledger/buying/counted-alike';
import type {PurchaseForEdit} from '#/ledger/buying/purchase-edits';
import type {PurchaseInput} from '#/ledger/buying/purchases';
import type {Along} from '#/ledger/buying/writeoffs-along';
import {writeoffsAlong} from '#/ledger/buying/writeoffs-along';
import {summedQty} from '#/ledger/output/corrected-material';
import {getMaterialOrThrow} from '#/ledger/stock/materials';
import type {PlaceId} from '#/ledger/stock/places';
import {samePlace} from '#/ledger/stock/places';
import {objectNames, placeName} from '#/ledger/stock/place-names';
import {appAlert} from '#/ui/dialogs/app-alert';

/**
 * A purchase is for another object, brings less or is counted otherwise: goes on with what was written off of it, if
 * that was wrong, too.
 */
export function askForWriteoffs(
  db: Database,
  saved: PurchaseForEdit,
  next: Pick<PurchaseInput, 'object_id' | 'items'>,
  goOn: (along?: readonly Along[], alike?: readonly CountedAlike[]) => void,
): void {
  const along = writeoffsAlong(db, saved, next);
  // Counting anew is asked about just when no write-off goes along, so at most one dialog comes
  // from here.
  if (along.length === 0) return askToCountAnew(db, countedAlike(db, saved, next.items), goOn);
  const {object_id: from} = saved.purchase;
  const used = listed(db, along, ({qty}) => qty);
  const stands = `На объекте «${placeName(objectNames(db), from)}» из этой закупки списано: ${used}.`;
  // The title is also the label of the button that agrees, so it has to read as an action.
  const {title, text} = questionOf(db, along, {stands, from, to: next.object_id ?? null});
  appAlert(`${title}?`, text, [
    {text: 'Отмена', style: 'cancel'},
    {text: title, onPress: () => goOn(along)},
    {text: 'Только закупку', onPress: () => goOn([])},
  ]);
}

/**
 * The first change that applies words the question. With both another place and a smaller
 * quantity, the text speaks of the place, as that is what would bill two customers.
 */
function questionOf(
  db: Database,
  along: readonly Along[],
  {stands, from, to}: {stands: string; from: PlaceId; to: PlaceId},
): {title: string; text: string} {
  if (!samePlace(from, to)) {
    return {
      title: 'Перенести и списания',
      text:
        `${stands} Если это израсходовано на «${placeName(objectNames(db), to)}», ` +
        'перенесите и списания, иначе материал попадёт в отчёты обоим заказчикам.',
    };
  }
  // A set, because several write-offs may get the same material instead, and it should be named
  // once.
  const others = new Set(along.flatMap(({instead}) => instead ?? []));
  if (others.size > 0) {
    const names = Array.from(others, id => `«${getMaterialOrThrow(db, id).name}»`).join(', ');
    return {
      title: 'Заменить и в списаниях',
      text: `${stands} Теперь в закупке вместо этого ${names}.`,
    };
  }
  // The excess is what was written off less what may stay: 5 written off with 3 left gives 2.
  const less = listed(db, along, ({qty, left}) => qty - left);
  return {
    title: 'Уменьшить и списания',
    text: `${stands} Теперь материала меньше, лишнее в списаниях: ${less}.`,
  };
}

function askToCountAnew(
  db: Database,
  alike: readonly CountedAlike[],
  goOn: (along: readonly Along[], alike?: readonly CountedAlike[]) => void,
): void {
  // Nothing to recount either, so it goes on at once with no records to change.
  if (alike.length === 0) return goOn([]);
  // Moves of a material are told apart from its other records, since the line says «перемещено» or
  // «списано».
  const changes = groupBy(alike, ({material_id, kind}) => `${material_id} ${kind === 'move'}`);
  const lines = Array.from(changes.values(), records => {
    const {name, unit} = getMaterialOrThrow(db, records[0].material_id);
    // Used for both the old and the new quantity, so the two are summed and rounded alike.
    const sum = (qtyOf: (one: CountedAlike) => Quantity) =>
      qtyWithUnit(roundQty(records.reduce((total, one) => total + qtyOf(one), 0)), unit);
    const verb = records[0].kind === 'move' ? 'перемещено' : 'списано';
    return `«${name}»: ${verb} ${sum(({qty}) => qty)}, станет ${sum(({now}) => now)}.`;
  });
  const text = [...lines, 'Если и это считали упаковками, пересчитаю вместе с закупкой.'];
  appAlert('Пересчитать и израсходованное?', text.join('\n'), [
    {text: 'Отмена', style: 'cancel'},
    {text: 'Пересчитать', onPress: () => goOn([], alike)},
    {text: 'Только закупку', onPress: () => goOn([])},
  ]);
}

/** Each material once, with its quantity. */
function listed(db: Database, along: readonly Along[], qtyOf: (use: Along) => Quantity): string {
  // Summed by material: write-offs of 2 and 3 of one material are listed as 5, not twice.
  const sums = summedQty(along.map(use => [use.material_id, qtyOf(use)]));
  return Array.from(sums, ([id, qty]) => {
    const {name, unit} = getMaterialOrThrow(db, id);
    return `${name} ${qtyWithUnit(qty, unit)}`;
  }).join(', ');
}
