import {sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {storedJson} from '#/db/stored-json';
import type {Period} from '#/domain';
import {formatDate, groupBy, inPassing, isWithin, sitesCalled} from '#/domain';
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

/** The one that is still to come is undefined. */
type Bills = readonly (SentPeriod | undefined)[];

const promisesOf = (db: Database, objectId: string, bills: Bills): string[][] =>
  toldOfCustomer(db, objectId, bills).map(texts => texts.map(text => `${text}.`));

/** Work that was taken out of these bills may have been given away. */
export const promisedWith = (db: Database, objectId: string, bills: Bills): string[] =>
  promisesOf(db, objectId, bills).flat();

export function withPromises(
  db: Database,
  objectId: string,
  left: readonly PerhapsOwed[],
): PerhapsOwed[] {
  const bills = [...new Map(left.map(({bill}) => [bill.id, bill])).values()];
  const promises = promisesOf(db, objectId, bills);
  const promised = new Map(bills.map(({id}, at) => [id, promises[at]]));
  return left.map(one => ({...one, promised: promised.get(one.bill.id)}));
}

/**
 * A promised discount stands in no record: only what was told of it knows, with work or without. It belongs to the bill that
 * went out next, or is still to come, whichever days that is for: a price is agreed before the work begins.
 */
export function toldOfCustomer(db: Database, objectId: string, bills: Bills): string[][] {
  if (bills.length === 0) return [];
  const moments = billMoments(db, objectId);
  const spans = bills.map(bill => {
    const until = moments.find(({id}) => id === bill?.id)?.at ?? '~';
    return {since: moments.filter(({at}) => at < until).at(-1)?.at ?? '', until};
  });
  const [first = ''] = spans.map(({since}) => since).sort();
  const remarks = remarksSince(db, objectId, first);
  return spans.map(({since, until}) => {
    const meant = groupBy(
      remarks.filter(({at}) => at > since && at <= until),
      ({text}) => text,
    );
    return Array.from(meant, ([text, [{day}]]) => `За ${formatDate(day)} надиктовано: ${text}`);
  });
}

/**
 * Up to when each bill could heed what was told. What was told after its days is for the next one, though this one was sent
 * anew since; and what was told before the object was there, to the same customer, was of another one.
 */
const billMoments = (db: Database, objectId: string) =>
  db.all<{id: string; at: string}>(
    sql`SELECT id, date(created_at) AS at FROM objects WHERE id = ${objectId}
      UNION ALL
      SELECT id, max(created_at, min(sent_at, period_to || '~')) FROM reports
      WHERE object_id = ${objectId} AND sent_at IS NOT NULL AND deleted_at IS NULL
      ORDER BY at`,
  );

/** «Ламинат купил заказчик»: what he has bought himself. */
export function boughtByCustomer(db: Database, objectId: string, period: Period): string[] {
  const remarks = remarksSince(db, objectId, period.from).filter(
    ({day, text}) => isWithin(day, period) && BOUGHT.test(text),
  );
  return remarks.flatMap(({text}) =>
    withoutObjects(text)
      .replace(BUYER, '')
      .split(/,|\sи\s/),
  );
}

interface Remark {
  day: string;
  /** When it was booked: without a network that may be days after it was told. */
  at: string;
  text: string;
  object_id: string;
  llm_raw: string;
  isWork: number;
}

function remarksSince(db: Database, objectId: string, since: string): Remark[] {
  const told = db
    .all<Remark>(
      sql`SELECT day, at, value AS text, object_id, llm_raw, isWork
        FROM (
          SELECT work_date AS day, created_at AS at, object_id, llm_raw, 1 AS isWork FROM outputs
          WHERE deleted_at IS NULL AND created_at > ${since}
          UNION ALL
          SELECT context_json ->> '$.ctx.today', updated_at, context_json ->> '$.object_id', result_json, 0 FROM llm_jobs
          WHERE kind = 'voice_output' AND status = 'done' AND updated_at > ${since}
            AND NOT EXISTS (SELECT 1 FROM json_each(result_json, '$.items') WHERE NOT ifnull(value ->> 'is_correction', 0))
            AND id NOT IN (SELECT record_id FROM trash WHERE kind = 'job' AND restored_at IS NULL AND deleted_at IS NULL)
        ), json_each(iif(json_valid(llm_raw), llm_raw, '{}'), '$.warnings')
        WHERE type = 'text'
        ORDER BY day`,
    )
    .filter(({text}) => isForBill(text) && !OF_EARLIER_BILL.test(text));
  if (told.length === 0) return told;
  const sites = allSites(db);
  const known = withShortNames(db, sites);
  const jobs = jobsAnswered(db, told);
  // It may have been promised to one customer while he told of another one's work, which has gone there since. Whoever
  // was asked and has left the work where it is has said whose it is, whatever name was heard.
  const isMeant = ({text, object_id, llm_raw, isWork}: Remark) => {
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
