import type {Database} from '#/db/database';
import type {Money} from '#/domain';
import {kopecks, sumKopecks} from '#/domain';
import {isBrigadeObject} from '#/ledger/crews/links';
import {writeoffOwnCosts} from '#/ledger/crews/own-material';
import type {UsedMaterial} from '#/ledger/money/used-material';
import {usedMaterial} from '#/ledger/money/used-material';

export const objectMaterialCost = (db: Database, objectId: string) =>
  usedMaterial(db, {object_id: objectId});

/** What parts the material in a crew member's margin from what he has written off, by his owner's terms. */
export interface OwnersShare {
  /** Written off at the owner's expense. */
  covered: Money;
  /** Purchases that the owner has paid back: they are in the revenue, too. */
  repaid: Money;
}

/** `total` is the material in the margin. None on the user's own object. */
export function ownersShare(
  db: Database,
  objectId: string,
  lines: readonly UsedMaterial[],
  total: Money,
): OwnersShare | null {
  if (!isBrigadeObject(db, objectId)) return null;
  const own = writeoffOwnCosts(db, [objectId]).get(objectId) ?? 0;
  const costOf = (reusable: boolean) =>
    sumKopecks(lines.filter(line => line.reusable === reusable).map(({cost}) => cost));
  return {
    covered: kopecks(costOf(false) - own),
    repaid: kopecks(total - own - costOf(true)),
  };
}
