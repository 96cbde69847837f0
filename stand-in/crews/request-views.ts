/*
 * Builds the two pictures of a stored request, one for the member and one for the owner. Both
 * start from sharedView, which prices the request through pricingOf and crewLines; ownerCopy then
 * rebuilds each line with the owner's data and adds fields of its own. Until a request is frozen,
 * its picture can change with the rates although the request itself hasn't.
 */
import type {
  MemberRequest,
  OwnerRequest,
  RequestItemLine,
  RequestWorkLine,
} from '#/server/formats/team/requests';
import type {Store} from '../frame/store';
import {findSpaceFile} from '../team/space-files';
import {lineWorth, requestWorth} from './amounts';
import {crewsWith} from './crew';
import {OwnerBooks} from './owner-books';
import {crewLines, pricingOf, totalBefore} from './request-content';
import type {CrewRequest} from './requests';

type CrewLine = ReturnType<typeof crewLines>[number];

/**
 * The owner's prices, the customer and the undo error are absent here. A new field meant for the
 * owner alone belongs in ownerCopy, since sharedView reaches the member.
 */
export function memberCopy(store: Store, request: CrewRequest): MemberRequest {
  return {...sharedView(store, request), space_id: request.space_id};
}

export function ownerCopy(store: Store, request: CrewRequest): OwnerRequest {
  const books = new OwnerBooks(store, request.space_id);
  const shared = sharedView(store, request);
  return {
    ...shared,
    member_id: request.member_id,
    brigade: crewsWith(store, 'id', request.member_id)[0]!.name,
    object_name: books.find('objects', request.object_id)!.name,
    customer: request.customer,
    paid_by: request.paid_by ?? null,
    lines: shared.lines.map((line, index) =>
      request.kind === 'work' ? workLine(books, line) : itemLine(request, line, index),
    ),
    files: request.files.map(id => {
      // Each listed id must have its file in the space; a missing one makes the whole copy throw.
      const {mime, size} = findSpaceFile(store, request.space_id, id)!;
      return {id, mime, size};
    }),
    apply_gen: request.apply_gen,
    applied_at: request.applied_at,
    applied_record_ids: request.applied_record_ids,
    total_before: totalBefore(store, request),
    unaccept_error: request.unaccept_error,
  };
}

/** What both sides may know: field by field, so that nothing of the owner's slips in. */
function sharedView(store: Store, request: CrewRequest) {
  // One pricing serves both the lines and material_terms, so the two agree: the frozen one if
  // there is one, else today's.
  const pricing = pricingOf(store, request);
  const lines = crewLines(store, request, pricing);
  return {
    id: request.id,
    object_id: request.object_id,
    kind: request.kind,
    status: request.status,
    date: request.date,
    note: request.note,
    lines,
    total: requestWorth(lines.map(({amount}) => amount)),
    materials: request.materials ?? [],
    proposals: request.proposals,
    material_terms: pricing.terms,
    consent: request.consent,
    record_entity: request.record_entity ?? null,
    record_id: request.record_id ?? null,
    rev: request.rev ?? null,
    created_at: request.created_at,
    decided_at: request.decided_at,
    reject_reason: request.reject_reason,
    report_id: request.report_id,
    owner_rev: request.owner_rev,
    owner_edited_at: request.owner_edited_at,
    after_owner_edit: request.after_owner_edit,
    unaccept_reason: request.unaccept_reason,
    unaccept_requested_at: request.unaccept_requested_at,
    unaccept_answer: request.unaccept_answer,
    unaccept_note: request.unaccept_note,
    unaccept_answered_at: request.unaccept_answered_at,
    unaccept_phase: request.unaccept_phase,
    unaccepted_at: request.unaccepted_at,
  };
}

/**
 * Sets the crew's price beside the owner's. Without a rate the crew's price and amount stay null,
 * while the owner's amount is still worked out from his price line.
 */
function workLine(books: OwnerBooks, {ref, qty, price, amount}: CrewLine): RequestWorkLine {
  const line = books.priceLine(ref!)!;
  return {
    ref: line.id,
    work_type_id: line.work_type_id,
    name: line.work.name,
    unit: line.work.unit,
    qty,
    brigade_price: price,
    brigade_amount: amount,
    owner_price: line.price,
    owner_amount: lineWorth(qty, line.price),
  };
}

/**
 * A null price or amount becomes 0 here. The given mark is read from the stored item at the same
 * index, because crewLines doesn't carry it.
 */
function itemLine({kind, items}: CrewRequest, line: CrewLine, index: number): RequestItemLine {
  return {
    ...line,
    price: line.price ?? 0,
    amount: line.amount ?? 0,
    ...(kind === 'purchase' && !line.ref && {new_material: true}),
    ...(items[index]!.given && {given: true}),
  };
}
