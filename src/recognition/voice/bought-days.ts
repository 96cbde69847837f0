import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {dayInWords} from '#/domain';
import type {Job} from '#/ledger/jobs/jobs';
import {byToldDay, getJob, jobContext, jobResult, splitJob, toldTogether} from '#/ledger/jobs/jobs';
import {listObjects} from '#/ledger/objects/objects';
import {ReceiptResultSchema} from '#/server/formats/receipts';
import {siteMeant, sitesLike} from './other-object';

/**
 * What he bought goes to the object that he named. That of several days is a purchase each: yesterday's may be in the
 * books.
 */
export function sortBought(db: Database, job: Job, deps: ServiceDeps): void {
  const {data: told} = ReceiptResultSchema.safeParse(jobResult(job));
  if (!told) return;
  const here = jobContext(job)!.object_id;
  const sites = listObjects(db);
  const meant = siteMeant(told.site, {id: here ?? ''}, sites);
  const isHere = !told.site || sitesLike(told.site, sites).some(({id}) => id === here);
  const unknown = isHere || meant ? [] : [`Вы сказали «${told.site}». Проверьте, куда приход.`];
  if (!meant && unknown.length === 0 && !told.items.some(({doc_date}) => doc_date)) return;
  const days = byToldDay(job, told.items, ({doc_date}) => doc_date ?? told.doc_date);
  const object_id = meant?.id ?? here;
  const parts = days.map(([doc_date, items], index) => {
    const later = days.slice(index + 1).map(([day]) => dayInWords(day));
    const next = later.length > 0 ? [`Дальше - купленное ${later.join(', ')}.`] : [];
    // The sum of all days is that of none.
    const total = days.length > 1 ? null : told.total;
    return {
      object_id,
      result: {...told, doc_date, total, items, warnings: [...unknown, ...told.warnings, ...next]},
    };
  });
  splitJob(db, job, parts, deps);
}

/** What he bought on another day, told in the same breath and not booked yet. */
export function boughtBesides(db: Database, jobId: string): Job | undefined {
  const job = getJob(db, jobId);
  return job?.kind === 'voice_receipt' ? toldTogether(db, job)[0] : undefined;
}
