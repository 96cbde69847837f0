import type {KeloClient} from '#/server/client/kelo-client';

/** Whether the account has books on the server, or belongs to somebody's crew. */
export async function hasWorked({
  razu,
  team,
}: {
  razu: Pick<KeloClient['razu'], 'spaces'>;
  team: Pick<KeloClient['team'], 'sharedSpaces'>;
}): Promise<boolean> {
  if ((await razu.spaces()).length > 0) return true;
  return (await team.sharedSpaces()).spaces.length > 0;
}
