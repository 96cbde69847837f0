/*
 * Fetches every change the server holds past this phone's cursor, page by page, and brings it into
 * the books. Pages are checked and gathered in an `Incoming` first; a small pull then goes in by
 * one call, a large one slice by slice through `Intake`. The cursor is handed over only with or
 * after the records. A clash or a missing row sends the whole pull round again with other terms,
 * and sums and prices are made up at the end.
 */
import {DomainError} from '#/db/domain-error';
import type {Entity, RemoteRecord} from '#/server/formats/team-records';
import {PullResult} from '#/server/formats/team-records';
import {ENTITY_ORDER} from '#/sync/capture/entity-order';
import {FILE_COLUMNS} from '#/sync/capture/fields';
import {checkContent} from '#/sync/capture/record-check';
import {hasPulled, teamHasOutgoing, writeTeamState} from '#/sync/capture/state';
import type {RunParts} from '#/sync/pass/run-parts';
import {bringBackNamed, putBackUnsent} from '#/sync/pass/rivals/emptied';
import {noteUnsummed, sumUnsummed} from '#/sync/pass/stock/object-stock';
import {priceReceived} from '#/sync/pass/stock/received-prices';
import type {TeamStore} from '#/sync/pass/store';
import {newerRecords} from '#/sync/pass/versions';
import {noteFirstPull} from './first-pull';
import type {Incoming} from './incoming';
import {incomingOf} from './incoming';
import {Intake} from './intake';
import {ClashError, MissingRowError} from './remote-rows';
import type {Slice} from './slices';

/** The part of a first pull that is done when its last page has come. */
const FETCHED = 0.6;

export function incomingFor(store: TeamStore): Incoming {
  return incomingOf(store.db, store.space(), () => store.maxVersion());
}

/** Tells whether another device has changed anything. */
export async function pull(parts: RunParts): Promise<boolean> {
  const {store, pause} = parts;
  if (parts.settles) await putBackUnsent(store, pause);
  const asked = new Set<Entity>();
  // Each way round can be taken only a limited number of times: a clash once, since `settles` is
  // set from then on, and a missing row once per entity. The same error after that goes to the
  // caller.
  for (;;) {
    try {
      return await pullOnce(parts);
    } catch (error) {
      if (error instanceof ClashError && !parts.settles) {
        store.settleEdits();
        parts.settles = 'edits';
        await putBackUnsent(store, pause);
      } else if (error instanceof MissingRowError && !asked.has(error.entity)) {
        asked.add(error.entity);
        await bringBackNamed(store, error.entity, pause);
        // The gathered pages are dropped, so the next round gathers them afresh.
        incomingFor(store).clear();
      } else throw error;
    }
  }
}

/** Nothing is applied until the last page is there and no record clashes. */
async function pullOnce(parts: RunParts): Promise<boolean> {
  const {store, pause} = parts;
  const incoming = incomingFor(store);
  const cursor = await fetchPages(parts, incoming);
  const few = incoming.few();
  // An empty list counts as few too: nothing is applied, but the cursor still moves on.
  if (few) await applyAtOnce(parts, incoming, few, cursor);
  else {
    await applyInSlices(parts, incoming);
    // The slices were written without the cursor, so this call without records must stay behind
    // them.
    store.applyRemote([], cursor);
  }
  incoming.clear();
  noteFirstPull(store.db, null);
  // The app may have been ended before an earlier pull came to it.
  await sumUnsummed(store.db, store.deps, pause);
  // A pull too large for `few` counts as news; only an empty list does not.
  const isNews = few?.length !== 0;
  await priceReceived(store.db, store.deps, {isNews, pause});
  if (!hasPulled(store.db)) store.tx(tx => writeTeamState(tx, {pulled: 1}));
  return isNews;
}

async function applyAtOnce(
  {store, files, settles}: RunParts,
  incoming: Incoming,
  records: readonly RemoteRecord[],
  cursor: number,
): Promise<void> {
  await files.check(records.filter(isLive), store);
  store.applyRemote(records, cursor, settles);
  incoming.noteRevisions(records);
}

async function fetchPages({store, api}: RunParts, incoming: Incoming): Promise<number> {
  let after = incoming.resume(store.cursor());
  for (;;) {
    const page = PullResult.parse(await api.pull(store.space(), after));
    // The books may have changed during the request, so this comes before anything of the page is
    // kept.
    store.requireSameBooks();
    try {
      checkPage(page, after, incoming.maxVersion);
    } catch (error) {
      // The earlier pages are of a server that can't be trusted.
      incoming.clear();
      throw error;
    }
    const news = newerRecords(store.db, page.records);
    if (news.length > 0) store.hasProgressed = true;
    incoming.add(news, page.cursor);
    // With 50 of 200 revisions fetched this notes 0.6 * 50 / 200 = 0.15. The check for zero guards
    // the division.
    if (store.cursor() === 0 && page.server_revision > 0) {
      noteFirstPull(store.db, (FETCHED * page.cursor) / page.server_revision);
    }
    after = page.cursor;
    if (!page.has_more) return after;
  }
}

function checkPage(page: PullResult, after: number, maxVersion: number): void {
  const {records, cursor, has_more, server_revision} = page;
  if (server_revision < maxVersion) {
    throw new DomainError('Серверная копия старее локальных подтверждений. Нужна сверка.');
  }
  // A page with more to follow must bring records and advance, or the loop would never end; the
  // last one must reach the server's revision. An empty last page with `after`, cursor and
  // revision all at 10 passes.
  const movesOn = has_more ? records.length > 0 && cursor > after : cursor === server_revision;
  if (cursor < after || cursor > server_revision || !movesOn) {
    throw new DomainError('Сервер вернул неверный курсор синхронизации');
  }
  let previous = after;
  for (const record of records) {
    // After 10 and with the cursor at 15, revisions 11, 13, 15 pass; 10, 16 or a second 13 are
    // refused.
    if (record.revision <= previous || record.revision > cursor) {
      throw new DomainError('Сервер вернул неверный порядок ревизий');
    }
    previous = checkContent(record).revision;
  }
}

const isLive = ({deleted}: RemoteRecord) => !deleted;

/** The cursor stays where it is meanwhile, so that a kill costs only a repeat. */
async function applyInSlices(parts: RunParts, incoming: Incoming): Promise<void> {
  const {store, files, pause, settles} = parts;
  const {db} = store;
  const intake = new Intake(store.deps, settles);

  async function each(work: (slice: Slice) => unknown, isWanted?: (entity: Entity) => boolean) {
    for (const slice of incoming.slices(isWanted)) {
      await work(slice);
      await pause();
    }
  }

  await each(
    slice => intake.survey(db, slice),
    entity => intake.needsSurveyOf(db, entity),
  );
  await each(
    slice => files.check(slice.records.filter(isLive), store),
    entity => FILE_COLUMNS.some(column => column.entity === entity),
  );
  // Without anything unsent there is nothing to clash with. This pass runs before the first slice
  // is written.
  await each(
    slice => intake.check(db, slice),
    () => teamHasOutgoing(db),
  );
  const isFirst = store.cursor() === 0;
  for (const {slice, isAdopted, run} of intake.takings(isWanted => incoming.slices(isWanted))) {
    if (isFirst && slice && !isAdopted) {
      // An entity a quarter of the way through the order gives 0.6 + 0.4 * 0.25 = 0.7.
      const place = ENTITY_ORDER.indexOf(slice.entity) / ENTITY_ORDER.length;
      noteFirstPull(db, FETCHED + (1 - FETCHED) * place);
    }
    store.receiving(tx => {
      // Noted in the transaction that writes the rows, so a later pull can still sum them if this
      // one is cut short.
      noteUnsummed(tx, store.deps);
      run(tx);
    });
    // Slices stay until adopted, because `takings` reads objects and reports a second time.
    if (slice && isAdopted) {
      incoming.noteRevisions(slice.records);
      // What is still to be settled stays, for the next pull if this one fails.
      incoming.remove({...slice, records: slice.records.filter(record => !intake.isOpen(record))});
    }
    await pause();
  }
  await sumUnsummed(db, store.deps, pause);
  store.receiving(tx => intake.correct(tx));
}
