import {appDb, seedDeps} from '#/db/app-db';
import {memberBrigades} from '#/ledger/crews/memberships';
import {applyPresetFromCache} from '#/ledger/trades/onboarding';
import {sharedSessionClient} from '#/server/clients';
import {requestMemberSync} from '#/team/hosts/team-sync';
import {refreshMemberObjects} from '#/team/member/pass/refresh-objects';

export interface Joined {
  /** Those that the member now has in all his crews. */
  count: number;
  /** Those that stand among his own ones since he joined. */
  opened: string[];
}

function openObjects(): string[] {
  const objects = memberBrigades(appDb).flatMap(crew => crew.objects);
  return objects.filter(({active}) => active).map(({id}) => id);
}

export async function joinCrew(code: string): Promise<Joined> {
  const before = openObjects();
  const {team} = sharedSessionClient();
  await team.join(code);
  // He has come to work for somebody: the first start has nothing to ask him.
  applyPresetFromCache(appDb, [], seedDeps);
  // He is in the crew by now: what can't be read yet comes with the next pass.
  const count = await refreshMemberObjects(appDb, team, () => seedDeps.now()).catch(() => 0);
  requestMemberSync();
  return {count, opened: openObjects().filter(id => !before.includes(id))};
}
