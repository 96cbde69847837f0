import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {
  asSaid,
  dayInWords,
  inPassing,
  isForWarehouse,
  roomKey,
  roundQty,
  siteMeant,
  sitesCalled,
  sitesLike,
  totalQty,
} from '#/domain';
import type {Job} from '#/ledger/jobs/jobs';
import {
  byToldDay,
  capturedOn,
  getJob,
  jobContext,
  jobResult,
  namedDay,
  splitJob,
  toldTogether,
} from '#/ledger/jobs/jobs';
import type {VoiceOutputBuy, VoiceOutputResult} from '#/ledger/jobs/voice-output-result';
import {
  ofOneOf,
  PLACES,
  toldWorks,
  VoiceOutputResultSchema,
} from '#/ledger/jobs/voice-output-result';
import type {OutputDraftEntry} from '#/ledger/output/draft-pool';
import {outputDraftPool} from '#/ledger/output/draft-pool';
import {normMaterials, workTypes} from '#/ledger/output/norm-material';
import {roomsOn} from '#/ledger/output/same-room';
import type {BuildingObject} from '#/ledger/objects/objects';
import {allSites, isStranger, wasCalledSo} from '#/ledger/output/told-site';
import {sortBought} from './bought-days';
import type {Dictation} from './dictation';
import type {ToldMoney} from './draft';
import {isForNone, listToldWorks, siteOfMoney, worksThere} from './other-object';
import {shareOf} from './shared-material';

type Work = VoiceOutputResult['items'][number];
type Material = VoiceOutputResult['writeoffs'][number];

/** What was done on one day on one object. */
interface Part extends Pick<VoiceOutputResult, 'site' | 'work_date'> {
  object_id: string;
  /** The object of which he tells: on a finished one nothing can stand. */
  site_id: string;
  /** How he called an object that nobody knows. */
  unknown_site?: string;
  /** The first with work is that of the object that he spoke on. */
  order: string;
  items: Work[];
  writeoffs: Material[];
  buys: VoiceOutputBuy[];
}

const volumesOf = (items: readonly Work[]) =>
  items.flatMap(({work_match, qty}) => (work_match ? {object_work_id: work_match, qty} : []));

const isCorrection = ({is_correction = false}: Pick<Work, 'is_correction'>) => is_correction;

/** It only puts right what another telling had. */
function isCorrecting({items, writeoffs}: Pick<VoiceOutputResult, 'items' | 'writeoffs'>): boolean {
  const lines = [...items, ...writeoffs];
  return lines.length > 0 && lines.every(isCorrection);
}

const hasPlace = ({site, work_date}: Pick<Work, 'site' | 'work_date'>) =>
  Boolean(site || work_date);

/**
 * «На Мира в сороковой» is the room «Мира 2 кв 40» of the object that he spoke on, and no other customer's: the answer
 * calls a room as the books do.
 */
function withoutRoomsAsSites(
  db: Database,
  told: VoiceOutputResult,
  here: BuildingObject,
): VoiceOutputResult {
  const rooms = roomsOn(db, here.id);
  const rooming = [told, ...told.items, ...told.writeoffs].flatMap(line => {
    const site = line.site ?? told.site;
    const room = rooms.get(roomKey(line.room ?? told.room) ?? '');
    if (!site || !room || sitesLike(site, [here]).length > 0) return [];
    const name = `${here.name} ${room}`;
    const there = {...here, name, customer_name: here.customer_name ?? room};
    return sitesLike(site, [there]).length > 0 ? site : [];
  });
  const placed = <Line extends {site?: string | null | undefined}>(line: Line): Line =>
    line.site && rooming.includes(line.site) ? {...line, site: null} : line;
  return {
    ...placed(told),
    items: told.items.map(placed),
    writeoffs: told.writeoffs.map(placed),
    buys: told.buys.map(placed),
    paid: told.paid?.map(placed),
    bought: told.bought?.map(placed),
  };
}

/** By day and object. What names none that is in work stays on the object `here`, by itself. */
function partsOf(
  db: Database,
  told: VoiceOutputResult,
  here: string,
  all: readonly BuildingObject[],
  saidOn: string,
): Part[] {
  const parts = new Map<string, Part>();
  const isCalled = told.items.some(({site}) => sitesCalled(site, all).some(({id}) => id === here));
  const others = all.filter(({id}) => id !== here);
  const placeOf = ({is_correction = false, ...line}: Partial<Work>) => {
    const site = line.site ?? told.site;
    // «У Ольги Петровны плинтус, у Ольги обои»: who has named one of them means the other.
    const sites = isCalled && sitesCalled(site, all).length === 0 ? others : all;
    const work_date = line.work_date ?? told.work_date;
    const meant = siteMeant(site, {id: here}, sites);
    const isHere = line.site
      ? sitesLike(line.site, sites).some(({id}) => id === here) ||
        wasCalledSo(db, line.site, {id: here})
      : !isStranger(db, site, {id: here}, sites);
    const unknown_site = isHere || meant ? undefined : asSaid(site!);
    // What was done elsewhere than it stands is looked for everywhere.
    const isMisplaced = is_correction && !line.qty && !line.was_qty;
    const there = isMisplaced ? null : meant;
    const site_id = there?.id ?? here;
    const object_id = there?.status === 'active' ? there.id : here;
    const isApart = is_correction && hasPlace(line);
    const order = [isApart, site_id !== here, site_id, namedDay(work_date, saidOn)].join();
    const key = [order, unknown_site ?? meant?.id].join();
    return {key, order, object_id, site_id, unknown_site, site, work_date};
  };
  const partOf = (line: Partial<Work>): Part => {
    const {key, ...place} = placeOf(line);
    const part = parts.get(key) ?? {...place, items: [], writeoffs: [], buys: []};
    parts.set(key, part);
    return part;
  };
  for (const line of told.items) {
    // «Вчера была не шпаклёвка, а штукатурка» is one work.
    const isRight = (one: Work) =>
      isNew(one) && one.work_date === line.work_date && one.site === line.site;
    const right = isCorrection(line) && line.qty === 0 && told.items.find(isRight);
    partOf(right || line).items.push(line);
  }

  const done = told.items.filter(isNew);
  const loose: Material[] = [];
  for (const line of told.writeoffs) {
    // Who says where it was used rarely says the day, too.
    const named = PLACES.filter(place => line[place]);
    const isThere = (work: Work) =>
      named.every(place => roomKey(work[place] ?? told[place]) === roomKey(line[place]));
    const work = named.length > 0 ? [...done, ...told.items].find(isThere) : undefined;
    const is_correction = line.is_correction || work?.is_correction;
    if (!work && !hasPlace(line)) loose.push(line);
    else partOf({...(work ?? line), is_correction}).writeoffs.push(line);
  }
  for (const line of loose) {
    const works = line.is_correction ? [] : done;
    const asking = [...parts.values()].flatMap(part => {
      const volumes = volumesOf(part.items.filter(work => works.includes(work)));
      const asked = normMaterials(db, volumes).get(line.material_match ?? '');
      return asked ? {part, qty: asked.qty} : [];
    });
    if (asking.length === 0) {
      const ofWhole = parts.get(placeOf({}).key);
      (ofWhole ?? [...parts.values()][0] ?? partOf({})).writeoffs.push(line);
    }
    // What he has used of it is all that they took together.
    let left = line.qty;
    asking.forEach(({part, qty: asked}, i) => {
      const all = totalQty(asking.slice(i));
      const qty = all > asked ? shareOf(left, asked, all) : left;
      part.writeoffs.push({...line, qty, reason: qty > 0 || line.qty === 0 ? line.reason : ''});
      left = roundQty(left - qty);
    });
  }
  // What was paid goes with the first: never with a wish for another customer.
  const rank = ({order, items, writeoffs}: Part) =>
    [items.length + writeoffs.length === 0, order].join();
  const sorted = () => [...parts.values()].sort((a, b) => (rank(a) < rank(b) ? -1 : 1));
  // A wish has no day: it goes with whatever was done there.
  const [first] = sorted();
  for (const line of told.buys) {
    const site = isForWarehouse(line.site) ? null : (line.site ?? told.site);
    const like = sitesLike(site, all);
    const ofSite = sorted().find(part => like.some(({id}) => id === part.site_id));
    (ofSite ?? (site ? null : first) ?? partOf({site})).buys.push(line);
  }
  return sorted();
}

/** The model has read the price list of the object that he spoke on. */
function worksOn(db: Database, objectId: string, items: readonly Work[]): Work[] {
  const typeOf = workTypes(db, volumesOf(items));
  const workThere = worksThere(db, objectId);
  return items.map(item => {
    const work = workThere(typeOf.get(item.work_match ?? ''), item.work_name);
    return {...item, work_match: work?.id ?? item.work_match};
  });
}

const isNew = (line: Work) => !isCorrection(line);

/** An owner gets a record for each day; how he calls the object, its crew has chosen already. */
function sortForOwner(db: Database, job: Job, told: VoiceOutputResult, deps: ServiceDeps): void {
  if (!told.items.some(line => line.work_date)) return;
  const {object_id} = jobContext(job)!;
  const days = byToldDay(job, told.items, ({work_date}) => work_date ?? told.work_date);
  const parts = days.map(([work_date, items]) => ({
    object_id,
    result: {...told, work_date, items},
  }));
  splitJob(db, job, parts, deps);
}

/** Once he has told of several days or objects in one breath, each is a day to be checked and booked by itself. */
export function sortTelling(db: Database, jobId: string, deps: ServiceDeps): void {
  const job = getJob(db, jobId);
  const context = job && jobContext(job);
  if (context?.kind === 'voice_receipt') return sortBought(db, job!, deps);
  if (!job || context?.kind !== 'voice_output') return;
  const {data: answer} = VoiceOutputResultSchema.safeParse(jobResult(job));
  if (!answer) return;
  if (context.team) return sortForOwner(db, job, answer, deps);
  const isPlaced = [...answer.items, ...answer.writeoffs, ...answer.buys].some(hasPlace);
  const {object_id: here} = context;
  const sites = allSites(db);
  if (!here) return;
  const object = sites.find(({id}) => id === here);
  const told = object ? withoutRoomsAsSites(db, answer, object) : answer;
  const isAsTold = told.site === answer.site;
  if (!isPlaced && isAsTold && !isStranger(db, told.site, {id: here}, sites)) {
    return listToldWorks(db, here, told.items.filter(isNew), deps);
  }
  const saidOn = capturedOn(job);
  const parts = partsOf(db, told, here, sites, saidOn);
  const [first] = parts;
  // Money alone waits for its form.
  if (!first) return;
  const isSeveral = parts.length > 1;
  // The day of a work is none of the payment's; that of the whole telling may be.
  const paidOn = isSeveral || !told.work_date ? (told.work_date ?? saidOn) : null;
  const placeOf = ({site_id, unknown_site}: Part) => unknown_site ?? site_id;
  const places = new Set(parts.map(placeOf));
  const isEachNamed = places.size > 1 && told.items.every(({site}) => site);
  const newSites = [...new Set(parts.flatMap(part => part.unknown_site ?? []))].map(id => {
    return {id, name: `«${id}»`, customer_name: null, address: null, status: 'active' as const};
  });
  const known = [...sites, ...newSites];
  const names = known.flatMap(({id, name}) => (places.has(id) ? name : []));
  const warningsOf = (place: string) =>
    told.warnings.flatMap(text => {
      if (places.size < 2) return text;
      const [named, ...others] = sitesCalled(inPassing(text), known);
      if (!named || others.length > 0) return ofOneOf(text, names);
      // Of who had no work that day it is told once, with work: his bill will find it there.
      const worked = parts.find(({items}) => items.length > 0) ?? first;
      return (places.has(named.id) ? named.id : placeOf(worked)) === place ? text : [];
    });
  // Each sum stands with what was done on its object, and what was bought with the work of its day, which uses it.
  const sums = (['paid', 'bought'] as const).flatMap(what =>
    (told[what] ?? []).map(one => {
      const site = siteOfMoney(db, what, one, {id: first.site_id});
      const place = asSaid(one.site ?? '');
      const called = parts.filter(({unknown_site}) => unknown_site && unknown_site === place);
      const known = parts.filter(part => !part.unknown_site && part.site_id === site?.id);
      const there = called.length > 0 ? called : known;
      const day = namedDay(one.day ?? told.work_date, saidOn);
      const ofDay = there.find(({work_date}) => namedDay(work_date, saidOn) === day);
      return {what, one, part: (what === 'bought' && ofDay) || there[0] || first};
    }),
  );
  const answers = parts.map(
    ({order: _, object_id: meant, site_id, unknown_site, ...part}, index) => {
      // A single object that isn't the chosen one is asked about.
      const object_id = isSeveral ? meant : here;
      listToldWorks(db, object_id, part.items.filter(isNew), deps);
      const own = sums.filter(sum => sum.part === parts[index]);
      const moneyOf = (what: ToldMoney) =>
        own
          .filter(sum => sum.what === what)
          // When a corrected one was paid, he hasn't said.
          .map(({one}) => ({
            ...one,
            day: one.day ?? (one.was_sum ? null : paidOn),
            ...(isEachNamed && isForNone(db, what, one) && {is_for_none: true}),
          }));
      const sums_elsewhere = sums.flatMap(sum =>
        sum.one.sum && !own.includes(sum) ? {sum: sum.one.sum, object_id: sum.part.site_id} : [],
      );
      const items = object_id === here ? part.items : worksOn(db, object_id, part.items);
      const money = {paid: moneyOf('paid'), bought: moneyOf('bought'), sums_elsewhere};
      // In restored books, too, each is told from the others by its words.
      const mark = isSeveral ? ` (${index + 1}/${parts.length})` : '';
      // The room of today's work says nothing of yesterday's that is corrected, unless another one was wrong.
      const isOfRoom =
        !part.items.every(isCorrection) ||
        told.items.every(line => isCorrection(line) || line.room) ||
        part.items.some(({was_room}) => was_room);
      const room = isOfRoom ? told.room : null;
      const whole = {...told, ...money, room, warnings: warningsOf(unknown_site ?? site_id)};
      const result = {...whole, ...part, items, transcript: told.transcript + mark};
      return {object_id, result, unknown_site};
    },
  );
  // What yesterday has really taken is there today.
  const [corrections, rest] = [true, false].map(is =>
    answers.filter(({result}) => isCorrecting(result) === is),
  );
  splitJob(db, job, [...corrections!, ...rest!], deps);
}

export type VoiceEntry = Extract<OutputDraftEntry, {kind: 'voice'}>;

export const placeAndDay = (object: string, day: string | null): string =>
  [object, day && dayInWords(day)].filter(Boolean).join(', ');

/** What he told of in the same breath and hasn't booked yet, the next first. */
export function toldBesides(db: Database, {job, object}: Dictation): VoiceEntry[] {
  const together = toldTogether(db, job);
  const corrections = new Set(
    together.flatMap(({id, result_json: llm_raw}) =>
      isCorrecting(toldWorks({llm_raw})) ? id : [],
    ),
  );
  const order = ({jobId, works, objectId, day}: VoiceEntry) =>
    [!corrections.has(jobId), works === 0, objectId !== object.id, objectId, day].join();
  return (
    outputDraftPool(db, null, together)
      .flatMap(entry => (entry.kind === 'voice' ? entry : []))
      // Where it belongs is yet to be found.
      .map(entry => (corrections.has(entry.jobId) ? {...entry, objectName: 'Поправка'} : entry))
      .sort((a, b) => (order(a) < order(b) ? -1 : 1))
  );
}
