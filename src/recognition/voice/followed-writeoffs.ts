import type {Database} from '#/db/database';
import {findRow} from '#/db/find-row';
import {materials} from '#/db/schema/ledger';
import type {Quantity} from '#/domain';
import {
  alikeMaterials,
  countedOn,
  groupBy,
  isAboutSame,
  mapById,
  roomKey,
  roundMoney,
  roundQty,
  totalQty,
  unitsAgree,
  usableFor,
} from '#/domain';
import type {TakenByNorm} from '#/ledger/output/corrected-material';
import {normedWork, staleQtyText, takenByNorm} from '#/ledger/output/corrected-material';
import type {NormMaterials, WorkVolume} from '#/ledger/output/norm-material';
import {draftWriteoffs, normMaterials} from '#/ledger/output/norm-material';
import type {Repeat} from '#/ledger/output/recorded-work';
import {isOtherRoom} from '#/ledger/output/same-room';
import {objectWorksByIds} from '#/ledger/prices/object-price-list';
import {usualInstead} from '#/ledger/output/usual-material';
import type {Material} from '#/ledger/stock/materials';
import {listMaterials} from '#/ledger/stock/materials';
import type {WriteoffIssue} from '#/ledger/stock/writeoff-warnings';
import {boughtPack} from '#/recognition/bought-pack';
import {unitDoubt} from '#/recognition/jobs/typed-lines';
import {packDoubts} from '#/recognition/pack-doubts';
import {sameData} from '#/ui/hooks/query-runs';
import {changedLine, newLineKey} from '#/ui/kit/line-key';
import {qtyToInput, readQty} from '#/ui/numbers/typed-numbers';
import type {VoiceConfirmDraft, VoiceWorkLine, VoiceWriteoffLine} from './draft';
import {countedUse, included, isByNorm, writtenOff} from './draft';
import {atRestOfSum} from './told-for-all';

const qtyOf = (line: {qty: string}) => readQty(line.qty).value ?? 0;

/** What the lines that are switched on tell of works of the price list. */
export function workOf(items: readonly VoiceWorkLine[]): WorkVolume[] {
  return included(items).flatMap(line =>
    line.work_match && qtyOf(line) > 0 ? {object_work_id: line.work_match, qty: qtyOf(line)} : [],
  );
}

/** What was told in another unit than the price list's becomes a volume once it is counted anew. */
function volumesTold(db: Database, items: readonly VoiceWorkLine[]): WorkVolume[] {
  const works = objectWorksByIds(
    db,
    items.flatMap(({work_match}) => work_match ?? []),
  );
  const unitOf = new Map(works.map(({object_work_id, unit}) => [object_work_id, unit]));
  return workOf(
    items.filter(({work_match, unit}) => {
      return !unitDoubt(unit, unitOf.get(work_match ?? '') ?? unit, 'вы сказали', 'в прайсе');
    }),
  );
}

const isTold = ({normOf, corrects, include, isLacking}: VoiceWriteoffLine): boolean =>
  !normOf && !corrects && (include || !isLacking);

/** Which of the lines stand for a norm's material: those of its card, else one in each room that is of its kind. */
function namedFor(
  db: Database,
  norms: NormMaterials,
  told: readonly VoiceWriteoffLine[],
): ReadonlyMap<string, readonly VoiceWriteoffLine[]> {
  const [own, others] = [true, false].map(isOwn =>
    told.filter(({material_id}) => norms.has(material_id ?? '') === isOwn),
  );
  const named = new Map<string, readonly VoiceWriteoffLine[]>(
    groupBy(own!, ({material_id}) => material_id!),
  );
  let besides = others!.flatMap(line => {
    const card = line.material_id ? findRow(db, materials, line.material_id) : undefined;
    return card?.is_reusable ? [] : {name: card?.name ?? line.said, line};
  });
  for (const [id, {material}] of norms) {
    if (named.has(id) || material.is_reusable) continue;
    const like = usableFor(material.unit)(material.name, besides).map(({line}) => line);
    const taken = like.filter((line, at) => {
      return like.slice(0, at).every(({room}) => isOtherRoom(room, line.room));
    });
    if (taken.length > 0) named.set(id, taken);
    besides = besides.filter(({line}) => !taken.includes(line));
  }
  return named;
}

/** What the norms ask for without what he has told of: that is all that was used, there or in its room. */
function askedBesides(
  db: Database,
  norms: NormMaterials,
  items: readonly VoiceWorkLine[],
  {note, writeoffs}: Pick<VoiceConfirmDraft, 'note' | 'writeoffs'>,
): NormMaterials {
  const asked = new Map(norms);
  for (const [id, told] of namedFor(db, norms, writeoffs.filter(isTold))) {
    const others = items.filter(({room = note}) =>
      told.every(line => line.room && isOtherRoom(room, line.room)),
    );
    const rest = normMaterials(db, workOf(others)).get(id);
    if (rest) asked.set(id, rest);
    else asked.delete(id);
  }
  return asked;
}

/** What he has put in is his own where a norm of the works asks for it, though there isn't as much of it. */
function ownByNorm(line: VoiceWriteoffLine, norms: NormMaterials): VoiceWriteoffLine {
  if (!line.isLacking) return line;
  const asked = [...norms.values()].map(({material}) => material);
  const [like] = alikeMaterials(
    line.said,
    asked.filter(({unit}) => unitsAgree(unit, line.unit)),
  );
  const own = line.material_id ?? like?.id ?? null;
  return like || norms.has(own ?? '')
    ? {...line, include: true, isLacking: false, material_id: own}
    : line;
}

/** With what the object's work usually takes in place of a norm's material. */
export function withUsual(
  db: Database,
  objectId: string,
  {items, writeoffs: told}: Pick<VoiceConfirmDraft, 'items' | 'writeoffs'>,
): VoiceWriteoffLine[] {
  if (!told.some(isByNorm)) return [...told];
  // On the object that a day has left, another one was usual.
  const writeoffs = told.map(line => {
    const {usual, material_id, normOf} = line;
    const isUsual = usual && usual === material_id && isByNorm(line);
    return isUsual ? {...line, material_id: normOf!, usual: undefined} : line;
  });
  const cards = mapById(listMaterials(db));
  const instead = usualInstead(db, objectId, draftWriteoffs(db, workOf(items)), cards);
  const isNamed = (id: string) => writeoffs.some(line => line.material_id === id);
  return writeoffs.map(line => {
    const {normOf = '', material_id, unit, usual} = line;
    const taken = cards.get(instead[normOf] ?? '');
    const isOwn = taken && isByNorm(line) && normOf === material_id;
    // Whoever has taken the norm's own back means it.
    if (!isOwn || !unitsAgree(taken.unit, unit) || isNamed(taken.id) || usual) return line;
    return {...line, material_id: taken.id, usual: taken.id};
  });
}

/**
 * The draft with other works: their norms tell anew what nobody has said or typed. What is new on the object `objectId`
 * is what is usual there.
 */
export function withWorks(
  db: Database,
  old: VoiceConfirmDraft,
  items: readonly VoiceWorkLine[],
  objectId?: string,
): VoiceConfirmDraft {
  const [before, now] = [workOf(old.items), workOf(items)];
  if (sameData(before, now)) return {...old, items};
  const norms = normMaterials(db, now);
  const draft = {...old, writeoffs: old.writeoffs.map(line => ownByNorm(line, norms))};
  const asked = askedBesides(db, norms, items, draft);
  // A work that had to be chosen first has changed nothing.
  const isOtherWork =
    before.length > 0 && !sameData(volumesTold(db, draft.items), volumesTold(db, items));
  const writeoffs = draft.writeoffs.map(line => {
    if (isByNorm(line)) return {...line, qty: qtyToInput(asked.get(line.normOf!)?.qty ?? 0)};
    return isOtherWork ? {...line, qtyFor: line.qtyFor ?? before} : line;
  });
  const hasLine = (id: string) =>
    writeoffs.some(({normOf, material_id}) => normOf && [normOf, material_id].includes(id));
  const missing = [...asked].filter(([id]) => !hasLine(id));
  for (const [id, {material, qty}] of missing) {
    writeoffs.push({
      key: newLineKey(writeoffs),
      include: true,
      material_id: id,
      said: material.name,
      unit: material.unit,
      qty: qtyToInput(qty),
      reason: 'по норме',
      normOf: id,
    });
  }
  const changed = {...draft, items, writeoffs};
  if (!objectId || missing.length === 0) return changed;
  return {...changed, writeoffs: withUsual(db, objectId, changed)};
}

/** Takes out what the books have already; the norms of those works go with them. */
export function withoutRecorded(
  db: Database,
  draft: VoiceConfirmDraft,
  {note: room, is_further, records, again, worth, hasOtherRooms}: Repeat,
): VoiceConfirmDraft {
  const isMeant = ({isFurther = false, room: told = draft.note}: VoiceWorkLine) =>
    isFurther === (is_further ?? isFurther) && (hasOtherRooms || roomKey(told) === roomKey(room));
  const left = onlyNew(draft.items, again, line => (isMeant(line) ? line.work_match : null));
  const items = atRestOfSums(draft.items, left, {again, worth});
  const changed = withWorks(db, draft, items);
  const writeoffs = onlyNew(changed.writeoffs, again, line =>
    isByNorm(line) ? null : line.material_id,
  );
  const isNamed = ({material_id: id}: TakenByNorm) =>
    draft.writeoffs.some(line => !isByNorm(line) && line.material_id === id);
  const byNorm = records.flatMap(id => takenByNorm(db, id)).filter(one => !isNamed(one));
  const cards = mapById(byNorm.length > 0 ? listMaterials(db) : []);
  // No volume has changed: what is left of the work stands beside what is recorded.
  const asTold = writeoffs.map(line => {
    const card = isByNorm(line) ? undefined : cards.get(line.material_id ?? '');
    const isThere = card && !isOtherRoom(line.room, room);
    const insteadOf = isThere ? takenInPlaceOf(card, line, byNorm) : line.insteadOf;
    const reason = insteadOf?.[0] ? `вместо «${insteadOf[0].name}»` : line.reason;
    return {...line, insteadOf, reason, qtyFor: undefined, told: undefined};
  });
  return {...changed, writeoffs: asTold, leftOut: [...(draft.leftOut ?? []), ...records]};
}

/** With the records that are to be put right for a sum that was told for all of a work. */
function atRestOfSums(
  told: readonly VoiceWorkLine[],
  left: readonly VoiceWorkLine[],
  {again, worth}: Pick<Repeat, 'again' | 'worth'>,
): VoiceWorkLine[] {
  const lines = [...left];
  left.forEach((line, i) => {
    const before = told[i]!;
    const id = before.work_match ?? '';
    const known = qtyOf(before) - (line.include ? qtyOf(line) : 0);
    if (line === before || !worth?.has(id)) return;
    const booked = roundMoney((worth.get(id)! * known) / again.get(id)!);
    const {line: rest, correction} = atRestOfSum(before, line, booked);
    lines[i] = rest;
    if (correction) lines.push({...correction, key: newLineKey(lines)});
  });
  return lines;
}

/** The recorded material that he has used this for. Much less of another cable came on top of it. */
function takenInPlaceOf(
  {name, unit}: Pick<Material, 'name' | 'unit'>,
  {qty, insteadOf = []}: VoiceWriteoffLine,
  byNorm: readonly TakenByNorm[],
): readonly TakenByNorm[] {
  const used = qtyOf({qty});
  const like = alikeMaterials(
    name,
    byNorm.filter(one => unitsAgree(one.unit, unit)),
  );
  const [first = like[0]] = insteadOf;
  return like.reduce((taken, one) => {
    const all = totalQty([...taken, one]);
    const isIt = one.material_id === first?.material_id && (all <= used || isAboutSame(all, used));
    return isIt ? [...taken, one] : taken;
  }, insteadOf);
}

/** Of what the books have, each line keeps what is new, and one without any is switched off. */
function onlyNew<Line extends VoiceWorkLine | VoiceWriteoffLine>(
  lines: readonly Line[],
  again: ReadonlyMap<string, Quantity>,
  idOf: (line: Line) => string | null,
): Line[] {
  const rest = new Map(again);
  return lines.map(line => {
    const id = idOf(line) ?? '';
    const known = rest.get(id);
    if (!line.include || !known) return line;
    const qty = roundQty(Math.max(0, qtyOf(line) - known));
    rest.set(id, roundQty(Math.max(0, known - qtyOf(line))));
    if (qty === 0) return {...line, include: false, isRecorded: true};
    return {...line, qty: qtyToInput(qty)};
  });
}

/** A quantity that was typed no longer follows the work, and material that was named comes before the norm's. */
export function withWriteoff(
  db: Database,
  lines: readonly VoiceWriteoffLine[],
  key: number,
  changed: Partial<VoiceWriteoffLine>,
  objectId?: string,
): VoiceWriteoffLine[] {
  const typed = changed.qty !== undefined && {isTyped: true, qtyFor: undefined, told: undefined};
  const line = lines.find(one => one.key === key);
  const counted =
    line && changed.material_id && countedAnew(db, line, changed.material_id, objectId);
  const isDoubled = (line: VoiceWriteoffLine) =>
    line.normOf && line.key !== key && line.material_id === changed.material_id;
  return changedLine(lines, key, {...changed, ...typed, ...counted}).filter(
    line => !isDoubled(line),
  );
}

/** His two sacks are as many kilos as sacks of the chosen material hold. */
function countedAnew(db: Database, line: VoiceWriteoffLine, materialId: string, objectId?: string) {
  const card = isByNorm(line) ? undefined : findRow(db, materials, materialId);
  const told = line.told ?? {...line, qty: qtyOf(line)};
  return (
    card &&
    countedUse(
      told,
      countedOn(card, told, () => boughtPack(db, card.id, objectId)),
    )
  );
}

/** What is written off in a quantity that he has said or typed. */
export const toldMaterial = (draft: VoiceConfirmDraft): VoiceWriteoffLine[] =>
  writtenOff(draft).filter(line => !isByNorm(line));

/** Names what may count sacks, unless he speaks of kilos or litres. */
export function toldInPacks(
  db: Database,
  draft: VoiceConfirmDraft,
  transcript: string,
): WriteoffIssue[] {
  if (/килограмм|литр|\d\s?(?:кг|л)(?![а-я])/i.test(transcript)) return [];
  const told = toldMaterial(draft).flatMap(({material_id, ...line}) =>
    material_id ? {material_id, qty: qtyOf(line)} : [],
  );
  return packDoubts(db, told);
}

/** Names what stayed though the work that it was said or typed for is another by now. */
export function staleWriteoffs(
  db: Database,
  materials: readonly Material[],
  draft: VoiceConfirmDraft,
): WriteoffIssue[] {
  const told = toldMaterial(draft).filter(line => line.qtyFor);
  if (told.length === 0) return [];
  const now = normedWork(db, workOf(draft.items));
  return told.flatMap(({material_id, qtyFor, ...line}) => {
    const material = materials.find(({id}) => id === material_id);
    if (!material || !qtyFor) return [];
    const before = normedWork(db, qtyFor);
    const [old, norm] = [before, now].map(({norms}) => norms.get(material.id)?.qty);
    // What he has used is as he says, whatever was misheard of the work; what is near the norm may be worked out.
    if (old && norm && (!line.normOf || !isAboutSame(qtyOf(line), old))) return [];
    const text = staleQtyText(material, {qty: qtyOf(line), normOf: material.id}, before, now);
    return text ? {material_id: material.id, text} : [];
  });
}
