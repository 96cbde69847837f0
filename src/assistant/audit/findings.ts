import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {jsonList} from '#/db/json-list';
import {getSetting, setSetting} from '#/db/settings';
import type {AuditFinding, AuditTarget, RepeatedEntry} from '#/domain';
import {repeatedId} from '#/domain';
import {repeatedEntries} from '#/ledger/money/repeated';
import type {RoutePath} from '#/ui/navigation/route-path';

const SETTING = 'audit_dismissed';
const MOST_DISMISSED = 200;

export interface ListedFinding {
  /** Unique in the list, which the finding's id is not. */
  key: string;
  finding: AuditFinding;
}

/** Ids of the findings that the user has called false alarms, the latest last. */
export function readDismissed(db: Database): string[] {
  return jsonList(getSetting(db, SETTING)).filter(id => typeof id === 'string');
}

function dismissedBut(db: Database, findingId: string): string[] {
  return readDismissed(db).filter(id => id !== findingId);
}

export function hideFinding(db: Database, findingId: string, deps: ServiceDeps): void {
  const ids = [...dismissedBut(db, findingId), findingId].slice(-MOST_DISMISSED);
  setSetting(db, SETTING, JSON.stringify(ids), deps);
}

/** For whoever has said, when he was asked, that the same was really entered once more. */
export function acceptRepeated(
  db: Database,
  {date, object_id, amount, crew}: Pick<RepeatedEntry, 'date' | 'object_id' | 'amount' | 'crew'>,
  deps: ServiceDeps,
): void {
  for (const entry of repeatedEntries(db)) {
    const isSame = entry.date === date && entry.amount === amount && entry.crew === crew;
    if (isSame && entry.object_id === object_id) hideFinding(db, repeatedId(entry), deps);
  }
}

export function restoreFinding(db: Database, findingId: string, deps: ServiceDeps): void {
  setSetting(db, SETTING, JSON.stringify(dismissedBut(db, findingId)), deps);
}

export function splitFindings(
  findings: readonly AuditFinding[],
  dismissed: readonly string[],
): Record<'visible' | 'hidden', ListedFinding[]> {
  const hiddenIds = new Set(dismissed);
  const met = new Map<string, number>();
  const listed = findings.map(finding => {
    const times = (met.get(finding.id) ?? 0) + 1;
    met.set(finding.id, times);
    return {key: `${finding.id}#${times}`, finding};
  });
  return {
    visible: listed.filter(({finding}) => !hiddenIds.has(finding.id)),
    hidden: listed.filter(({finding}) => hiddenIds.has(finding.id)),
  };
}

export function targetRoute(target: AuditTarget): {
  pathname: RoutePath;
  params: Record<string, string>;
} {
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
    case 'forgotten_output':
      return {pathname: '/output/new', params: {objectId: target.object_id, workDate: target.date}};
    case 'payment':
      return {pathname: '/cash/new', params: {editId: target.id}};
    case 'payouts':
      return {pathname: '/team/reports', params: {}};
    case 'object':
      return {pathname: '/object/[id]', params: {id: target.id}};
    case 'object_price':
      return {pathname: '/object/[id]/price', params: {id: target.id}};
  }
}
