import {priceDoubts} from '#/assistant/audit/audited-purchases';
import type {Database} from '#/db/database';
import {groupBy, qtyWithUnit, totalQty} from '#/domain';
import type {BookedBefore} from '#/ledger/buying/booked-before';
import {amountDoubts} from '#/ledger/buying/unlikely-amounts';
import type {WorkVolume} from '#/ledger/output/norm-material';
import {getOutputForEdit, takenMaterial} from '#/ledger/output/output-edits';
import type {OutputMaterial} from '#/ledger/output/outputs';
import type {RecordedWork} from '#/ledger/output/recorded-work';
import {volumeDoubts} from '#/ledger/output/unlikely-volumes';
import {materialForRevert} from '#/ledger/stock/materials';
import type {OwnerRequest, RequestMaterial} from '#/server/formats/team/requests';
import {appliedGen} from '#/team/owner/apply/journal';
import {knownChoices} from '#/team/owner/apply/known-choices';
import type {MaterialChoices} from '#/team/owner/apply/material-choice';
import {
  boughtBefore,
  purchaseSent,
  recordedBefore,
  workSent,
} from '#/team/owner/apply/recorded-before';
import {genOf} from '#/team/owner/apply/request-terms';
import {purchaseHead} from '#/widgets/forms/ask-about-bought';
import {acceptedRequest} from './crew-pay';
import {materialOfOldVolume} from './edited-material';
import type {LeftOut} from './left-out-material';
import {leftOutMaterial} from './left-out-material';
import {ownRecords} from './own-record';
import {packedLines} from './packed-lines';
import {sentElsewhere} from './sent-elsewhere';

interface Lying {
  kind: 'lying';
  text: string;
  material: readonly LeftOut[];
}

/** Why a crew's record may be wrong, or not to be booked. */
export type AcceptanceDoubt = {text: string} & (
  | {kind: 'packed'; lines: ReturnType<typeof packedLines>}
  | {kind: 'stale'; materials: RequestMaterial[]}
  | {kind: 'held'; material: readonly LeftOut[]}
  | Lying
  | {kind: 'volume'}
  | {kind: 'price'}
  | {kind: 'recorded'; recorded: RecordedWork}
  /** Sent twice, this one is to stay. */
  | {kind: 'fuller'; recorded: RecordedWork}
  /** In records of the owner's own, which this one can replace: then `besides` is to be asked of what lies there. */
  | {kind: 'own'; recorded: RecordedWork; own: readonly string[]; besides: readonly Lying[]}
  | {kind: 'elsewhere'; id: string}
  | {kind: 'bought'; bought: BookedBefore}
);

/**
 * Tells of a record what to ask before it is accepted. Of those that are accepted together each is compared as if the
 * ones before it were booked.
 */
export function acceptanceDoubts(db: Database, together: readonly OwnerRequest[] = []) {
  const works = together.flatMap(request => workSent(db, request) ?? []);
  const purchases = together.flatMap(
    request => purchaseSent(db, request, knownChoices(db, request)) ?? [],
  );
  const volumesOf = volumeDoubts(db, works);

  return (
    request: OwnerRequest,
    choices: MaterialChoices = knownChoices(db, request),
  ): AcceptanceDoubt[] => {
    const doubts: AcceptanceDoubt[] = [];
    // What is accepted already can't be corrected or rejected any more.
    const isWaiting = request.status === 'pending';
    const doubt = (kind: 'volume' | 'price', texts: readonly string[]) => {
      if (isWaiting && texts.length > 0) doubts.push({kind, text: texts.join('\n\n')});
    };
    const isIt = ({id}: {id: string}) => id === request.id;
    const ahead = together.slice(0, together.findIndex(isIt)).map(({id}) => id);
    const isAhead = ({id}: {id: string}) => ahead.includes(id);
    const where = (found: readonly string[]) =>
      found.some(id => ahead.includes(id)) ? 'Есть и в этом отчёте' : 'Уже записано';
    const lines = packedLines(db, request, choices);
    const packed = Array.from(lines.values(), ({text}) => text);
    if (packed.length > 0) doubts.push({kind: 'packed', text: packed.join('\n\n'), lines});

    const work = works.find(isIt) ?? workSent(db, request);
    if (work) {
      doubt('volume', volumesOf(work));
      const stale = isWaiting && materialOfOldVolume(db, request);
      if (stale) doubts.push({kind: 'stale', ...stale});
      const {held, lying} = leftOutMaterial(db, request, work.items, choices);
      if (isWaiting && held.length > 0) {
        const text = leftOutText('held', held);
        doubts.push({kind: 'held', text, material: held});
      }
      const recorded = recordedBefore(db, request, work, works.filter(isAhead));
      if (recorded) {
        const text = `${where(recorded.records)}: ${recorded.text}`;
        const own = ownRecords(db, request, recorded);
        if (own.length > 0) {
          const besides = lyingBesides(db, request, own, choices);
          doubts.push({kind: 'own', text, recorded, own, besides});
        } else {
          const kind = holdsMore(db, request, recorded, together) ? 'fuller' : 'recorded';
          doubts.push({kind, text, recorded});
        }
      }
      // What he has entered himself may have taken it, and gives it back once he deletes that.
      // Accepted, it may be in the books already, with all that it took.
      const isBooked = !isWaiting && appliedGen(db, request.id) === genOf(request);
      if (!isBooked) doubts.push(...lyingDoubt(lying));
      // The owner may have moved the other one here himself, and is asked about it above.
      const elsewhere = isWaiting && !recorded && sentElsewhere(db, request);
      if (elsewhere) doubts.push({kind: 'elsewhere', ...elsewhere});
    }
    const purchase = purchases.find(isIt) ?? purchaseSent(db, request, choices);
    if (purchase) {
      const {free, slips} = priceDoubts(db, purchase);
      doubt('price', [...free, ...slips]);
      doubt('volume', amountDoubts(db, purchase));
      const bought = boughtBefore(db, request, purchase, purchases.filter(isAhead));
      if (bought) {
        const heads = bought.purchases.map(one => purchaseHead(one)).join('\n');
        const text = `${where(bought.purchases.map(({id}) => id))}: ${heads}`;
        doubts.push({kind: 'bought', text, bought});
      }
    }
    return doubts;
  };
}

/** Whether a crew's record names more works and materials than all that it had sent of them before. */
function holdsMore(
  db: Database,
  request: OwnerRequest,
  {records}: RecordedWork,
  together: readonly OwnerRequest[],
): boolean {
  const sent = records.map(id => together.find(one => one.id === id) ?? acceptedRequest(db, id));
  const named = (requests: readonly OwnerRequest[]) =>
    requests.flatMap(({lines, materials}) => [...lines, ...(materials ?? [])]).length;
  return sent.every(one => one !== null) && named([request]) > named(sent);
}

const lyingDoubt = (material: readonly LeftOut[]): Lying[] =>
  material.length > 0 ? [{kind: 'lying', text: leftOutText('lying', material), material}] : [];

/** Of a crew's work that takes the place of the owner's own: about what he had entered he was asked then. */
function lyingBesides(
  db: Database,
  request: OwnerRequest,
  own: readonly string[],
  choices: MaterialChoices,
): Lying[] {
  const records = own.flatMap(id => getOutputForEdit(db, id) ?? []);
  const entered = new Set(records.flatMap(({items}) => items.map(line => line.object_work_id)));
  const sent = workSent(db, request)?.items ?? [];
  const others = sent.filter(line => !entered.has(line.object_work_id));
  const taken = usedLines(db, records.flatMap(takenMaterial));
  const materials = [...(request.materials ?? []), ...taken];
  return lyingDoubt(leftOutMaterial(db, {...request, materials}, others, choices).lying);
}

const usedLines = (db: Database, taken: readonly OutputMaterial[]): RequestMaterial[] =>
  taken.map(({material_id: ref, qty}) => {
    const {name, unit} = materialForRevert(db, ref);
    return {ref, name, unit, qty};
  });

/**
 * Of accepted work that the owner takes to its right object: where the crew had reported it, there was no material to
 * ask about. Only the crew's own write-offs take what it holds.
 */
export function leftOutThere(
  db: Database,
  recordId: string,
  place: Pick<OwnerRequest, 'object_id' | 'date'>,
  volumes: readonly WorkVolume[],
  taken: readonly OutputMaterial[],
): string[] {
  const request = acceptedRequest(db, recordId);
  if (!request) return [];
  const materials = usedLines(db, taken);
  const leftOut = leftOutMaterial(db, {...request, ...place, materials}, volumes);
  const textsOf = (kind: keyof typeof leftOut, advice: string) => {
    const left = leftOut[kind];
    return left.length > 0 ? [`${leftOutText(kind, left)} ${advice}`] : [];
  };
  return [
    ...textsOf('held', 'Пусть она спишет его сама.'),
    ...textsOf('lying', 'Включите его в списании.'),
  ];
}

const WHERE = {
  held: ['выдан бригаде', 'у бригады осталось', ''],
  lying: ['лежит на объекте или на складе', 'там осталось', ' - остальное внесите чеком'],
} as const;

/** For one record or several, of which each may want the same material. */
export function leftOutNames(kind: keyof typeof WHERE, material: readonly LeftOut[]): string {
  const [, rest, advice] = WHERE[kind];
  const named = Array.from(groupBy(material, line => line.material_id).values(), same => {
    const {name, unit, left} = same[0];
    const needed = totalQty(same.map(line => ({qty: line.needed})));
    const short = needed > left ? `, а ${rest} ${qtyWithUnit(left, unit)}${advice}` : '';
    return `«${name}», ${qtyWithUnit(needed, unit)}${short}`;
  });
  return named.join('; ');
}

const leftOutText = (kind: keyof typeof WHERE, material: readonly LeftOut[]) =>
  `По вашим нормам на эту работу уходит: ${leftOutNames(kind, material)}. Он ${WHERE[kind][0]}, а в записи его нет.`;
