import {sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {storedJson} from '#/db/stored-json';
import type {Period} from '#/domain';
import {formatDate, groupBy, inPassing, sitesCalled} from '#/domain';
import {jobContext, jobsAnswered} from '#/ledger/jobs/jobs';
import {isForBill, withoutObjects} from '#/ledger/jobs/voice-output-result';
import {allSites, withShortNames} from '#/ledger/output/told-site';
import type {SentPeriod} from '#/reports/records/records';
import type {PerhapsOwed} from './not-owed';

/** A promise to pay, and what was let go of a debt. */
const OF_EARLIER_BILL = /обещал\S* (?:плат[её]ж|остал|доплат)|(?:прощ|прост)\S* .*(?:долг|остат)/i;

const BOUGHT = /(?<!\p{L})(?:купил|прив[её]з)/iu;
/** All that such a remark says beside what was bought. */
const BUYER = /(?<!\p{L})(?:заказчи|сам(?:а|и)?(?!\p{L})|купил|прив[её]з)\p{L}*\s*/giu;

/** Work that was taken out of these bills may have been given away. */
export const promisedWith = (
  db: Database,
  objectId: string,
  bills: readonly SentPeriod[],
): string[] => bills.flatMap(bill => toldOfCustomer(db, objectId, bill).map(text => `${text}.`));

export function withPromises(
  db: Database,
  objectId: string,
  left: readonly PerhapsOwed[],
): PerhapsOwed[] {
  const bills = new Map(left.map(({bill}) => [bill.id, promisedWith(db, objectId, [bill])]));
  return left.map(one => ({...one, promised: bills.get(one.bill.id)}));
}

/** A promised discount stands in no record: only what was told of it knows, with work or without. */
export function toldOfCustomer(db: Database, objectId: string, period: Period): string[] {
  const meant = groupBy(remarksOn(db, objectId, period), ({text}) => text);
  return Array.from(meant, ([text, [{day}]]) => `За ${formatDate(day)} надиктовано: ${text}`);
}

/** «Ламинат купил заказчик»: what he has bought himself. */
export function boughtByCustomer(db: Database, objectId: string, period: Period): string[] {
  const remarks = remarksOn(db, objectId, period).filter(({text}) => BOUGHT.test(text));
  return remarks.flatMap(({text}) =>
    withoutObjects(text)
      .replace(BUYER, '')
      .split(/,|\sи\s/),
  );
}

function remarksOn(db: Database, objectId: string, {from, to}: Period) {
  const told = db
    .all<{day: string; text: string; object_id: string; llm_raw: string; isWork: number}>(
      sql`SELECT work_date AS day, value AS text, object_id, llm_raw, isWork
        FROM (
          SELECT work_date, object_id, llm_raw, 1 AS isWork FROM outputs WHERE deleted_at IS NULL
          UNION ALL
          SELECT context_json ->> '$.ctx.today', context_json ->> '$.object_id', result_json, 0 FROM llm_jobs
          WHERE kind = 'voice_output' AND status = 'done' AND created_at > date(${from}, '-1 day')
            AND NOT EXISTS (SELECT 1 FROM json_each(result_json, '$.items') WHERE NOT ifnull(value ->> 'is_correction', 0))
            AND id NOT IN (SELECT record_id FROM trash WHERE kind = 'job' AND restored_at IS NULL AND deleted_at IS NULL)
        ), json_each(iif(json_valid(llm_raw), llm_raw, '{}'), '$.warnings')
        WHERE work_date BETWEEN ${from} AND ${to} AND type = 'text'
        ORDER BY day`,
    )
    .filter(({text}) => isForBill(text) && !OF_EARLIER_BILL.test(text));
  if (told.length === 0) return told;
  const sites = allSites(db);
  const known = withShortNames(db, sites);
  const jobs = jobsAnswered(db, told);
  // It may have been promised to one customer while he told of another one's work, which has gone there since. Whoever
  // was asked and has left the work where it is has said whose it is, whatever name was heard.
  const isMeant = ({text, object_id, llm_raw, isWork}: (typeof told)[number]) => {
    const isKept =
      isWork && jobs.get(llm_raw)?.some(job => jobContext(job)?.object_id === object_id);
    const {site} = storedJson(llm_raw) as {site?: string | null};
    const [named, ...others] =
      [
        sitesCalled(inPassing(withoutObjects(text)), known),
        sitesCalled(isKept ? null : site, sites),
      ].find(called => called.length > 0) ?? [];
    return (named && others.length === 0 ? named.id : object_id) === objectId;
  };
  return told.filter(isMeant);
}
