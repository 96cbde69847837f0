/*
 * Records a work that a crew member proposes on an object and gives back the id of its price line.
 * The guarded entry first looks for a match on the object and puts the question to the user; it
 * writes only if the answer is neither a cancel nor the match itself. The write runs its checks on
 * the brigade link and the proposal setting first, then inserts a work type and a price line that
 * refers to it.
 */
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {stamp} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {objectWorks, workTypes} from '#/db/schema/ledger';
import type {Money, WorkUnit} from '#/domain';
import {kopecks} from '#/domain';
import {assertBrigadeWritable} from '#/ledger/crews/guards';
import {brigadeLink} from '#/ledger/crews/links';
import {memberProposalsEnabled} from '#/ledger/crews/proposals';
import type {Ask} from '#/ledger/prices/new-work';
import {askNewWork, rethrow} from '#/ledger/prices/new-work';
import {priceToStore, unitToStore} from '#/ledger/prices/work-types';
import {matchOnObject, proposedName} from './proposal';

/** A work that a crew member has done and the owner's price list lacks. */
interface ProposedWork {
  name: string;
  unit: WorkUnit;
  price?: Money | null;
}

/** Gives the price line to record the work under: a new one, or the one that the member recognises. */
export async function proposeWorkGuarded(
  ask: Ask,
  db: Database,
  objectId: string,
  work: ProposedWork,
  deps: ServiceDeps,
  onError: (error: unknown) => void = rethrow,
): Promise<string | null> {
  const match = matchOnObject(db, objectId, work);
  const answer = await askNewWork(ask, match, {blockSame: false});
  if (answer === 'cancel') return null;
  if (answer === 'take' && match.kind !== 'none') return match.ref.id;
  try {
    // This call is synchronous, so its errors land in the `catch` below; a failure while matching
    // or asking rejects to the caller instead.
    return addProposedWork(db, objectId, work, deps);
  } catch (error) {
    // A handler that returns instead of throwing turns the failure into null, the same result as a
    // cancel.
    onError(error);
    return null;
  }
}

export function addProposedWork(
  db: Database,
  objectId: string,
  work: ProposedWork,
  deps: ServiceDeps,
): string {
  const link = brigadeLink(db, objectId);
  if (!link) throw new DomainError('Предложить работу можно только на объекте бригады');
  assertBrigadeWritable(db, link);
  if (!memberProposalsEnabled(db)) {
    throw new DomainError('Предложить работу пока нельзя - запишите её в примечании');
  }
  const name = proposedName(work.name);
  const unit = unitToStore(work.unit);
  // A missing or null price counts as zero kopecks.
  const price = priceToStore(work.price ?? kopecks(0));

  // One transaction for both rows, so a failed second insert leaves no work type behind without
  // its price line.
  return db.transaction(tx => {
    const type = {...stamp(deps), name, unit, default_price: price};
    // Born deleted, which keeps it out of the member's own price list.
    tx.insert(workTypes)
      .values({...type, deleted_at: type.created_at})
      .run();
    // A second stamp gives the line its own id; the type's id goes into `work_type_id`.
    const line = {...stamp(deps), object_id: objectId, work_type_id: type.id, price};
    tx.insert(objectWorks).values(line).run();
    return line.id;
  });
}
