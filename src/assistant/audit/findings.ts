/*
 * Prepares audit findings for a screen: `splitFindings` sorts them into visible and hidden, and
 * `targetRoute` turns the target of one into a path with its parameters. Neither reads the
 * database, so the caller brings the findings and the dismissed ids.
 */
import type {AuditFinding, AuditTarget} from '#/domain';
import {dismissalOf} from '#/ledger/dismissed-findings';
import type {RoutePath} from '#/ui/navigation/route-path';
import {qtyToInput} from '#/ui/numbers/typed-numbers';

export interface ListedFinding {
  /** Unique in the list, which the finding's id is not. */
  key: string;
  finding: AuditFinding;
}

export function splitFindings(
  findings: readonly AuditFinding[],
  dismissed: readonly string[],
): Record<'visible' | 'hidden', ListedFinding[]> {
  // Compares the dismissal and not the bare id, so a finding that keeps its id but has changed
  // since can show up again.
  const isHidden = ({finding}: ListedFinding) => dismissed.includes(dismissalOf(finding));
  const met = new Map<string, number>();
  const listed = findings.map(finding => {
    // Ids `a`, `b`, `a` get the keys `a#1`, `b#1`, `a#2`. Counting runs before the split, so a key
    // is unique across both lists.
    const times = (met.get(finding.id) ?? 0) + 1;
    met.set(finding.id, times);
    return {key: `${finding.id}#${times}`, finding};
  });
  return {
    visible: listed.filter(one => !isHidden(one)),
    hidden: listed.filter(isHidden),
  };
}

export function targetRoute(target: AuditTarget): {
  pathname: RoutePath;
  params: Record<string, string>;
} {
  // There is no default case: with strict null checks, a new screen without a case here fails to
  // compile.
  switch (target.screen) {
    case 'material':
      return {pathname: '/material/[id]', params: {id: target.id}};
    case 'purchase':
      return {
        pathname: '/purchase/new',
        params: {editId: target.id, ...(target.object_id && {objectId: target.object_id})},
      };
    case 'output':
      return {pathname: '/output/new', params: {editId: target.id, objectId: target.object_id}};
    // No record exists to edit, so the form gets only the object and the day, without `editId`.
    case 'forgotten_output':
      return {pathname: '/output/new', params: {objectId: target.object_id, workDate: target.date}};
    case 'payment':
      return {pathname: '/cash/new', params: {editId: target.id}};
    case 'writeoff':
    case 'move':
      return {pathname: `/${target.screen}/new`, params: {editId: target.id}};
    case 'to_warehouse': {
      const qty = qtyToInput(target.qty);
      return {pathname: '/move/new', params: {materialId: target.material_id, to: '', qty}};
    }
    case 'payouts':
      return {pathname: '/team/reports', params: {}};
    case 'object':
      return {pathname: '/object/[id]', params: {id: target.id}};
    case 'object_price':
      return {pathname: '/object/[id]/price', params: {id: target.id}};
  }
}
