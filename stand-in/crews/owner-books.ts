import type {Entity} from '#/server/formats/team-records';
import type {Store} from '../frame/store';

interface Card {
  name: string;
  unit: string;
}

/** As much of the pushed records as crews have to do with. */
interface Fields {
  objects: {name: string; address: string | null};
  work_types: Card & {default_price: number | null};
  materials: Card;
  object_works: {object_id: string; work_type_id: string; price: number};
  material_stock: {object_id: string | null; material_id: string};
  consumption_norms: {work_type_id: string; material_id: string};
}

type Kind = keyof Fields & Entity;
type Pushed<K extends Kind> = Fields[K] & {id: string; deleted: boolean};

export type OwnerObject = Pushed<'objects'>;
export type PriceLine = Pushed<'object_works'> & {work: Pushed<'work_types'>};

/** What an owner has pushed into his space. None of it goes to a crew as it is. */
export class OwnerBooks {
  constructor(
    private readonly store: Store,
    private readonly space: string,
  ) {}

  /** A deleted one too. */
  find<K extends Kind>(kind: K, id: string): Pushed<K> | undefined {
    return this.select(kind, 'id = ?', id)[0];
  }

  liveObject(id: string): OwnerObject | undefined {
    const object = this.find('objects', id);
    return object?.deleted ? undefined : object;
  }

  /** A removed one too. */
  priceLine(id: string): PriceLine | undefined {
    const line = this.find('object_works', id);
    return line && this.withWork(line)[0];
  }

  /** What the line cost at an earlier moment. */
  priceAt({id, price}: PriceLine, at: string): number {
    const past = this.store.get<{price: number}>(
      `SELECT price FROM space_past_prices
        WHERE space_id = ? AND line_id = ? AND until > ? ORDER BY until LIMIT 1`,
      this.space,
      id,
      at,
    );
    return past?.price ?? price;
  }

  /** The live lines of a live object. */
  priceList(object: string): PriceLine[] {
    if (!this.liveObject(object)) return [];
    return this.naming('object_works', 'object_id', [object]).flatMap(line => this.withWork(line));
  }

  /** Those that the object's stock or the norms of its works name. */
  materialsOf(object: string): Pushed<'materials'>[] {
    const works = this.priceList(object).map(line => line.work_type_id);
    const rows = [
      ...this.naming('material_stock', 'object_id', [object]),
      ...this.naming('consumption_norms', 'work_type_id', works),
    ];
    return [...new Set(rows.map(row => row.material_id))]
      .flatMap(id => this.find('materials', id) ?? [])
      .filter(material => !material.deleted);
  }

  /** A work made for one object has a deleted type, which names its line all the same. */
  private withWork(line: Pushed<'object_works'>): PriceLine[] {
    const work = this.find('work_types', line.work_type_id);
    return work ? [{...line, work}] : [];
  }

  private naming<K extends Kind>(kind: K, field: keyof Fields[K] & string, ids: string[]) {
    const among = `record ->> '$.data.${field}' IN (SELECT value FROM json_each(?))`;
    return this.select(kind, among, JSON.stringify(ids)).filter(row => !row.deleted);
  }

  private select<K extends Kind>(kind: K, condition: string, value: string): Pushed<K>[] {
    const sql = `SELECT record FROM space_records
      WHERE space_id = ? AND entity = ? AND ${condition} ORDER BY id`;
    return this.store.all<{record: string}>(sql, this.space, kind, value).map(({record}) => {
      const {id, deleted, data} = JSON.parse(record) as Pushed<K> & {data: Fields[K]};
      return {...data, id, deleted};
    });
  }
}
