/*
 * Builds the views of a report for its member and its owner. groupOf prices one request, and
 * figuresOf gathers the groups into totals, or returns the frozen figures if the report has them.
 * The member's copy is built on those figures and the owner's copy on the member's. For a former
 * member, chosen figures are put in as `frozen`, so the same path shows them without pricing
 * anything anew.
 */
import {sumKopecks} from '#/domain';
import {compensablePurchase} from '#/ledger/crews/potential';
import type {MemberReport, MemberReportLine, OwnerReport} from '#/server/formats/team/crew-reports';
import type {Store} from '../frame/store';
import {requestWorth} from './amounts';
import {crewsWith} from './crew';
import {OwnerBooks} from './owner-books';
import type {CrewReport, Figures} from './reports';
import {requestsOf} from './reports';
import {crewLines, pricingOf, totalBefore} from './request-content';
import type {CrewRequest, Pricing} from './requests';

/** A request as a report shows it: its `total` is the crew's due only where it is `counted`. */
export function groupOf(store: Store, request: CrewRequest): MemberReportLine {
  const pricing = pricingOf(store, request);
  const lines = crewLines(store, request, pricing);
  return {
    request_id: request.id,
    kind: request.kind,
    status: request.status,
    date: request.date,
    record_id: request.record_id ?? null,
    paid_by: request.paid_by ?? null,
    customer: request.customer,
    counted: isCounted(request, pricing),
    total: requestWorth(lines.map(({amount}) => amount)),
    lines,
    ...(request.kind === 'purchase' && {material_terms: pricing.terms}),
  };
}

/**
 * Decides whether a group's total enters the report's sums. Work counts unless rejected or
 * cancelled, a write-off doesn't count, and a purchase depends on who paid, the terms and the
 * consent.
 */
function isCounted({status, kind, paid_by, customer, consent}: CrewRequest, {terms}: Pricing) {
  if (status === 'rejected' || status === 'cancelled' || kind === 'writeoff') return false;
  return (
    kind === 'work' ||
    compensablePurchase({paid_by, is_customer_supplied: customer}, terms, consent)
  );
}

export function figuresOf(store: Store, report: Pick<CrewReport, 'frozen' | 'listed'>): Figures {
  if (report.frozen) return report.frozen;
  // Pairs requests with `listed` by position, so requestsOf has to return them in that order. A
  // request listed at owner_rev 2 that now stands at 3 is marked as edited by the owner.
  const lines = requestsOf(store, report).map((request, index) => ({
    ...groupOf(store, request),
    owner_edited: request.owner_rev > report.listed[index]!.owner_rev,
  }));
  const totalOf = (kind: string) =>
    sumKopecks(lines.filter(group => group.counted && group.kind === kind).map(({total}) => total));
  const [works_total, materials_total] = [totalOf('work'), totalOf('purchase')];
  // A line that was accepted without a rate is final at 0.
  const unpriced = lines
    .filter(({kind, status}) => kind === 'work' && status === 'pending')
    .flatMap(group => group.lines)
    .filter(({price}) => price === null).length;
  return {lines, works_total, materials_total, total: works_total + materials_total, unpriced};
}

/**
 * decided_at is set for a returned report as well, so accepted_at repeats it only when the status
 * is accepted.
 */
export function memberReportCopy(store: Store, report: CrewReport): MemberReport {
  return {
    id: report.id,
    space_id: report.space_id,
    object_id: report.object_id,
    object_name: objectNameOf(store, report),
    period_from: report.period_from,
    period_to: report.period_to,
    status: report.status,
    note: report.note,
    requests: report.listed.map(({id}) => id),
    ...figuresOf(store, report),
    submitted_at: report.submitted_at,
    decided_at: report.decided_at,
    accepted_at: report.status === 'accepted' ? report.decided_at : null,
    return_reason: report.return_reason,
    withdrawn_at: report.withdrawn_at,
  };
}

export function objectNameOf(
  store: Store,
  {space_id, object_id}: Pick<CrewReport, 'space_id' | 'object_id'>,
): string {
  return new OwnerBooks(store, space_id).find('objects', object_id)!.name;
}

/** For a member whose access has ended: what he knew when he sent it, and what the owner then accepted. */
export function formerMemberReportCopy(store: Store, report: CrewReport): MemberReport {
  const {object_name, figures} = report.as_sent;
  // The accepted figures are used only for an accepted report. A returned or withdrawn one has
  // frozen figures too, but the former member sees those from the time of sending.
  const accepted = report.status === 'accepted' && report.frozen;
  const frozen = accepted ? {...accepted, lines: underNames(figures, accepted)} : figures;
  return {...memberReportCopy(store, {...report, frozen}), object_name};
}

/** The accepted lines, named as they were when the report was sent. */
function underNames(sent: Figures, accepted: Figures): MemberReportLine[] {
  // Lines are matched by ref across all groups. A line without a ref, or one the owner added
  // later, isn't found and keeps its accepted name and unit.
  const known = new Map(sent.lines.flatMap(({lines}) => lines).map(line => [line.ref, line]));
  return accepted.lines.map(group => ({
    ...group,
    lines: group.lines.map(line => {
      const {name, unit} = (line.ref && known.get(line.ref)) || line;
      return {...line, name, unit};
    }),
  }));
}

export function ownerReportCopy(store: Store, report: CrewReport): OwnerReport {
  const copy = memberReportCopy(store, report);
  return {
    ...copy,
    total_before: totalOfReportBefore(store, report, copy),
    member_id: report.member_id,
    brigade: crewsWith(store, 'id', report.member_id)[0]!.name,
    decided_via: report.decided_at && 'phone',
  };
}

/** `totalBefore` of a whole report. */
function totalOfReportBefore(
  store: Store,
  report: CrewReport,
  {total, lines}: Figures,
): number | undefined {
  // Closed figures no longer move, so there is no earlier total to compare with.
  if (report.frozen) return undefined;
  // Each counted request gives its earlier total less today's; one without an earlier total, or
  // not counted, gives 0. If a request fell from 300_00 to 250_00 in a report of 500_00, the
  // difference is 50_00 and total_before is 550_00.
  const differences = requestsOf(store, report).map((request, index) => {
    const {counted, total: today} = lines[index]!;
    return counted ? (totalBefore(store, request) ?? today) - today : 0;
  });
  const difference = sumKopecks(differences);
  // Undefined also when changes cancel out, such as +50_00 and -50_00, because the report's total
  // is then the same.
  return difference === 0 ? undefined : total + difference;
}
