import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {DomainError, forRow} from '#/db/domain-error';
import type {Quantity} from '#/domain';
import {
  groupBy,
  kopecksToInput,
  mapById,
  normalizeName,
  roomKey,
  roundQty,
  totalQty,
} from '#/domain';
import {acceptRepeated} from '#/ledger/dismissed-findings';
import {closeBuyByCustomer, isWished} from '#/ledger/buying/buy-list';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {crewRefusal} from '#/ledger/crews/guards';
import type {Job} from '#/ledger/jobs/jobs';
import {confirmJob, jobFiles, liveJob} from '#/ledger/jobs/jobs';
import {lineAmountToStore, MAX_QTY} from '#/ledger/limits';
import {beyondStock} from '#/ledger/output/corrected-material';
import {asSaved, getOutputForEdit, updateOutput} from '#/ledger/output/output-edits';
import type {OutputInput, OutputLine, OutputMaterial} from '#/ledger/output/outputs';
import {qtyByMaterial} from '#/ledger/output/outputs';
import type {NewWork} from '#/ledger/output/recorded-work';
import {isToldWhole, recordedWork} from '#/ledger/output/recorded-work';
import {inItsRooms, isOtherRoom} from '#/ledger/output/same-room';
import {
  beyondSpent,
  spentBeforeWork,
  spentByHand,
  surelySpent,
  takenByWork,
  takenTwice,
} from '#/ledger/output/spent-without-work';
import {setObjectWorkPrice} from '#/ledger/prices/object-price-list';
import {sourceOrLying} from '#/ledger/stock/lying-stock';
import type {Material} from '#/ledger/stock/materials';
import {listMaterials} from '#/ledger/stock/materials';
import {issuesOnObject} from '#/ledger/stock/object-issues';
import {createUse} from '#/ledger/stock/reusable';
import {createManualWriteoff, previewWriteoff} from '#/ledger/stock/writeoff-booking';
import type {WriteoffLine} from '#/ledger/stock/writeoff-warnings';
import {sourceText} from '#/ledger/stock/writeoff-warnings';
import {standing} from '#/ledger/trash/versions';
import {countDoubt, readLine} from '#/recognition/jobs/typed-lines';
import type {NamedGoods} from '#/recognition/matching';
import {areSameGoods} from '#/recognition/matching';
import {saveVoiceBuys} from '#/recognition/voice-buys';
import {enterWork} from '#/reports/sending/owed-by-word';
import {typedQty} from '#/ui/numbers/typed-numbers';
import type {Dictation} from './dictation';
import type {ToldLine} from './told-so-far';
import {openCorrections} from './corrections';
import {cardOf} from './told-so-far';
import type {PricedWork} from './what-is-meant';
import {pricedWorks} from './what-is-meant';
import type {VoiceConfirmDraft, VoiceWorkLine, VoiceWriteoffLine} from './draft';
import {hasWork, included, isDoneElsewhere, liveId, writtenOff} from './draft';
import {toldMaterial, workOf} from './followed-writeoffs';
import {shareMaterial} from './shared-material';
import {toldAsBought} from './told-earlier';

type Live = readonly {id: string}[];

/** The lines that are switched on. An owner's object takes them at his prices, whatever they hold. */
export function workedLines(
  {items}: VoiceConfirmDraft,
  works: readonly PricedWork[],
  isCrewObject: boolean,
): VoiceWorkLine[] {
  return included(items).map(line => {
    const owners = isCrewObject && works.find(({id}) => id === line.work_match);
    return owners ? {...line, price: kopecksToInput(owners.price)} : line;
  });
}

/** A record has one room, with the material that was told for it. */
function byRoom(
  db: Database,
  {object}: Pick<Dictation, 'object'>,
  worked: readonly VoiceWorkLine[],
  draft: VoiceConfirmDraft,
  used: readonly OutputMaterial[],
) {
  const {note} = draft;
  const rooms = [...groupBy(worked, ({room = note}) => roomKey(room)).values()];
  const told = usedMaterial(draft).map(({room, ...line}) => {
    const part = rooms.findIndex(([{room: own = note}]) => room && own && !isOtherRoom(own, room));
    return {...line, part: part < 0 ? undefined : part};
  });
  const shares = shareMaterial(db, object.id, rooms.map(workOf), told, used);
  return rooms.map((items, i) => ({note: items[0].room ?? note, items, writeoffs: shares[i]!}));
}

/** What is switched on, by room. */
export function saidWork(
  db: Database,
  dictation: Dictation,
  draft: VoiceConfirmDraft,
  workDate: string | null,
): NewWork[] {
  const {job, object} = dictation;
  const rooms = byRoom(db, dictation, included(draft.items), draft, usedMaterial(draft));
  const forAll = toldMaterial(draft).filter(line => !line.room);
  const totals = (lines: readonly (VoiceWorkLine | VoiceWriteoffLine)[]) =>
    lines.filter(line => line.isTotal).map(cardOf);
  const used = totals(draft.writeoffs);
  return rooms.flatMap(({items, ...told}): NewWork | NewWork[] => {
    const day = {
      ...told,
      object_id: object.id,
      work_date: workDate ?? '',
      said_at: job.created_at,
      left_out: draft.leftOut,
      given: draft.writeoffs.flatMap(line =>
        isGiven(line) && !isOtherRoom(line.room, told.note) ? (line.material_id ?? []) : [],
      ),
    };
    const [further, rest] = [true, false].map(is =>
      items.filter(({isFurther = false}) => isFurther === is),
    ) as [VoiceWorkLine[], VoiceWorkLine[]];
    const in_all = qtyByMaterial(usedMaterial({writeoffs: forAll}));
    const work = {...day, items: workOf(items), totals: [...totals(items), ...used], in_all};
    const onTop = {...day, items: workOf(further), writeoffs: [], is_further: true};
    if (further.length === 0 || isToldWhole(db, work, onTop.items)) return work;
    return [{...work, items: workOf(rest), is_further: false}, onTop];
  });
}

/** Whether some of it stands in the books: until he has said what is new, nothing tells what material it lacks. */
export const isToldAgain = (
  db: Database,
  dictation: Dictation,
  draft: VoiceConfirmDraft,
  workDate: string | null,
): boolean =>
  saidWork(db, dictation, draft, workDate).some(work => recordedWork(db, work) !== null);

function workLine(line: VoiceWorkLine, works: Live): OutputLine {
  const object_work_id = liveId(works, line.work_match);
  if (!object_work_id) {
    throw new DomainError(`Выберите работу из прайса для «${line.said}» или снимите галку`);
  }
  const read = readLine(line);
  if (!read || read.qty <= 0) throw new DomainError(`Проверьте объём и цену: «${line.said}»`);
  forRow(line.said, () => lineAmountToStore(read.qty, read.price));
  return {object_work_id, ...read};
}

/** Null for one that can't be written off. */
function usedQty(line: VoiceWriteoffLine): Quantity | null {
  const qty = typedQty(line.qty);
  return qty > 0 && qty <= MAX_QTY ? qty : null;
}

/** As far as it can be written off. */
export function usedMaterial(draft: Pick<VoiceConfirmDraft, 'writeoffs'>) {
  return writtenOff(draft).flatMap(line => {
    const {key, material_id, room, isLacking: isPerhapsBrought} = line;
    const qty = usedQty(line);
    return material_id && qty !== null ? {key, material_id, room, qty, isPerhapsBrought} : [];
  });
}

function writeoffLine(line: VoiceWriteoffLine, materials: Live): OutputMaterial {
  const material_id = liveId(materials, line.material_id);
  if (!material_id) throw new DomainError(`Выберите материал для «${line.said}» или снимите галку`);
  const qty = usedQty(line);
  if (qty === null) throw new DomainError(`Проверьте количество списания: «${line.said}»`);
  return {material_id, qty};
}

/** What is to be looked at before the write-offs are booked, and by line where each comes from. */
export function previewWriteoffs(
  db: Database,
  objectId: string,
  materials: readonly Material[],
  {items, leftOut, ...draft}: Pick<VoiceConfirmDraft, 'items' | 'writeoffs' | 'leftOut'>,
  workDate: string | null,
  job?: Job,
) {
  const byId = mapById(materials);
  const used = usedMaterial(draft).flatMap(line => {
    const material = byId.get(line.material_id);
    if (!material) return [];
    const taken = previewWriteoff(db, material.id, objectId, line.qty);
    const text = sourceText(taken, material.unit);
    return {...line, source: sourceOrLying(db, objectId, material, taken, text)};
  });
  const day = workDate ?? '';
  const isWorked = included(items).length > 0;
  // Named without a work, it may be what the work of the day has taken, unless that was compared already.
  const before = isWorked || leftOut?.length ? [] : takenByWork(db, objectId, day, byId, used);
  const again = isWorked
    ? spentBeforeWork(db, objectId, day, byId, used)
    : takenTwice(spentByHand(db, objectId, day), byId, used);
  // Only where something is lacking, and once for all of it.
  let bought: NamedGoods[] | undefined;
  const isTold = ({id: material_match, name}: Pick<Material, 'id' | 'name'>) => {
    bought ??= job ? toldAsBought(db, job) : [];
    return bought.some(one => areSameGoods({name, material_match}, one));
  };
  return {
    /** Only the booking asks for it: no key should wait for that. */
    less: () => ({
      // Told alone, it may have come on top.
      spent: isWorked ? surelySpent(again) : [],
      lacking: beyondStock(db, objectId, used, workOf(items)),
    }),
    issues: [...again, ...before, ...issuesOnObject(db, objectId, byId, used, isTold)],
    sources: new Map(used.map(({key, source}) => [key, source])),
  };
}

/** The customer has brought what the buy list left to him, and all write-offs of it take his. */
export function bringByCustomer(
  db: Database,
  object_id: string,
  draft: Pick<VoiceConfirmDraft, 'writeoffs'>,
  material_id: string,
  doc_date: string,
  deps: ServiceDeps,
): void {
  const used = totalQty(usedMaterial(draft).filter(line => line.material_id === material_id));
  const {customer} = previewWriteoff(db, material_id, object_id, used);
  const items = [{material_id, qty: roundQty(used - customer), price: 0}];
  createManualPurchase(db, {object_id, doc_date, items, is_customer_supplied: true}, deps);
}

/** Names what is counted in another unit than it was said in, and was not counted anew; and what stands twice. */
export function lineDoubts(db: Database, objectId: string, draft: VoiceConfirmDraft): string[] {
  const byId = mapById([...pricedWorks(db, objectId), ...listMaterials(db)]);
  const worked = included(draft.items);
  const lines = [
    ...worked.map(line => [line, line.work_match, 'в прайсе'] as const),
    ...writtenOff(draft).map(line => [line, line.material_id, 'на складе'] as const),
  ];
  const doubts = lines.flatMap(([{said: name, qty, unit: written}, id, list]) => {
    const counted = byId.get(id ?? '')?.unit;
    return (counted && countDoubt({name, qty, written, counted}, 'вы сказали', list)) || [];
  });
  // «Обои сорок… и грунт, и обои, значит, сорок» is heard as two. What has two names was done twice.
  const told: ToldLine[] = [...worked, ...toldMaterial(draft)];
  const sameKey = (line: ToldLine) =>
    [cardOf(line), line.qty, normalizeName(line.said), line.isFurther].join();
  const roomOf = ({room = draft.note}: ToldLine) => room;
  const twice = [...groupBy(told.filter(cardOf), sameKey).values()].filter(same =>
    same.some((line, i) =>
      same.slice(i + 1).some(other => !isOtherRoom(roomOf(line), roomOf(other))),
    ),
  );
  return [
    ...doubts,
    ...twice.map(([line]) => {
      const {name, unit} = byId.get(cardOf(line)) ?? {name: line.said, unit: ''};
      return `«${name}»: ${line.qty} ${unit} стоит здесь дважды. Если это одно и то же, снимите галку с одной строки.`;
    }),
  ];
}

/**
 * Books all that is switched on, or nothing; of material that was `spent` before, what goes beyond that.
 * `workDate` is null while its field names no day. Gives the files that nothing needs any more: the caller
 * deletes them.
 */
export function postDictation(
  db: Database,
  dictation: Dictation,
  draft: VoiceConfirmDraft,
  workDate: string | null,
  deps: ServiceDeps,
  spent?: readonly WriteoffLine[],
): readonly string[] {
  const {job, object} = dictation;
  // Corrections that stand have closed it by themselves.
  if (isDoneElsewhere(draft) && !liveJob(db, job.id)) return [];
  const rest = restOf(db, draft);
  const book = (tx: Database) => {
    const materials = listMaterials(tx);
    const buys = draft.buys.map(buy => ({...buy, material_id: liveId(materials, buy.material_id)}));
    saveVoiceBuys(tx, object.id, buys, deps);
    if (!hasWork(draft)) return;
    if (!workDate) throw new DomainError('Проверьте дату работ');
    takeOutUnused(tx, draft, deps);
    const used = writtenOff(draft).map(line => writeoffLine(line, materials));
    const writeoffs = beyondSpent(used, spent);
    const day = {object_id: object.id, work_date: workDate, writeoffs};
    closeBuyByCustomer(tx, day, givenByCustomer(draft), job.created_at, deps);
    if (included(draft.items).length === 0) writeOff(tx, day, materials, deps);
    else bookWork(tx, dictation, draft, day, deps);
  };
  confirmJob(db, job.id, book, deps, rest);
  const photos = included(draft.items).length === 0 ? draft.photos : [];
  return rest ? photos : [...jobFiles(job), ...photos];
}

/** «Краска ихняя». */
const isGiven = ({include, reason}: VoiceWriteoffLine): boolean => !include && /^дал/i.test(reason);

/** Unless he says that more of it is to come. */
function givenByCustomer({writeoffs, buys}: VoiceConfirmDraft) {
  const still = buys.filter(line => line.isListed);
  return writeoffs.filter(isGiven).flatMap(({material_id: id, said: name}) => {
    return still.some(line => isWished(line, [{id, name}])) ? [] : {id, name};
  });
}

/** Recorded work loses what its norm had taken, where he has named what was really used. */
function takeOutUnused(tx: Database, draft: VoiceConfirmDraft, deps: ServiceDeps): void {
  const unused = writtenOff(draft).flatMap(line => line.insteadOf ?? []);
  for (const [record, taken] of groupBy(unused, one => one.record)) {
    for (const id of standing(tx, 'output', [record])) {
      const saved = asSaved(getOutputForEdit(tx, id)!);
      const writeoffs = saved.writeoffs.filter(
        line => !taken.some(({material_id}) => material_id === line.material_id),
      );
      const isFixed = crewRefusal(tx, {entity: 'outputs', id}, null) !== null;
      if (isFixed || writeoffs.length === saved.writeoffs.length) continue;
      updateOutput(tx, id, {...saved, writeoffs, material_checked: true}, deps);
    }
  }
}

/** What stays once the draft is booked: corrections and payments that wait. */
function restOf(db: Database, draft: VoiceConfirmDraft): VoiceConfirmDraft | null {
  const items = openCorrections(db, draft.items);
  const writeoffs = openCorrections(db, draft.writeoffs);
  const {date, note, wentToEnter, paidLater = [], isPlaced} = draft;
  const isMoneyOnly = paidLater.length > 0;
  if (items.length + writeoffs.length === 0 && !isMoneyOnly) return null;
  const money = {wentToEnter, paidLater, isMoneyOnly, isPlaced};
  return {date, note, items, writeoffs, photos: [], buys: [], ...money};
}

type Day = Pick<OutputInput, 'object_id' | 'work_date' | 'writeoffs'>;

function bookWork(
  tx: Database,
  dictation: Dictation,
  draft: VoiceConfirmDraft,
  day: Day,
  deps: ServiceDeps,
): void {
  const {job, result, isCrewObject} = dictation;
  const works = pricedWorks(tx, day.object_id);
  const worked = workedLines(draft, works, isCrewObject);
  if (!isCrewObject) updatePrices(tx, worked, deps);
  const said = {
    source: 'voice_llm' as const,
    transcript: result.transcript,
    llm_raw: job.result_json,
    material_checked: true,
  };
  byRoom(tx, dictation, worked, draft, day.writeoffs).forEach(({items: lines, ...room}, i) => {
    const items = lines.map(line => workLine(line, works));
    const photo_uris = i === 0 ? draft.photos : [];
    for (const part of inItsRooms(tx, {...day, ...said, ...room, items, photo_uris})) {
      const id = enterWork(tx, part, deps);
      if (!draft.leftOut?.length) continue;
      // What is new of a day that was told again may be as much as what stands there.
      const {work_date: date, object_id, total: amount} = getOutputForEdit(tx, id)!.output;
      acceptRepeated(tx, {date, object_id, amount}, deps);
    }
  });
}

/** Material that was told without work, as «клея ушло ещё мешок» in the evening. */
function writeOff(
  tx: Database,
  {object_id, work_date, writeoffs}: Day,
  materials: readonly Material[],
  deps: ServiceDeps,
): void {
  const tools = new Set(materials.flatMap(({id, is_reusable}) => (is_reusable ? id : [])));
  for (const {material_id, qty} of writeoffs) {
    if (tools.has(material_id)) createUse(tx, {material_id, object_id, use_date: work_date}, deps);
    else createManualWriteoff(tx, {material_id, qty, object_id, for_date: work_date}, deps);
  }
}

function updatePrices(tx: Database, lines: readonly VoiceWorkLine[], deps: ServiceDeps): void {
  for (const {updatePrice, work_match, spoken} of lines) {
    if (updatePrice && work_match && spoken !== null) {
      setObjectWorkPrice(tx, work_match, spoken, deps);
    }
  }
}
