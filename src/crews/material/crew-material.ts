/*
 * Reads what a crew holds and puts it into words for the owner: balances, what can be taken back,
 * where returned material ends up and whether a hand-over can be cancelled. Two sources meet here,
 * the phone's own summary and the server's rows. Those rows are null when the server gave no
 * answer, and each function taking them has a reply for that case. Apart from the database reads,
 * the functions only compute text or flags and change nothing.
 */
import type {Database} from '#/db/database';
import {formatQty, qtyWithUnit, roundQty} from '#/domain';
import {crewsOfPerson} from '#/ledger/crews/former-crews';
import type {GivenSummaryLine} from '#/ledger/crews/reserve';
import {givenSummary} from '#/ledger/crews/reserve';
import {getObject} from '#/ledger/objects/objects';
import {isAskedAfter} from '#/ledger/stock/lying-stock';
import type {GivenRow} from '#/server/formats/team/handovers';
import {isReturnedHere, staysOnObject, wasGivenHere} from '#/team/owner/handovers/booking';
import type {Handover, HandoverRow} from '#/team/owner/handovers/handover-rows';
import {handoversEnabled, listHandovers} from '#/team/owner/handovers/handover-rows';

/**
 * Both the button's title and the hints that send the owner to that button use this, so the
 * wording in them can't drift apart.
 */
const CANCEL = 'Отменить передачу';

/** Also what the same person was given as another crew: he holds it still. */
export function readCrewMaterial(db: Database, crew: string) {
  // Both queries below must get the same ids, or the summary and the list of handovers would
  // describe different holders.
  const memberId = crewsOfPerson(db, crew);
  return {
    summary: givenSummary(db, {memberId}),
    handovers: listHandovers(db, {memberId}),
    enabled: handoversEnabled(db),
  };
}

/**
 * Cancelled amounts are taken off what was given: 10 given with 4 cancelled reads as 6 handed
 * over.
 */
export function balanceLine(line: GivenSummaryLine): string {
  const {given, cancelled, written, returned, balance, unit} = line;
  return [
    `передано ${formatQty(given - cancelled)}`,
    `списано ${formatQty(written)}`,
    `возвращено ${formatQty(returned)}`,
    `у бригады ${qtyWithUnit(balance, unit)}`,
  ].join(' · ');
}

export function serverLine(
  rows: readonly GivenRow[] | null,
  {object_id, material_id}: Pick<GivenRow, 'object_id' | 'material_id'>,
): string {
  // Object and material together pick the row, since the same material may be held on several
  // objects. Null rows and a missing row get the same text, which points to the phone's journal.
  const row = rows?.find(row => row.object_id === object_id && row.material_id === material_id);
  if (!row) return 'без связи - по журналу телефона';
  return [
    `по серверу: в пути ${formatQty(row.in_transit)}`,
    `получено ${formatQty(row.received)}`,
    `списано принято ${formatQty(row.written_accepted)}, ждёт ${formatQty(row.written_pending)}`,
    `возврат ${formatQty(row.returned_pending)} в пути, ${formatQty(row.returned)} принят`,
    `остаток ${formatQty(row.balance)}`,
  ].join(' · ');
}

/** What would come back of all that the crew holds on an object, and what is on its way. */
export function takeBackText(
  held: readonly GivenSummaryLine[],
  rows: readonly GivenRow[] | null,
): string {
  // Adds up one kind of movement for the line's object and material. Without the server's rows it
  // is 0, so the full balance is then shown as coming back.
  const onItsWay = (line: GivenSummaryLine, way: 'in_transit' | 'returned_pending') =>
    (rows ?? [])
      .filter(row => row.object_id === line.object_id && row.material_id === line.material_id)
      .reduce((sum, row) => sum + row[way], 0);
  // Goes through the held lines only, so a server row for a material that is not among them is
  // never named. Lines that come to zero or less drop out.
  const named = (qtyOf: (line: GivenSummaryLine) => number) =>
    held.flatMap(line => {
      // Rounding comes before the comparison: in floating point 0.8 - 0.1 - 0.7 leaves about
      // 1e-16, which would pass as a positive quantity.
      const qty = roundQty(qtyOf(line));
      return qty > 0 ? `${line.name}: ${qtyWithUnit(qty, line.unit)}` : [];
    });
  // With nothing on its way the joined text is an empty string, which is falsy, so the matching
  // sentence below is filtered out.
  const [given, returned] = (['in_transit', 'returned_pending'] as const).map(way =>
    named(line => onItsWay(line, way)).join(', '),
  );
  // The balance still includes what is in transit and what is coming back, so both are subtracted:
  // 53 held, 50 in transit and 1 returning leave 2.
  return [
    ...named(
      line => line.balance - onItsWay(line, 'in_transit') - onItsWay(line, 'returned_pending'),
    ),
    'Что бригаде ещё нужно, передайте ей снова.',
    given && `Бригада ещё не приняла: ${given}. Это вернёт «${CANCEL}» внизу.`,
    returned && `Бригада уже возвращает: ${returned}. Нажмите «Принять возврат» внизу.`,
  ]
    .filter(Boolean)
    .join('\n');
}

/** Whether the owner may have to write some of it off himself. */
export const isPerhapsUsed = (db: Database, held: readonly GivenSummaryLine[]): boolean =>
  held.some(({own, object_id}) => own > 0 && isAskedAfter(db, object_id));

/** The server gives back what the crew has received and neither used nor sent back. Without its answer nobody knows. */
export const mayTakeBack = (rows: readonly GivenRow[] | null, object: string): boolean =>
  rows?.some(row => row.object_id === object && row.balance > 0) ?? true;

/** Why nothing of what stands at the crew can be taken back from the object. */
export function nothingToTake(rows: readonly GivenRow[] | null, object: string): string {
  // The first reason that fits wins: in transit, then returning, then written off. The check
  // covers the object as a whole, so one material on its way decides the answer even if another
  // waits for a write-off.
  if (rows?.some(row => row.object_id === object && row.in_transit > 0)) {
    return `Забирать нечего: бригада ещё не приняла материал. Нажмите «${CANCEL}» внизу, а что уже израсходовано, спишите сами.`;
  }
  if (rows?.some(row => row.object_id === object && row.returned_pending > 0)) {
    return 'Забирать нечего: бригада уже возвращает материал. Нажмите «Принять возврат» внизу.';
  }
  // Null rows give undefined here and so end in the general answer.
  const isWrittenOff = rows?.some(row => row.object_id === object && row.written_pending > 0);
  return isWrittenOff
    ? 'Забирать нечего: остаток бригада списала. Сначала примите или отклоните её записи.'
    : 'Забирать нечего: у бригады нет полученного остатка';
}

/** Where what the crew gives back goes once that is accepted. */
export function returnText(db: Database, back: Handover): string {
  // Splits by line, since one return may hold both material that stays on the object and material
  // that goes elsewhere. If all lines stay, one short sentence is enough; otherwise the staying
  // ones are named at the end.
  const staying = back.parsed.filter(line => staysOnObject(db, back, line.material_id));
  const place = onObject(db, back);
  if (staying.length === back.parsed.length) return `Принятое останется ${place}.`;
  const names = staying.map(({name}) => name).join(', ');
  return `Принятое: своё вернётся на склад, давальческое вашего заказчика останется на объекте (снимется резерв).${names && ` Останется ${place}: ${names}.`}`;
}

/**
 * An object that is no longer found is still mentioned, only without its name.
 */
function onObject(db: Database, {object_id}: Handover): string {
  const object = getObject(db, object_id);
  return object ? `на объекте «${object.name}»` : 'на объекте';
}

/** Where the material is that went back, unless it lies in this device's warehouse. */
export function otherWarehouse(db: Database, handover: Handover): string | null {
  const {kind, status, source_object_id, parsed} = handover;
  const notHere = parsed.filter(({material_id}) => !isReturnedHere(db, handover, material_id));
  // The two kinds are judged differently. A cancelled give counts if it came from a warehouse,
  // having no source object, and was not given from here. An accepted return counts as soon as one
  // of its lines did not come back here.
  const isElsewhere =
    kind === 'give'
      ? status === 'cancelled' && !source_object_id && !wasGivenHere(db, handover)
      : status === 'accepted' && notHere.length > 0;
  if (!isElsewhere) return null;
  // Names the object only if every line that is not here stays there; a single exception leads to
  // the vaguer text below.
  if (kind === 'return' && notHere.every(line => staysOnObject(db, handover, line.material_id))) {
    return `Осталось ${onObject(db, handover)}: ${notHere.map(({name}) => name).join(', ')}.`;
  }
  return 'Материал - на складе устройства, с которого его передали, или ещё на объекте.';
}

/** Null where there is nothing to cancel. */
export function cancelTitle({kind, status}: Pick<HandoverRow, 'kind' | 'status'>): string | null {
  // Returns are never cancelled from here, and a give only while it is queued, sent or failed; any
  // other status yields null.
  if (kind !== 'give') return null;
  if (status === 'failed') return 'Отменить (не отправлено - материал вернётся)';
  return status === 'queued' || status === 'sent' ? CANCEL : null;
}
