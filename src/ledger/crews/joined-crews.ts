import {z} from 'zod';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {teamState} from '#/db/schema/team';
import {getJsonSetting, setIfChanged} from '#/db/settings';

export const JOINED_CREWS_SETTING = 'razu_member_crews';

const Crew = z.object({
  space: z.string(),
  space_name: z.string(),
  brigade: z.string().nullable(),
  color: z.number().nullable(),
  member_id: z.string().nullable(),
});

const Stored = z.object({account: z.number(), crews: z.array(Crew)});

/** A crew of another owner to which the user belongs, whether or not an object is open to him. */
export type JoinedCrew = z.infer<typeof Crew>;

/** The account for which the server last listed the shared objects. */
export function memberAccount(db: Database): number | null {
  return db.select({account: teamState.member_account}).from(teamState).get()?.account ?? null;
}

/** As the server last told; none while it has not confirmed the account. */
export function joinedCrews(db: Database): JoinedCrew[] {
  const stored = Stored.safeParse(getJsonSetting(db, JOINED_CREWS_SETTING)).data;
  return stored?.account === memberAccount(db) ? stored.crews : [];
}

export function storeJoinedCrews(
  db: Database,
  account: number,
  crews: readonly JoinedCrew[],
  deps: ServiceDeps,
): void {
  setIfChanged(db, JOINED_CREWS_SETTING, JSON.stringify({account, crews}), deps);
}
