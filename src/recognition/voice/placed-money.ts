import type {Database} from '#/db/database';
import type {Money, Said} from '#/domain';
import type {Job} from '#/ledger/jobs/jobs';
import {capturedOn, jobResult, unheardDays} from '#/ledger/jobs/jobs';
import type {ToldSum} from '#/ledger/jobs/voice-output-result';
import {VoiceOutputResultSchema} from '#/ledger/jobs/voice-output-result';
import {siteOfTelling} from '#/ledger/output/told-site';
import type {Dictation} from './dictation';
import {openDictation, waitingBefore} from './dictation';
import type {ToldMoney} from './draft';
import {placeOfMoney} from './other-object';
import type {MoneyDraft, ToldEntry} from './told-money';
import {billPaid, toldMoney} from './told-money';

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
const countsPaid = ({is_total, is_bill, is_expense, sum}: ToldSum): boolean =>
  !is_expense && Boolean(is_total || (is_bill && !sum));

/** The first telling before it that isn't even read, or has a payment that such a sum counts and that isn't entered. */
function paidAhead(db: Database, {job}: Pick<Dictation, 'job'>, told: Placed): Job | undefined {
  const {objectId} = told;
  if (!objectId || told.entered || !countsPaid(told)) return undefined;
  const isCounted = (one: Placed) => !one.is_expense && !one.entered && one.objectId === objectId;
  const holdsOne = (waiting: Job) => {
    // To open one takes a while, and few tell of payments.
    const {data} = VoiceOutputResultSchema.safeParse(jobResult(waiting));
    const day = data?.paid?.some(one => !one.is_expense) && openDictation(db, waiting.id);
    return day ? placedMoney(db, day, day.start, 'paid').some(isCounted) : false;
  };
  return (
    waitingBefore(db, job.created_at).find(holdsOne) ??
    unheardDays(db, objectId).find(one => one.created_at < job.created_at)
  );
}

/** The sum with which its form opens. Nobody knows what was left while an earlier payment waits, which comes first. */
export function sumToEnter(
  db: Database,
  dictation: Pick<Dictation, 'job'>,
  told: Placed,
): {sum: Money | null; ahead?: Job} {
  const ahead = paidAhead(db, dictation, told);
  return ahead ? {sum: null, ahead} : {sum: told.sum ?? billPaid(db, told, told.objectId)};
}
