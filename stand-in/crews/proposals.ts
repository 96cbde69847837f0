/*
 * Decides a work that a member has proposed within a request. Both entry points return the changes
 * to the request and leave applying them to the caller; null means that the decision already
 * stands. Each finds the proposal named in the call, answers a repeat, refuses a proposal that is
 * no longer open, and then takes the next owner revision.
 */
import {roundQty} from '#/domain';
import type {ProposalLine} from '#/server/formats/team/requests';
import type {Call} from '../frame/family';
import {Refusal} from '../frame/refusal';
import type {Store} from '../frame/store';
import {isEmpty, nextOwnerRevision, reject} from './decisions';
import type {PriceLine} from './owner-books';
import {OwnerBooks} from './owner-books';
import {fixCrewPrice} from './rates';
import type {ProposalAcceptance, ProposalRejection} from './request-inputs';
import type {Changes, CrewRequest} from './requests';

export function acceptProposal(
  call: Call<'account'>,
  request: CrewRequest,
  {owner_rev, object_work_id: ref, brigade_price}: ProposalAcceptance,
): Changes {
  const proposal = namedProposal(call, request);
  // Only a repeat with the same ref is a repeat; accepting again for another line goes on to
  // `decided` and gets its 409.
  if (proposal.status === 'accepted' && proposal.ref === ref) return null;
  const proposals = decided(request, proposal, {status: 'accepted', ref});
  const revision = nextOwnerRevision(call, request, owner_rev);
  const line = targetLine(call.store, request, ref);
  // The price is agreed last because it is stored at once, so the checks above must have passed. A
  // null price leaves the crew's rate alone.
  if (brigade_price !== null) fixCrewPrice(call, request.member_id, line, brigade_price);
  return {items: withWork(request.items, ref, proposal.qty), proposals, ...revision};
}

export function rejectProposal(
  call: Call<'account'>,
  request: CrewRequest,
  {owner_rev, reason}: ProposalRejection,
): Changes {
  const proposal = namedProposal(call, request);
  if (proposal.status === 'rejected') return null;
  const proposals = decided(request, proposal, {status: 'rejected', reason});
  const changes = {proposals, ...nextOwnerRevision(call, request, owner_rev)};
  // isEmpty sees the request with this proposal already rejected. If nothing is left, the whole
  // request is rejected too, and the fields from `reject` are spread last so that they win.
  if (!isEmpty({...request, proposals})) return changes;
  return {...changes, ...reject(call, request, 'Предложенная работа отклонена')};
}

function namedProposal({params}: Call<'account'>, {proposals}: CrewRequest): ProposalLine {
  const proposal = proposals.find(({id}) => id === params.proposal);
  if (!proposal) throw new Refusal(404, 'Предложенная работа не найдена');
  return proposal;
}

function decided(request: CrewRequest, proposal: ProposalLine, outcome: Partial<ProposalLine>) {
  if (proposal.status !== 'open') throw new Refusal(409, 'По этой работе уже есть решение');
  // Matches by identity, so `proposal` has to be the very object found in request.proposals, as
  // namedProposal returns it.
  return request.proposals.map(one => (one === proposal ? {...one, ...outcome} : one));
}

function targetLine(store: Store, request: CrewRequest, id: string): PriceLine {
  const line = new OwnerBooks(store, request.space_id).priceLine(id);
  if (line && line.object_id !== request.object_id) {
    throw new Refusal(422, 'Эта работа из прайса другого объекта');
  }
  // A removed line may be one that the owner has just put back.
  if (!line || line.deleted) throw new Refusal(409, 'Работа ещё не появилась на сервере');
  return line;
}

/**
 * Keeps one item per ref: 2 of a work plus an accepted 1.5 gives a single item of 3.5. A ref not
 * yet in the list is appended with the proposed quantity.
 */
function withWork(items: CrewRequest['items'], ref: string, qty: number): CrewRequest['items'] {
  const same = items.find(item => item.ref === ref);
  if (!same) return [...items, {ref, qty}];
  return items.map(item => (item === same ? {...item, qty: roundQty(item.qty + qty)} : item));
}
