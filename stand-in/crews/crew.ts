import {z} from 'zod';
import {AnyUuid, ColorIndex} from '#/server/formats/team/values';
import type {Call} from '../frame/family';
import {Refusal} from '../frame/refusal';
import type {Store} from '../frame/store';
import {ownSpace} from '../team/spaces';
import type {OwnerObject} from './owner-books';
import {OwnerBooks} from './owner-books';

/** One membership of an account in a space. Whoever joins again is another crew. */
export interface Crew {
  id: string;
  space_id: string;
  account_id: number;
  name: string | null;
  color: number | null;
  /** They need not have been pushed yet. */
  objects: string[];
  revoked_at: string | null;
}

const NAME_MAX = 200;

const CrewName = z
  .string()
  .trim()
  .refine(
    name => name.length <= NAME_MAX && !/\p{Cc}/u.test(name),
    `Название бригады: одна строка до ${NAME_MAX} символов`,
  )
  .transform(name => name || null);

export const CrewObjects = z.array(AnyUuid).transform(ids => [...new Set(ids)]);

/** What is left out stays as it is. */
export const CrewLook = z.object({name: CrewName.optional(), color: ColorIndex.optional()});

/** In order of joining. */
export function crewsWith(
  store: Store,
  column: 'id' | 'space_id' | 'account_id',
  value: string | number,
): Crew[] {
  const sql = `SELECT * FROM crews WHERE ${column} = ? ORDER BY rowid`;
  return store
    .all<Omit<Crew, 'objects'> & {objects: string}>(sql, value)
    .map(row => ({...row, objects: JSON.parse(row.objects) as string[]}));
}

export function saveCrew(store: Store, crew: Crew): void {
  store.run(
    `INSERT INTO crews VALUES (?, ?, ?, ?, ?, ?, ?) ON CONFLICT (id) DO UPDATE
      SET (name, color, objects, revoked_at) =
        (excluded.name, excluded.color, excluded.objects, excluded.revoked_at)`,
    crew.id,
    crew.space_id,
    crew.account_id,
    crew.name,
    crew.color,
    JSON.stringify(crew.objects),
    crew.revoked_at,
  );
  for (const object of crew.objects) {
    store.run('INSERT OR IGNORE INTO crew_objects_ever VALUES (?, ?)', crew.id, object);
  }
}

/** Now or at any time before. */
export function hasHadObject(store: Store, member: string, object: string): boolean {
  const sql = 'SELECT 1 FROM crew_objects_ever WHERE member_id = ? AND object_id = ?';
  return store.get(sql, member, object) !== undefined;
}

export function isLive(crew: Crew): boolean {
  return crew.revoked_at === null;
}

/** The owner's door: the crew that a path of his names, a revoked one too. */
export function ownCrew(call: Call<'account'>, member = call.params.member): Crew {
  const crews = crewsWith(call.store, 'space_id', ownSpace(call, call.params.space).id);
  const crew = crews.find(({id}) => id === member);
  if (!crew) throw new Refusal(404, 'Бригада не найдена');
  return crew;
}

export function memberships({store, accountId}: Call<'account'>): Crew[] {
  return crewsWith(store, 'account_id', accountId).filter(isLive);
}

function liveCrew(call: Call<'account'>, space = call.params.space): Crew | undefined {
  return memberships(call).find(({space_id}) => space_id === space);
}

export function isMember(call: Call<'account'>, space: string): boolean {
  return liveCrew(call, space) !== undefined;
}

/** The member's door: his live membership in the space that a path names. */
export function membership(call: Call<'account'>): Crew {
  const crew = liveCrew(call);
  if (!crew) throw new Refusal(403, 'Нет доступа к бригаде');
  return crew;
}

export function visibleObjects(store: Store, crew: Crew): OwnerObject[] {
  const books = new OwnerBooks(store, crew.space_id);
  return crew.objects.flatMap(id => books.liveObject(id) ?? []);
}

/** One that the crew may not see is refused like one that never was. */
export function visibleObject(store: Store, crew: Crew, id: string | undefined): OwnerObject {
  const object = visibleObjects(store, crew).find(object => object.id === id);
  if (!object) throw new Refusal(404, 'Объект не найден');
  return object;
}
