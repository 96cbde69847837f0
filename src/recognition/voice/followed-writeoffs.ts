import type {Database} from '#/db/database';
import type {Quantity} from '#/domain';
import {
  alikeMaterials,
  isAboutSame,
  mapById,
  roomKey,
  roundQty,
  summedQty,
  unitsAgree,
} from '#/domain';
import {isByNorm, normedWork, staleQtyText} from '#/ledger/output/corrected-material';
import type {NormMaterials, WorkVolume} from '#/ledger/output/norm-material';
import {draftWriteoffs, normMaterials} from '#/ledger/output/norm-material';
import type {RecordedWork} from '#/ledger/output/recorded-work';
import {objectWorksByIds} from '#/ledger/prices/object-price-list';
import {usualInstead} from '#/ledger/output/usual-material';
import type {Material} from '#/ledger/stock/materials';
import {listMaterials} from '#/ledger/stock/materials';
import type {WriteoffIssue} from '#/ledger/stock/writeoff-warnings';
import {unitDoubt} from '#/recognition/jobs/typed-lines';
import {packDoubts} from '#/recognition/pack-doubts';
import {sameData} from '#/ui/hooks/query-runs';
import {newLineKey} from '#/ui/kit/line-key';
import {qtyToInput, readQty} from '#/ui/numbers/typed-numbers';
import type {VoiceConfirmDraft, VoiceWorkLine, VoiceWriteoffLine} from './draft';
import {changedLine, included, writtenOff} from './draft';

interface Named {
  name: string;
  unit: string;
}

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

/** The material that gives a line its quantity by the norm; none where it was said or typed. */
function normBehind(
  line: VoiceWriteoffLine,
  lines: readonly VoiceWriteoffLine[],
  norms: NormMaterials,
): string | undefined {
  const {material_id: id, include, normOf, isSaid} = line;
  if (normOf || isSaid || !id) return normOf;
  // The answer may have a line for each work that takes the material.
  const own = lines.filter(other => other.material_id === id && other.include === include);
  const total = summedQty(own.map(other => [id, qtyOf(other)])).get(id)!;
  return isByNorm(norms, id, total) ? id : undefined;
}

/** What the user named that no norm of the works asks for: it may be taken in place of what one does. */
function namedBesides(
  db: Database,
  lines: readonly VoiceWriteoffLine[],
  norms: NormMaterials,
): Named[] {
  const cards = mapById(listMaterials(db));
  return lines.flatMap(({material_id, said, unit, normOf, isAdded}) => {
    if (normOf || isAdded || norms.has(material_id ?? '')) return [];
    const card = cards.get(material_id ?? '') ?? {name: said, unit, is_reusable: false};
    return card.is_reusable ? [] : {name: card.name, unit: card.unit};
  });
}

/** What he named of the unit and kind of a norm's material was used in its place, once. */
function takeInstead(besides: Named[], {name, unit, is_reusable}: Named & {is_reusable: boolean}) {
  const ofUnit = besides.filter(other => unitsAgree(other.unit, unit));
  const [instead] = is_reusable ? [] : alikeMaterials(name, ofUnit);
  if (instead) besides.splice(besides.indexOf(instead), 1);
  return instead !== undefined;
}

/** Without what the answer has by the norm, where he named what he used instead. */
export function withoutReplaced(db: Database, draft: VoiceConfirmDraft): VoiceConfirmDraft {
  const norms = normMaterials(db, workOf(draft.items));
  const besides = namedBesides(db, draft.writeoffs, norms);
  if (besides.length === 0) return draft;
  const writeoffs = draft.writeoffs.filter(line => {
    const norm = norms.get(normBehind(line, draft.writeoffs, norms) ?? '');
    return !norm || !takeInstead(besides, norm.material);
  });
  return {...draft, writeoffs};
}

/** What the answer has by the norm, with what the object's work usually takes in its place. */
export function withUsual(
  db: Database,
  objectId: string,
  {items, writeoffs: told}: Pick<VoiceConfirmDraft, 'items' | 'writeoffs'>,
): VoiceWriteoffLine[] {
  const volumes = workOf(items);
  const norms = normMaterials(db, volumes);
  if (norms.size === 0) return [...told];
  // On the object that a day has left, another one was usual.
  const writeoffs = told.map(line => {
    const {usual, material_id, normOf} = line;
    const isUsual = usual && usual === material_id && normOf;
    return isUsual ? {...line, material_id: normOf, usual: undefined} : line;
  });
  const cards = mapById(listMaterials(db));
  const instead = usualInstead(db, objectId, draftWriteoffs(db, volumes), cards);
  const isNamed = (id: string) => writeoffs.some(line => line.material_id === id);
  return writeoffs.map(line => {
    const normOf = normBehind(line, writeoffs, norms);
    const taken = cards.get(instead[normOf ?? ''] ?? '');
    const isByNorm = taken && normOf === line.material_id && unitsAgree(taken.unit, line.unit);
    // Whoever has taken the norm's own back means it.
    if (!isByNorm || isNamed(taken.id) || line.usual) return line;
    return {...line, material_id: taken.id, usual: taken.id, normOf};
  });
}

/**
 * The draft with other works: their norms tell anew what nobody has said or typed. `heard` is the work
 * as it was recognised: what the answer left out for it stays out. What is new for a work on the object `objectId` is
 * what is usual there.
 */
export function withWorks(
  db: Database,
  draft: VoiceConfirmDraft,
  items: readonly VoiceWorkLine[],
  heard: readonly WorkVolume[],
  objectId?: string,
): VoiceConfirmDraft {
  const [before, now] = [workOf(draft.items), workOf(items)];
  if (sameData(before, now)) return {...draft, items};
  const [old, norms] = [normMaterials(db, before), normMaterials(db, now)];
  const given = new Set<string>();
  // A work that had to be chosen first has changed nothing.
  const isOtherWork =
    before.length > 0 && !sameData(volumesTold(db, draft.items), volumesTold(db, items));
  const writeoffs = draft.writeoffs.map(line => {
    const normOf = normBehind(line, draft.writeoffs, old);
    if (!normOf) return isOtherWork ? {...line, qtyFor: line.qtyFor ?? before} : line;
    const isFirst = !given.has(normOf + line.include);
    given.add(normOf + line.include);
    const qty = (isFirst && norms.get(normOf)?.qty) || 0;
    return {...line, normOf, qty: qtyToInput(qty)};
  });
  const known = normMaterials(db, heard);
  const hasLine = (id: string) =>
    writeoffs.some(line => line.material_id === id || line.normOf === id);
  const missing = [...norms].filter(([id]) => !known.has(id) && !hasLine(id));
  // Reading every card takes too long for a key that asks for no new material.
  const besides = missing.length > 0 ? namedBesides(db, writeoffs, norms) : [];
  for (const [id, {material, qty}] of missing) {
    if (takeInstead(besides, material)) continue;
    writeoffs.push({
      key: newLineKey(writeoffs),
      include: true,
      material_id: id,
      said: material.name,
      unit: material.unit,
      qty: qtyToInput(qty),
      reason: 'по норме',
      normOf: id,
      isAdded: true,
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
  {note: room, records, again, hasOtherRooms}: RecordedWork,
  heard: readonly WorkVolume[],
): VoiceConfirmDraft {
  const isMeant = ({isFurther, room: told = draft.note}: VoiceWorkLine) =>
    !isFurther && (hasOtherRooms || roomKey(told) === roomKey(room));
  const items = onlyNew(draft.items, again, line => (isMeant(line) ? line.work_match : null));
  const changed = withWorks(db, draft, items, heard);
  const writeoffs = onlyNew(changed.writeoffs, again, line =>
    line.normOf ? null : line.material_id,
  );
  // No volume has changed: what is left of the work stands beside what is recorded.
  const asTold = writeoffs.map(line => ({...line, qtyFor: undefined}));
  return {...changed, writeoffs: asTold, leftOut: [...(draft.leftOut ?? []), ...records]};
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
  lines: readonly VoiceWriteoffLine[],
  key: number,
  changed: Partial<VoiceWriteoffLine>,
): VoiceWriteoffLine[] {
  const typed = changed.qty !== undefined && {normOf: undefined, qtyFor: undefined};
  const isDoubled = (line: VoiceWriteoffLine) =>
    line.isAdded && line.key !== key && line.material_id === changed.material_id;
  return changedLine(lines, key, {...changed, ...typed}).filter(line => !isDoubled(line));
}

/** What is written off in a quantity that he has said or typed. */
export function toldMaterial(db: Database, draft: VoiceConfirmDraft): VoiceWriteoffLine[] {
  const norms = normMaterials(db, workOf(draft.items));
  return writtenOff(draft).filter(line => !normBehind(line, draft.writeoffs, norms));
}

/** Names what may count sacks, unless he speaks of kilos or litres. */
export function toldInPacks(
  db: Database,
  draft: VoiceConfirmDraft,
  transcript: string,
): WriteoffIssue[] {
  if (/килограмм|литр|\d\s?(?:кг|л)(?![а-я])/i.test(transcript)) return [];
  const told = toldMaterial(db, draft).flatMap(({material_id, ...line}) =>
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
  const now = normedWork(db, workOf(draft.items));
  return writtenOff(draft).flatMap(({material_id, qtyFor, normOf, ...line}) => {
    const material = materials.find(({id}) => id === material_id);
    if (!material || !qtyFor || normOf) return [];
    const before = normedWork(db, qtyFor);
    const [old, norm] = [before, now].map(({norms}) => norms.get(material.id)?.qty);
    // What he has used is as he says, whatever was misheard of the work; what is near the norm may be worked out.
    if (old && norm && (line.isSaid || !isAboutSame(qtyOf(line), old))) return [];
    const text = staleQtyText(material, {qty: qtyOf(line), normOf: material.id}, before, now);
    return text ? {material_id: material.id, text} : [];
  });
}
