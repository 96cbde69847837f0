import type {SQL} from 'drizzle-orm';
import {and, eq, isNull, sql, sum} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import {outputs, purchases, writeoffs} from '#/db/schema/ledger';
import {brigadeLinks} from '#/db/schema/team';
import type {Money, Quantity} from '#/domain';
import {groupBy, kopecks, roundMoney, roundQty, sumKopecks} from '#/domain';
import {recordsAfter} from '#/ledger/past/history';
import type {Place} from '#/ledger/past/records';
import {inOrder, ownOf} from '#/ledger/past/records';
import {fixedTerms, materialTerms} from './terms';

/** What the owner repays costs the member with the report that bills it, all else when it is used. */
type Payer = 'owner' | 'member';

const payerOn = (terms: unknown): Payer =>
  materialTerms(terms) === 'compensate' ? 'owner' : 'member';

const TERMS_OF_USE = fixedTerms(
  sql`iif(${writeoffs.output_id} is null, 'writeoffs', 'outputs')`,
  sql`coalesce(${writeoffs.output_id}, ${writeoffs.id})`,
);

/**
 * What the crew member bears himself of the write-offs on each of these objects that is an owner's. The terms may
 * have changed since he bought the material: then who has paid for it decides.
 */
export function writeoffOwnCosts(
  db: Database,
  objectIds: readonly string[],
  which?: SQL,
): Map<string, Money> {
  const uses = db
    .select({
      object: brigadeLinks.object_id,
      material: writeoffs.material_id,
      terms: brigadeLinks.material_terms,
      fixed: TERMS_OF_USE,
      cost: sum(writeoffs.cost).mapWith(Number),
      ids: sql<string>`group_concat(${writeoffs.id})`,
    })
    .from(writeoffs)
    .innerJoin(brigadeLinks, eq(brigadeLinks.object_id, writeoffs.object_id))
    .leftJoin(outputs, eq(outputs.id, writeoffs.output_id))
    .where(
      and(
        isOneOf(writeoffs.object_id, objectIds),
        isNull(writeoffs.deleted_at),
        isNull(outputs.deleted_at),
        which,
      ),
    )
    .groupBy(brigadeLinks.object_id, writeoffs.material_id, TERMS_OF_USE)
    .all();
  const sources = uses.length > 0 ? sourcesByMaterial(db) : new Map<string, Source[]>();
  const own = new Map<string, Money>();
  for (const {object, material, terms, fixed, cost, ids} of uses) {
    const payer = payerOn(fixed || terms);
    const ofMaterial = sources.get(material) ?? [];
    const borne = ofMaterial.every(source => payerOn(source.terms) === payer)
      ? {owner: 0, member: cost}[payer]
      : borneOf(db, material, ofMaterial, ids.split(','), payer);
    if (borne !== 0) own.set(object, kopecks((own.get(object) ?? 0) + borne));
  }
  return own;
}

/** What has come to owners' objects of one material on the same terms. */
interface Source {
  material: string;
  terms: string;
  /** Of purchases. */
  lines: string | null;
}

/** What came from elsewhere is the member's own: the owner's stays with him. */
function sourcesByMaterial(db: Database): Map<string, Source[]> {
  const fixed = fixedTerms('purchases', purchases.id);
  const {object_id, material_terms} = brigadeLinks;
  const sources = db.all<Source>(sql`
    with bought as materialized (
      select ${purchases.id} as purchase, coalesce(nullif(${fixed}, ''), ${material_terms}) as terms
      from ${brigadeLinks} join ${purchases} on ${purchases.object_id} = ${object_id}
      where ${purchases.deleted_at} is null and not ${purchases.is_customer_supplied}
    )
    select material_id as material, terms, group_concat(id) as lines
    from bought join purchase_items on purchase_id = purchase
    where deleted_at is null group by 1, 2
    union all
    select distinct material_id, 'member', null from stock_moves
    where to_object_id in (select object_id from brigade_links) and deleted_at is null
      and (from_object_id is null or from_object_id not in (select object_id from brigade_links))`);
  return groupBy(sources, source => source.material);
}

/** What the member bears of these write-offs of a material that came on different terms. */
function borneOf(
  db: Database,
  materialId: string,
  sources: readonly Source[],
  writeoffIds: readonly string[],
  /** Pays for what was used before anything lay there. */
  otherwise: Payer,
): Money {
  const repaid = sources.filter(({terms}) => payerOn(terms) === 'owner');
  const repaidLines = new Set(repaid.flatMap(({lines}) => lines?.split(',') ?? []));
  const asked = new Set(writeoffIds);
  const lying = new Map<string, Quantity>();
  const put = (place: Place, payer: Payer, qty: Quantity) => {
    const key = `${payer} ${place}`;
    lying.set(key, roundQty((lying.get(key) ?? 0) + qty));
  };
  const take = (place: Place, payer: Payer, wanted: Quantity) => {
    const taken = Math.min(lying.get(`${payer} ${place}`) ?? 0, wanted);
    put(place, payer, -taken);
    return taken;
  };

  const costs: Money[] = [];
  for (const record of recordsAfter(db, materialId, '').sort(inOrder)) {
    if (record.kind === 'brought' && record.part === 'own') {
      put(record.place, repaidLines.has(record.id) ? 'owner' : 'member', record.qty);
    } else if (record.kind === 'moved') {
      // The owner's stays where it can.
      const own = take(record.from, 'member', record.qty);
      const owners = take(record.from, 'owner', roundQty(record.qty - own));
      put(record.to, 'owner', owners);
      put(record.to, 'member', roundQty(record.qty - owners));
    } else if (record.kind === 'used') {
      // The owner's books, too, take first what he has repaid.
      const qty = ownOf(record);
      const owners = take(record.place, 'owner', qty);
      const own = take(record.place, 'member', roundQty(qty - owners));
      const borne = otherwise === 'owner' ? own : qty - owners;
      if (asked.has(record.id) && qty > 0) costs.push(roundMoney((record.cost * borne) / qty));
    }
  }
  return sumKopecks(costs);
}
