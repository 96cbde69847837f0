import {and, eq} from 'drizzle-orm';
import type {z} from 'zod';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {teamAnswers} from '#/db/schema/team';
import {storedJson} from '#/db/stored-json';
import {localDay} from '#/domain';
import {teamSpace} from '#/sync/capture/state';

type What = 'crews' | 'accounts';

const {what: key, space: ofSpace} = teamAnswers;

/** Also the same answer is news on a new day: the screens name it. */
export function keepAnswer(
  db: Database,
  what: What,
  space: string,
  content: unknown,
  deps: ServiceDeps,
): void {
  // While the server was asked, the books may have been replaced.
  if (teamSpace(db) !== space) return;
  const row = {space, day: localDay(deps.now()), answer: JSON.stringify(content)};
  const old = db.select().from(teamAnswers).where(eq(key, what)).get();
  if (old?.space === space && old.day === row.day && old.answer === row.answer) return;
  db.insert(teamAnswers)
    .values({what, ...row})
    .onConflictDoUpdate({target: key, set: row})
    .run();
}

/** What the server has last said to the owner of this space, and on which day. */
export function lastAnswer<T>(
  db: Database,
  what: What,
  space: string | null,
  format: z.ZodType<T>,
): (T & {day: string}) | null {
  if (space === null) return null;
  const row = db
    .select()
    .from(teamAnswers)
    .where(and(eq(key, what), eq(ofSpace, space)))
    .get();
  // An earlier version of the app may have kept it in another form.
  const {data} = format.safeParse(storedJson(row?.answer));
  return row && data ? {...data, day: row.day} : null;
}
