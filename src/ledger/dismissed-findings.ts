import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {jsonList} from '#/db/json-list';
import {getSetting, setJsonSetting} from '#/db/settings';
import type {AuditFinding, Money, RepeatedEntry} from '#/domain';
import {dayFrom, groupBy, repeatedId} from '#/domain';
import {DAYS_APART} from './buying/booked-before';
import {repeatedEntries} from './money/repeated';

const SETTING = 'audit_dismissed';
const MOST_DISMISSED = 200;

const PRICES = 'accepted_prices';
const MOST_PRICES = 500;

/** What the books keep of a finding that the user has called a false alarm. */
export function dismissalOf({id, amount}: Pick<AuditFinding, 'id' | 'amount'>): string {
  return amount === undefined ? id : `${id}=${amount}`;
}

/** All that is hidden with the finding. */
export const dismissalsOf = (finding: AuditFinding): string[] => [
  dismissalOf(finding),
  ...(finding.later ?? []),
];

/** The latest last. */
export function readDismissed(db: Database): string[] {
  return jsonList(getSetting(db, SETTING)).filter(id => typeof id === 'string');
}

/** Without those that the user has said were really entered so often. */
export function withoutAccepted(
  db: Database,
  entries: readonly RepeatedEntry[],
): readonly RepeatedEntry[] {
  const accepted = entries.length > 0 ? readDismissed(db) : [];
  return entries.filter(entry => !accepted.includes(repeatedId(entry)));
}

function dismissedBut(db: Database, dismissal: string): string[] {
  return readDismissed(db).filter(known => known !== dismissal);
}

export function hideFinding(db: Database, dismissal: string, deps: ServiceDeps): void {
  const dismissed = [...dismissedBut(db, dismissal), dismissal].slice(-MOST_DISMISSED);
  setJsonSetting(db, SETTING, dismissed, deps);
}

const acceptedIds = (db: Database): string[] =>
  jsonList(getSetting(db, PRICES)).filter(id => typeof id === 'string');

/** For whoever has said, when he was asked, that the material costs now the one, now the other. */
export function acceptPrices(
  db: Database,
  prices: readonly {material_id: string; price: Money}[],
  deps: ServiceDeps,
): void {
  const said = prices.map(({material_id, price}) => `${material_id}=${price}`);
  const accepted = new Set([...acceptedIds(db), ...said]);
  setJsonSetting(db, PRICES, [...accepted].slice(-MOST_PRICES), deps);
}

export function acceptedPrices(db: Database): Map<string, Money[]> {
  const accepted = acceptedIds(db).map(id => id.split('=') as [string, string]);
  const byMaterial = groupBy(accepted, ([material]) => material);
  return new Map([...byMaterial].map(([id, ones]) => [id, ones.map(([, price]) => Number(price))]));
}

/** For whoever has said, when he was asked, that the same was really entered once more. */
export function acceptRepeated(
  db: Database,
  {date, object_id, amount, crew}: Pick<RepeatedEntry, 'date' | 'object_id' | 'amount' | 'crew'>,
  deps: ServiceDeps,
): void {
  for (const entry of repeatedEntries(db, dayFrom(date, -DAYS_APART))) {
    const isOfDay = [entry.date, entry.firstDate].includes(date);
    const isSame = isOfDay && entry.amount === amount && entry.crew === crew;
    const isThere = [entry.object_id, entry.alsoOn].includes(object_id);
    if (isSame && isThere) hideFinding(db, repeatedId(entry), deps);
  }
}

export function restoreFinding(db: Database, dismissal: string, deps: ServiceDeps): void {
  setJsonSetting(db, SETTING, dismissedBut(db, dismissal), deps);
}
