import {isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {materials} from '#/db/schema/ledger';
import {groupBy, namesakeKey} from '#/domain';
import {hiddenBrigadeMaterials} from '#/ledger/crews/links';
import type {ListedMaterial, MaterialCard} from './materials';
import {createMaterial, listMaterials} from './materials';

type Named = Pick<MaterialCard, 'name' | 'unit'>;

/**
 * The live cards among which a name is looked for. What another owner has handed over is his, and meant
 * on his objects alone: bought material of the same name has a card of its own.
 */
export function nameableMaterials(db: Database, objectId: string | null = null): ListedMaterial[] {
  const hidden = hiddenBrigadeMaterials(db, objectId);
  return listMaterials(db).filter(({id}) => !hidden.has(id));
}

/**
 * Which of the user's own cards a name means, where nobody looks at the match. The cards are read at
 * the first need. `written` gives a card's name and unit as they stand where the names come from.
 */
export function cardsByName(db: Database, written: (card: Named) => Named = card => card) {
  const keyOf = (card: Named) => namesakeKey(written(card));
  const read = () => {
    const hidden = hiddenBrigadeMaterials(db, null);
    const oldestFirst = db
      .select({id: materials.id, name: materials.name, unit: materials.unit})
      .from(materials)
      .where(isNull(materials.deleted_at))
      .orderBy(materials.created_at, materials.id)
      .all()
      .filter(({id}) => !hidden.has(id));
    const groups = groupBy(oldestFirst, keyOf);
    return new Map([...groups].map(([key, cards]) => [key, cards.map(({id}) => id)]));
  };
  let known: Map<string, string[]> | undefined;

  /** The oldest first. */
  function named(card: Named): readonly string[] {
    known ??= read();
    return known.get(keyOf(card)) ?? [];
  }

  function add(card: MaterialCard, deps: ServiceDeps): string {
    const namesakes = named(card);
    const id = createMaterial(db, card, deps);
    known?.set(keyOf(card), [...namesakes, id]);
    return id;
  }

  return {named, add};
}
