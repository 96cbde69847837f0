import type {Database} from '#/db/database';
import type {Job} from '#/ledger/jobs/jobs';
import {capturedOn, jobContext, jobDraft, jobResult} from '#/ledger/jobs/jobs';
import {VoiceOutputResultSchema} from '#/ledger/jobs/voice-output-result';
import {listOutputs} from '#/ledger/output/outputs';
import {availableForObject} from '#/ledger/stock/places';
import type {NamedGoods} from '#/recognition/matching';
import {areSameGoods} from '#/recognition/matching';
import {ReceiptResultSchema} from '#/server/formats/receipts';
import {daysBefore, openCorrections} from './corrections';
import type {Dictation} from './dictation';
import type {ToldLine} from './told-so-far';
import {openDictation, waitingBefore} from './dictation';
import {spokenOfAhead} from './spoken-of';
import {cardOf, correctedQty, everywhere} from './told-so-far';
import type {VoiceConfirmDraft} from './draft';
import {isConfirmDraft} from './draft';
import {toldMoney} from './told-money';

/** What he corrects, repeats, adds to, sums up or has put in here was told before, and is to be booked first. */
export function toldFirst(
  db: Database,
  dictation: Dictation,
  {items, writeoffs, buys}: Pick<VoiceConfirmDraft, 'items' | 'writeoffs' | 'buys'>,
): Job | undefined {
  const {job, result} = dictation;
  const {paid = [], bought = []} = result;
  const isCorrecting =
    openCorrections<ToldLine>(db, [...items, ...writeoffs]).length > 0 ||
    items.some(line => line.isFurther) ||
    [...items, ...writeoffs].some(line => line.isTotal) ||
    [...paid, ...bought].some(one => one.was_sum) ||
    bought.some(one => one.is_total) ||
    buys.some(({key, corrects}) => !corrects && result.buys[key]?.is_correction);
  // It may wait on the object that was wrong.
  const elsewhere = () => [
    ...waitingBefore(db, job.created_at).filter(one =>
      [...items, ...writeoffs].some(line => line.corrects && mayHold(db, one, line)),
    ),
    ...items.flatMap(line => spokenOfAhead(db, dictation, line)),
  ];
  const [day] = isCorrecting
    ? [...daysBefore(db, dictation), ...elsewhere()]
    : meantAgain(db, dictation).waiting;
  if (day) return day;
  // New material has its card once its purchase is booked, and of other there is enough then.
  const isShort = (line: ToldLine) =>
    !line.material_id ||
    availableForObject(db, line.material_id, dictation.object.id) < correctedQty(line);
  const lacking = writeoffs.filter(line => (line.include ? isShort(line) : line.isLacking));
  const waiting = lacking.length > 0 ? purchasesBefore(db, job.created_at) : [];
  return lacking
    .map(({said: name, material_id: material_match}) => firstWith(waiting, {name, material_match}))
    .find(Boolean);
}

/**
 * Whether it tells of that work or material with the figure that was wrong, or that he repeats. He may name none, «ещё столько
 * же» may have any, and what isn't read yet may hold all.
 */
function mayHold(db: Database, job: Job, line: ToldLine): boolean {
  if (job.kind !== 'voice_output') return false;
  const figure = line.corrects?.was ?? correctedQty(line);
  const cards = everywhere(db, cardOf(line));
  const {data: told} = VoiceOutputResultSchema.safeParse(jobResult(job));
  if (!told) return figure === 0;
  const lines = [
    ...told.items.map(({work_match, qty, is_further}) => {
      return {card: work_match, qty: is_further && qty === 0 ? figure : qty};
    }),
    ...told.writeoffs.map(({material_match, qty}) => ({card: material_match, qty})),
  ];
  return figure === 0
    ? lines.some(({card}) => !card || cards.includes(card))
    : lines.some(({card, qty}) => qty === figure && cards.includes(card ?? ''));
}

/** «Всё как вчера, только без ниши»: what his last day there has, to be repeated once all of it is booked. */
export function meantAgain(db: Database, dictation: Dictation) {
  const {job, object, result} = dictation;
  if (result.items.length > 0 || !/как (поза)?вчера|то же/i.test(result.transcript)) {
    return {records: [], waiting: []};
  }
  const today = capturedOn(job);
  const before = listOutputs(db, object.id).filter(({work_date}) => work_date < today);
  const last = before[0]?.work_date ?? '';
  const waiting = daysBefore(db, dictation).filter(one => {
    const told = openDictation(db, one.id)?.start;
    const day = told?.date ?? capturedOn(one);
    return !told?.isMoneyOnly && day >= last && day < today;
  });
  const records = waiting.length > 0 ? [] : before.filter(({work_date}) => work_date === last);
  return {records, waiting};
}

/** The first telling or paper of such goods that comes before this one and isn't booked yet. */
export function boughtBefore(db: Database, goods: NamedGoods, toldAt: string): Job | undefined {
  return firstWith(purchasesBefore(db, toldAt), goods);
}

interface ToldPurchase {
  job: Job;
  goods: readonly NamedGoods[];
}

const purchasesBefore = (db: Database, toldAt: string): ToldPurchase[] =>
  waitingBefore(db, toldAt).map(job => ({job, goods: goodsOf(db, job)}));

const firstWith = (told: readonly ToldPurchase[], wanted: NamedGoods): Job | undefined =>
  told.find(({goods}) => goods.some(one => areSameGoods(wanted, one)))?.job;

/** All that he has told of buying by then, be it in the same breath, and that isn't booked yet. */
export const toldAsBought = (db: Database, job: Job): NamedGoods[] =>
  [job, ...waitingBefore(db, job.created_at)].flatMap(one => goodsOf(db, one));

function goodsOf(db: Database, job: Job): NamedGoods[] {
  const answer = jobResult(job);
  if (job.kind !== 'voice_output') return ReceiptResultSchema.safeParse(answer).data?.items ?? [];
  const {data: day} = VoiceOutputResultSchema.safeParse(answer);
  if (!day) return [];
  const at = {day: capturedOn(job), objectId: jobContext(job)?.object_id ?? ''};
  const told = toldMoney(db, day, 'bought', at, jobDraft(job, isConfirmDraft) ?? {});
  // What was read from its words waits by itself.
  return told.flatMap(({entered, own, items = []}) => (entered || own ? [] : items));
}
