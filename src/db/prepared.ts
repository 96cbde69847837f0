import type {Database} from './database';

/**
 * A query with placeholders that is put together once for a database and all its transactions.
 * For those on the way of every save: building a small query takes several times as long as running it.
 */
export function prepared<Query>(
  build: (db: Database) => {prepare(): Query},
): (db: Database) => Query {
  const built = new WeakMap<object, Query>();
  return db => {
    const {session} = db as unknown as {session: object};
    if (!built.has(session)) built.set(session, build(db).prepare());
    return built.get(session)!;
  };
}
