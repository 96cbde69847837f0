/*
 * Reads and stores the two markup percents of an object, and works out the money that markup adds
 * to recorded work. A percent is checked against its range before it is written, and the
 * calculation takes it back from the same row.
 */
import {eq} from 'drizzle-orm';
import {changeRow} from '#/db/change-row';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {objects} from '#/db/schema/ledger';
import type {Money} from '#/domain';
import {kopecks, markupPrice, MAX_MARKUP_PCT} from '#/domain';

export type MarkupSection = 'work' | 'material';

/** The percents that an object's reports add to work and to material. */
export type ObjectMarkup = Record<MarkupSection, number>;

export function objectMarkup(db: Database, objectId: string): ObjectMarkup {
  const markup = db
    .select({work: objects.markup_works_pct, material: objects.markup_materials_pct})
    .from(objects)
    .where(eq(objects.id, objectId))
    .get();
  // An object that isn't found bills at recorded prices: zero percent on both.
  return markup ?? {work: 0, material: 0};
}

/** What a bill will charge for work beyond the sum at which it was recorded. */
export const markupOnWork = (db: Database, objectId: string, recorded: Money): Money =>
  kopecks(markupPrice(recorded, objectMarkup(db, objectId).work) - recorded);

export function setObjectMarkup(
  db: Database,
  objectId: string,
  section: MarkupSection,
  percent: number,
  deps: ServiceDeps,
): void {
  // Written as a negation so that NaN, which fails both comparisons, is refused too.
  if (!(percent >= 0 && percent <= MAX_MARKUP_PCT)) {
    throw new DomainError(`Наценка - от 0 до ${MAX_MARKUP_PCT} %`);
  }
  // Only the column of the named section goes into the change, so the other percent stays.
  const markup = section === 'work' ? {markup_works_pct: percent} : {markup_materials_pct: percent};
  changeRow(db, objects, objectId, {...markup, updated_at: deps.now()});
}
