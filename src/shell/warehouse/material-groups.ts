import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {membersOf} from '#/db/json-members';
import {getJsonSetting, setJsonSetting} from '#/db/settings';
import type {Money} from '#/domain';
import {formatRub, nearestKopeck} from '#/domain';
import type {ListedMaterial} from '#/ledger/stock/materials';

const SETTING = 'warehouse_groups';
/** From this many materials on, the groups start closed. */
export const COLLAPSE_BY_DEFAULT_FROM = 13;

/** The groups that the user opened or closed himself, by their keys. */
type OpenedGroups = Readonly<Record<string, boolean>>;

export function readOpened(db: Database): OpenedGroups {
  return membersOf(getJsonSetting(db, SETTING), opened => typeof opened === 'boolean');
}

export function saveOpened(db: Database, opened: OpenedGroups, deps: ServiceDeps): void {
  setJsonSetting(db, SETTING, opened, deps);
}

/** Without a choice of the user, the groups of a short list are open, and so is an only one. */
export function isOpened(
  opened: OpenedGroups,
  key: string,
  {materials, groups}: {materials: number; groups: number},
): boolean {
  return opened[key] ?? (materials < COLLAPSE_BY_DEFAULT_FROM || groups === 1);
}

type Valued = Pick<ListedMaterial, 'own_qty' | 'avg_price'>;

/** What the user's own stock cost, in kopecks and not rounded; a shortage is worth nothing. */
export function groupValue(materials: readonly Valued[]): number {
  return materials.reduce(
    (value, {own_qty, avg_price}) => value + Math.max(0, own_qty) * avg_price,
    0,
  );
}

/**
 * Rounded for each material, or the groups wouldn't add up to the whole. Only shown, and so not held to
 * what money can be: no record limits quantity times average.
 */
export function stockValue(materials: readonly Valued[]): Money {
  return materials.reduce((value, material) => value + nearestKopeck(groupValue([material])), 0);
}

export function lowCount(materials: readonly Pick<ListedMaterial, 'is_low'>[]): number {
  return materials.filter(material => material.is_low).length;
}

export function groupSubtitle(
  materials: readonly (Valued & Pick<ListedMaterial, 'is_low'>)[],
): string {
  const low = lowCount(materials);
  return [
    `${materials.length} поз.`,
    formatRub(stockValue(materials)),
    ...(low > 0 ? [`мало ${low}`] : []),
  ].join(' · ');
}
