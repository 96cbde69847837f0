import type {Database} from '#/db/database';
import type {Money, Said} from '#/domain';
import type {Job} from '#/ledger/jobs/jobs';
import {capturedOn, unheardDays} from '#/ledger/jobs/jobs';
import type {ToldSum} from '#/ledger/jobs/voice-output-result';
import {siteOfTelling} from '#/ledger/output/told-site';
import type {Dictation} from './dictation';
import {openDictation, waitingBefore} from './dictation';
import type {ToldMoney, VoiceConfirmDraft} from './draft';
import {placeOfMoney} from './other-object';
import type {ToldEntry} from './told-money';
import {billPaid, toldMoney} from './told-money';

type MoneyDraft = Pick<VoiceConfirmDraft, 'wentToEnter' | 'paidLater' | 'isPlaced'>;
type Placed = Omit<ToldEntry, 'site'> & {objectId?: string; site?: Said};

/** What was told of money beside the work and isn't done with, each on the object that it is for. */
export function placedMoney(
  db: Database,
  dictation: Dictation,
  draft: MoneyDraft,
  what: ToldMoney,
): Placed[] {
  const {job, object, result} = dictation;
  const {id: objectId} = siteOfTelling(db, dictation, draft) ?? object;
  const at = {day: capturedOn(job), objectId, toldAt: job.created_at};
  return toldMoney(db, result, what, at, draft).map(entry => ({
    ...entry,
    ...placeOfMoney(db, dictation, draft, what, entry),
  }));
}

/** «Остальное перевела» and «всего сто отдала» come to less by each payment before. */
export const countsPaid = ({is_total, is_bill, is_expense, sum}: ToldSum): boolean =>
  !is_expense && Boolean(is_total || (is_bill && !sum));

/** The tellings before it that hold a payment which such a sum counts, and which isn't entered yet; or aren't even read. */
export function paidAhead(db: Database, {job}: Pick<Dictation, 'job'>, told: Placed): Job[] {
  const {objectId} = told;
  if (!objectId || told.entered || !countsPaid(told)) return [];
  const isCounted = (one: Placed) => !one.is_expense && !one.entered && one.objectId === objectId;
  const read = waitingBefore(db, job.created_at).filter(({id}) => {
    const day = openDictation(db, id);
    return day?.result.paid && placedMoney(db, day, day.start, 'paid').some(isCounted);
  });
  const unread = unheardDays(db, objectId).filter(one => one.created_at < job.created_at);
  return [...read, ...unread];
}

/** With which its form opens. Nobody knows what was left while an earlier payment waits. */
export const sumToEnter = (
  db: Database,
  dictation: Pick<Dictation, 'job'>,
  told: Placed,
): Money | null =>
  paidAhead(db, dictation, told).length > 0
    ? null
    : (told.sum ?? billPaid(db, told, told.objectId));
