import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {countsAs, formatDate} from '#/domain';
import {openingPlace} from '#/entry/purchase/opening-place';
import {liveJob, saveJobDraft} from '#/ledger/jobs/jobs';
import {wrongPlaces} from '#/ledger/output/told-site';
import {nameableMaterials} from '#/ledger/stock/cards-by-name';
import type {ListedMaterial} from '#/ledger/stock/materials';
import {idNow} from '#/ledger/successors';
import {boughtPacks} from '#/recognition/bought-pack';
import {isMisplacedWhole, isWhole, MISPLACED} from '#/recognition/voice/misplaced-purchase';
import {renamed} from '#/ui/forms/follow';
import {isTyped} from '#/ui/forms/typed';
import type {ReadForm} from '#/widgets/forms/form-state';
import {hasPart} from './corrected-purchase';
import type {OpenedReceipt} from './open-receipt';
import type {ReceiptEntry} from './post-receipt';
import {cardsByPrint} from './printed-names';
import {receiptLines, withLiveTargets} from './receipt-lines';

/** The fields as they are typed; the switch stands as the user left it, whether it is shown or not. */
export interface ReceiptFields extends Omit<ReceiptEntry, 'docDate'> {
  date: string;
}

export interface ReadReceipt {
  start: ReceiptFields;
  /** What the lines were matched against. */
  materials: readonly ListedMaterial[];
  /** Why the receipt doesn't go to its object. */
  placeNote: string | null;
}

/** Reads the form of a recognised purchase, which goes on with the corrections that its job has kept. */
export function readReceipt(
  db: Database,
  {result, day, toldAt, from, objectId, draft, isReturn}: OpenedReceipt,
): ReadForm<ReadReceipt> {
  return (_, filled) => {
    const isOpen =
      from === 'voice' && !result.total && !result.items.some(one => one.is_correction);
    const isOfWhole = isOpen && isMisplacedWhole(result.transcript, result.items);
    const said = isOfWhole ? [{...MISPLACED, confidence: 1}] : result.items;
    // A told «кабель» may be another one today.
    const names = from === 'voice' ? [] : result.items.map(({name}) => name);
    const cardOf = cardsByPrint(db, names);
    // A material that was merged since is bought under the card that has its stock.
    const items = renamed(said, id => idNow(db, id)).map(line => ({
      ...line,
      material_match: cardOf(line.name) ?? line.material_match,
    }));
    const isInPacks = ({id, unit}: ListedMaterial) =>
      items.some(line => line.material_match === id && !countsAs(line.unit, unit));
    const materials = nameableMaterials(db).map(card =>
      isInPacks(card) ? {...card, packs: boughtPacks(db, card.id)} : card,
    );
    const onCardsNow = (fields: ReceiptFields, before: readonly ListedMaterial[]) => ({
      ...fields,
      lines: withLiveTargets(fields.lines, materials, before),
    });
    if (filled) {
      const {opened, start} = filled;
      const fields = onCardsNow(filled.fields, opened.materials);
      return {...opened, materials, start: isTyped(start, filled.fields) ? start : fields, fields};
    }
    const {place, note: placeNote} = openingPlace(db, draft ? draft.fields.place : objectId);
    if (draft) {
      // By the time of change: a card may have come back from the trash.
      const before = materials.filter(({updated_at}) => updated_at <= draft.savedAt);
      return {start: {...onCardsNow(draft.fields, before), place}, materials, placeNote};
    }
    const lines = receiptLines(items, materials, from === 'package', result.total);
    const isMisplaced = (line: (typeof items)[number]) =>
      line.is_correction && (isWhole(line) || (!line.qty && !line.price && !line.amount));
    const wrongly = items.some(isMisplaced) ? wrongPlaces(db, result.transcript, place) : [];
    const start = {
      supplier: result.supplier ?? '',
      date: formatDate(day),
      place,
      fromCustomer: false,
      lines: lines.map(({corrects: corrected, ...read}, at) => {
        const {is_total, price, amount} = items[at]!;
        // On a paper 0 is a gift.
        const isPriced = amount > 0 || (from === 'voice' ? price : price !== null);
        const line = isPriced ? read : {...read, paid: null};
        const ofDay = {place, toldAt};
        const isPart = is_total && hasPart(db, {...line, corrects: ofDay}, day);
        const told = isPart ? ofDay : corrected;
        // The fiscal «чек коррекции» corrects nothing here.
        const corrects = isReturn
          ? {isReturn, place, toldAt}
          : from === 'voice' &&
            told && {...told, place, toldAt, ...(isMisplaced(items[at]!) && {wrongly})};
        return corrects ? {...line, corrects} : line;
      }),
    };
    return {start, materials, placeNote};
  };
}

/** False, and nothing kept, once the job is booked or discarded, and while it is read anew. */
export function keepCorrections(
  db: Database,
  jobId: string,
  fields: ReceiptFields | null,
  deps: ServiceDeps,
): boolean {
  if (liveJob(db, jobId)?.status !== 'done') return false;
  saveJobDraft(db, jobId, fields, deps);
  return true;
}
