import {sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {Quantity} from '#/domain';
import {roundQty} from '#/domain';
import {crewsOfPerson} from '#/ledger/crews/former-crews';
import {recordOrigins} from '#/ledger/crews/origins';
import {givenSummary} from '#/ledger/crews/reserve';
import {cardsByName} from '#/ledger/stock/cards-by-name';

interface Use {
  object_id: string;
  member_id: string;
  /** The day of the work. */
  date: string;
}

interface Line {
  name: string | null;
  unit: string | null;
  qty: Quantity;
}

/**
 * A crew that bears the cost of its material by now first uses up what the owner has repaid before:
 * that lies in his stock. Gives how much of a line it is.
 */
export function repaidRests(db: Database, use: Use) {
  const cards = cardsByName(db);
  const rests = new Map<string, Quantity>();

  return ({name, unit, qty}: Line): {material_id: string | null; qty: Quantity} => {
    const namesakes = name && unit ? cards.named({name, unit}) : [];
    for (const material_id of namesakes) {
      const rest = rests.get(material_id) ?? restOf(db, use, material_id);
      const used = Math.min(rest, qty);
      rests.set(material_id, roundQty(rest - used));
      if (used > 0) return {material_id, qty: used};
    }
    return {material_id: null, qty: 0};
  };
}

/**
 * What the crew has bought by that day, less what it has used of that and what was taken off the object. A
 * new device of the owner books once more what has made no records, and must not take what came since.
 */
function restOf(db: Database, {object_id, member_id, date}: Use, materialId: string): Quantity {
  const lines = db.all<{record: string | null; qty: Quantity}>(sql`
    SELECT p.id AS record, i.qty FROM purchase_items i JOIN purchases p ON p.id = i.purchase_id
    WHERE i.material_id = ${materialId} AND p.object_id = ${object_id}
      AND p.deleted_at IS NULL AND NOT p.is_customer_supplied AND p.doc_date <= ${date}
    UNION ALL SELECT coalesce(output_id, id), -qty FROM writeoffs
    WHERE material_id = ${materialId} AND object_id = ${object_id} AND deleted_at IS NULL
    UNION ALL SELECT NULL, -qty FROM stock_moves
    WHERE material_id = ${materialId} AND from_object_id = ${object_id} AND deleted_at IS NULL
      AND NOT EXISTS (SELECT 1 FROM brigade_given WHERE move_id = stock_moves.id)`);
  const origins = recordOrigins(
    db,
    lines.flatMap(({record}) => record ?? []),
  );
  const crews = crewsOfPerson(db, member_id);
  const isOfCrew = (record: string) => crews.includes(origins.get(record)?.member_id ?? '');
  // Handed-over material is used up apart from what the crew has bought.
  const given = givenSummary(db, {memberId: crews, objectId: object_id})
    .filter(({material_id}) => material_id === materialId)
    .map(({written}) => written);
  const own = lines.filter(({record}) => record === null || isOfCrew(record)).map(({qty}) => qty);
  return Math.max(0, roundQty([...own, ...given].reduce((total, qty) => total + qty, 0)));
}
