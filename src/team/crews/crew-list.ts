import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {saveBrigadeMap} from '#/ledger/crews/brigade-map';
import {saveFormerCrews} from '#/ledger/crews/former-crews';
import type {TeamApi} from '#/server/client/team/team-api';
import {errorText} from '#/sync/pass/failures';
import type {AgreementsApi} from './continued-crews';
import {continueCrews, formerCrews} from './continued-crews';
import type {CrewRow} from './crew-rows';
import {brigadeMapOf, crewRows} from './crew-rows';

/** The owner's crews as the server has them; objects and records show them from then on. */
export async function loadCrews(
  db: Database,
  api: Pick<TeamApi, 'members' | 'invites'> & AgreementsApi,
  space: string,
  deps: ServiceDeps,
): Promise<readonly CrewRow[]> {
  const [members, invites] = await Promise.all([api.members(space), api.invites(space)]);
  const rows = crewRows(members, invites);
  saveBrigadeMap(db, brigadeMapOf(rows), deps);
  saveFormerCrews(db, formerCrews(members), deps);
  // The crews are there all the same, and the next load goes on.
  await continueCrews(db, api, space, members, deps).catch((error: unknown) =>
    console.warn('team crews', errorText(error)),
  );
  return rows;
}
