import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import type {Money, WorkUnit} from '#/domain';
import {kopecks, matchWork} from '#/domain';
import {
  addKnownWorkToObject,
  addObjectWork,
  isWorkOfLine,
  listObjectPrice,
} from '#/ledger/prices/object-price-list';
import {setWorkTypePrice} from '#/ledger/prices/work-types';
import {nameableWorks} from '#/ledger/prices/works-by-name';
import type {TeamApi} from '#/server/client/team/team-api';
import type {OwnerRequest, ProposalLine} from '#/server/formats/team/requests';
import {errorText} from '#/sync/pass/failures';
import {matchOnObject, proposedName} from './proposal';

/** What the server says of a price line that hasn't reached it. */
export const NOT_SYNCED = 'ещё не появилась';

interface PricedWork {
  name: string;
  unit: string;
  price: Money;
}

/** The work of the owner's that a proposal becomes: on the object, in his main list, or a new one. */
export type ProposalTarget =
  | (PricedWork & {kind: 'object'; objectWorkId: string})
  | (PricedWork & {kind: 'main'; workTypeId: string})
  | {kind: 'none'};

export interface ProposalDecision {
  target: ProposalTarget;
  name: string;
  unit: WorkUnit;
  ownerPrice: Money;
  /** A new work goes into the main price list too. */
  alsoDefault: boolean;
  /** Null keeps the crew's rate. */
  brigadePrice: Money | null;
}

export function suggestTarget(
  db: Database,
  objectId: string,
  proposal: {name: string; unit: string},
): {target: ProposalTarget; same: boolean} {
  const here = matchOnObject(db, objectId, proposal);
  if (here.kind !== 'none') {
    const {id: objectWorkId, name, unit, price} = here.ref;
    return {target: {kind: 'object', objectWorkId, name, unit, price}, same: here.kind === 'same'};
  }
  const onObject = new Set(listObjectPrice(db, objectId).map(line => line.work_type_id));
  const others = nameableWorks(db).filter(({id}) => !onObject.has(id));
  const main = matchWork({name: proposal.name, unit: proposal.unit}, others);
  if (main.kind === 'none') return {target: {kind: 'none'}, same: false};
  const {id: workTypeId, name, unit, price} = main.ref;
  return {
    target: {kind: 'main', workTypeId, name, unit, price: kopecks(price)},
    same: main.kind === 'same',
  };
}

/** The price line that the decision names, made where the object lacks it. */
export function objectWorkFor(
  db: Database,
  objectId: string,
  decision: ProposalDecision,
  deps: ServiceDeps,
): string {
  const {target, unit, ownerPrice: price, alsoDefault} = decision;
  if (target.kind === 'object') return target.objectWorkId;
  if (target.kind === 'main') {
    return addKnownWorkToObject(db, objectId, target.workTypeId, price, deps);
  }
  const name = proposedName(decision.name);
  // An earlier press may have made it before its call failed, and its price may have been mended since.
  const made = listObjectPrice(db, objectId).find(line => line.name === name && line.unit === unit);
  if (made?.price === price) return made.object_work_id;
  return db.transaction(tx => {
    const id = addObjectWork(tx, objectId, {name, unit, price, alsoDefault}, deps);
    const isDefaultOfHere = made?.default_price === made?.price && isWorkOfLine(tx, id);
    if (made && alsoDefault && isDefaultOfHere) {
      setWorkTypePrice(tx, made.work_type_id, price, deps);
    }
    return id;
  });
}

/** `syncNow` waits for a pass of its own, so this must not run inside the exclusive one. */
export async function acceptProposal(
  db: Database,
  api: Pick<TeamApi, 'proposalAccept'>,
  space: string,
  request: Pick<OwnerRequest, 'id' | 'object_id' | 'owner_rev'>,
  proposal: Pick<ProposalLine, 'id'>,
  decision: ProposalDecision,
  deps: ServiceDeps,
  syncNow: () => Promise<unknown>,
): Promise<OwnerRequest> {
  if (!request.object_id) throw new DomainError('Запись без объекта');
  // Another device may have made the work already.
  await syncNow();
  const acceptance = {
    owner_rev: request.owner_rev ?? 0,
    object_work_id: objectWorkFor(db, request.object_id, decision, deps),
    brigade_price: decision.brigadePrice,
  };
  const accept = () => api.proposalAccept(space, request.id, proposal.id, acceptance);

  try {
    return await accept();
  } catch (error) {
    if (!errorText(error).includes(NOT_SYNCED)) throw error;
    await syncNow();
    return accept();
  }
}
