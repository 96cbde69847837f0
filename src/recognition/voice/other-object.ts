import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {kopecksToInput} from '#/domain';
import {liveJob, redirectJob} from '#/ledger/jobs/jobs';
import type {BuildingObject} from '#/ledger/objects/objects';
import {listObjectPrice, objectWorksByIds} from '#/ledger/prices/object-price-list';
import {matchScore} from '#/recognition/matching';
import type {Dictation} from './dictation';
import {storeDraft} from './dictation';
import type {VoiceConfirmDraft, VoiceWorkLine} from './draft';

/**
 * Takes a dictated day to another object, with all that was corrected. Its works go on by the price list of that
 * one, but for a price that somebody has typed; what the list lacks is to be chosen there.
 */
export function moveDictation(
  db: Database,
  {job, result}: Dictation,
  draft: VoiceConfirmDraft,
  objectId: string,
  deps: ServiceDeps,
): void {
  // Back on the object of the recording, a work that another one lacked is known again.
  const chosen = ({key, work_match}: VoiceWorkLine) =>
    work_match ?? result.items[key]?.work_match ?? '';
  const before = new Map(
    objectWorksByIds(db, draft.items.map(chosen)).map(line => [line.object_work_id, line]),
  );
  const there = new Map(listObjectPrice(db, objectId).map(line => [line.work_type_id, line]));
  const items = draft.items.map(line => {
    const old = before.get(chosen(line));
    const work = old && there.get(old.work_type_id);
    const isListed = old && line.price === kopecksToInput(old.price);
    return {
      ...line,
      work_match: work?.object_work_id ?? null,
      price: work && isListed ? kopecksToInput(work.price) : line.price,
      listed: work && kopecksToInput(work.price),
    };
  });
  db.transaction(tx => {
    if (!liveJob(tx, job.id)) return;
    redirectJob(tx, job.id, objectId);
    storeDraft(tx, job.id, {...draft, items}, deps);
  });
}

type Site = Pick<BuildingObject, 'id' | 'name' | 'customer_name'>;

/** «На Парковой, на Садовой»: the objects that he told of in one breath, each by its name or its customer's. */
export function sitesCalled(said: string | null | undefined, sites: readonly Site[]): Site[] {
  const called = (said ?? '').split(/,|\sи\s/).flatMap(part => {
    const named = sites.filter(
      ({name, customer_name}) => matchScore(part, [name, customer_name].join(' ')) > 0,
    );
    return named.length === 1 ? named : [];
  });
  return [...new Set(called)];
}

/**
 * The object that he named, where it is another than the chosen one. Of two, the second is that of the rest that was
 * left when the first was booked.
 */
export function siteMeant(
  said: string | null | undefined,
  chosen: {id: string},
  sites: readonly Site[],
  restOf?: string,
): Site | null {
  const [meant, ...more] = sitesCalled(said, sites).filter(({id}) => id !== restOf);
  const isMoved = restOf !== undefined && restOf !== chosen.id;
  return meant && more.length === 0 && !isMoved && meant.id !== chosen.id ? meant : null;
}
