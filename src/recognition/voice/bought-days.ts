import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {
  asSaid,
  dayInWords,
  groupBy,
  inLine,
  isForWarehouse,
  isMeasure,
  isWeighed,
  nearestKopeck,
  packSize,
  roundQty,
  siteMeant,
  sitesLike,
} from '#/domain';
import type {Job} from '#/ledger/jobs/jobs';
import {
  addReadJob,
  byToldDay,
  getJob,
  jobContext,
  jobResult,
  splitJob,
  toldTogether,
} from '#/ledger/jobs/jobs';
import type {ToldSum} from '#/ledger/jobs/voice-output-result';
import {toldWorks} from '#/ledger/jobs/voice-output-result';
import {listObjects} from '#/ledger/objects/objects';
import {siteTold, wrongPlaces} from '#/ledger/output/told-site';
import {namesThing} from '#/recognition/matching';
import type {ReceiptResult} from '#/server/formats/receipts';
import {ReceiptResultSchema} from '#/server/formats/receipts';

type Lines = readonly Pick<ReceiptResult['items'][number], 'name' | 'material_match'>[];

const askPlace = (site: string) => `Вы сказали «${asSaid(site)}». Проверьте, куда приход.`;

/** Asks where a purchase goes that he has told for another place than this one, or for one that nobody knows. */
export function placeDoubt(
  db: Database,
  site: string | null | undefined,
  place: string | null,
): string | null {
  if (!site) return null;
  const isHere = place
    ? !isForWarehouse(site) && siteTold(db, site, {id: place})?.id === place
    : isForWarehouse(site);
  return isHere ? null : askPlace(site);
}

/**
 * What he bought goes to the object that he named. That of several days or objects is a purchase each: yesterday's may
 * be in the books.
 */
export function sortBought(db: Database, job: Job, deps: ServiceDeps): void {
  const {data: told} = ReceiptResultSchema.safeParse(jobResult(job));
  if (!told) return;
  const here = jobContext(job)!.object_id;
  const sites = listObjects(db);
  const placeOf = (site: string | null | undefined) => {
    const meant = siteMeant(site, {id: here ?? ''}, sites);
    const isHere = !site || sitesLike(site, sites).some(({id}) => id === here);
    return {object_id: meant?.id ?? here, unknown: isHere || meant ? null : site};
  };
  const days = byToldDay(job, told.items, ({doc_date}) => doc_date ?? told.doc_date);
  const bought = days.flatMap(([doc_date, lines]) => {
    const places = groupBy(lines, line => JSON.stringify(placeOf(line.site ?? told.site)));
    return [...places.values()].map(items => {
      return {doc_date, items, ...placeOf(items[0].site ?? told.site)};
    });
  });
  const isSorted = bought.every(({object_id, unknown}) => object_id === here && !unknown);
  if (isSorted && !told.items.some(({doc_date}) => doc_date)) return;
  const inWords = ({object_id, unknown, doc_date}: (typeof bought)[number]) => {
    const known = sites.find(({id}) => id === object_id)?.name ?? 'Склад';
    const place = unknown ? `«${asSaid(unknown)}»` : known;
    return inLine(days.length > 1 && dayInWords(doc_date), bought.length > days.length && place);
  };
  const parts = bought.map(({object_id, unknown, doc_date, items}, index) => {
    const asked = unknown ? [askPlace(unknown)] : [];
    const later = bought.slice(index + 1).map(inWords);
    const next = later.length > 0 ? [`Дальше - купленное ${later.join(', ')}.`] : [];
    // The sum of all is that of none.
    const total = bought.length > 1 ? null : told.total;
    return {
      object_id,
      result: {...told, doc_date, total, items, warnings: [...asked, ...told.warnings, ...next]},
    };
  });
  splitJob(db, job, parts, deps);
}

/** What he bought on another day or for another object, told in the same breath and not booked yet. */
export function boughtBesides(db: Database, jobId: string): Job | undefined {
  const job = getJob(db, jobId);
  return job?.kind === 'voice_receipt' ? toldTogether(db, job)[0] : undefined;
}

/** What he bought or took back on the way is checked and booked like any other purchase that was told. */
export function boughtApart(
  db: Database,
  dictation: Pick<Job, 'created_at' | 'result_json'>,
  {words, sum = null, was_sum, items: named = [], site, is_return}: ToldSum,
  {object_id: here, date}: {object_id: string | null; date: string},
  deps: ServiceDeps,
): Job {
  const {writeoffs} = toldWorks({llm_raw: dictation.result_json});
  const unnamed = {name: words, material_match: null, qty: 0, unit: '', amount: 0};
  const items: typeof named = named.length > 0 ? named : [unnamed];
  const useOf = (line: Lines[number]) =>
    writeoffs.find(({material_match: id, material_name}) =>
      id ? id === line.material_match : namesThing(line.name, material_name),
    );
  const isCorrecting = items.some(line => line.is_correction);
  const lines = items.map(line => {
    const {unit} = useOf(line) ?? line;
    // New paint that he uses by the litre isn't kept by the bucket, of which only he knows what it holds.
    const isPack = !line.material_match && isWeighed(unit) && !isMeasure(line.unit);
    const qty = roundQty(line.qty * (packSize(line.name, unit) ?? 0));
    // A corrected quantity shares no sum with others. Without one, the sum only says which purchase was misplaced.
    const isForIt = line.is_correction && line.qty > 0 && items.length === 1;
    const ofAll = nearestKopeck((line.price ?? 0) * line.qty);
    const amount = line.amount || (isForIt && sum) || ofAll;
    // What was bought has its sum. Models write 0 for what nobody has said, too.
    const price = (line.is_correction && line.price) || null;
    const counted = isPack && {unit, qty, price: null, usual_price: null};
    return {...line, price, ...counted, amount, was_sum, confidence: 1};
  });
  const uncounted = lines.flatMap(({name, qty, is_correction}) =>
    qty === 0 && !is_correction ? `Впишите, сколько купили: «${name}».` : [],
  );
  const remarks = is_return
    ? ['Это возврат.']
    : [placeDoubt(db, site, here) ?? [], uncounted].flat();
  const told = {supplier: null, doc_date: date, total: sum, items: lines, warnings: remarks};
  const result = {...told, source: 'voice', transcript: words} satisfies ReceiptResult;
  // Only where he says so it lies in the wrong place.
  const isNowhere = isCorrecting && !site && wrongPlaces(db, words, here).length === 0;
  const place = isNowhere ? null : here;
  const context = {kind: 'voice_receipt', object_id: place, ctx: {today: date}} as const;
  return addReadJob(db, dictation, context, result, deps);
}
