import {z} from 'zod';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {saveBrigadeMap} from '#/ledger/crews/brigade-map';
import {saveFormerCrews} from '#/ledger/crews/former-crews';
import type {TeamApi} from '#/server/client/team/team-api';
import {Invite, Member} from '#/server/formats/team/crews';
import {errorText} from '#/sync/pass/failures';
import type {AgreementsApi} from './continued-crews';
import {continueCrews, formerCrews} from './continued-crews';
import type {CrewRow} from './crew-rows';
import {brigadeMapOf, crewRows} from './crew-rows';
import {keepAnswer, lastAnswer} from './last-answers';

const Crews = z.object({members: z.array(Member), invites: z.array(Invite)});

/** The owner's crews as the server has them; objects and records show them from then on. */
export async function loadCrews(
  db: Database,
  api: Pick<TeamApi, 'members' | 'invites'> & AgreementsApi,
  space: string,
  deps: ServiceDeps,
): Promise<readonly CrewRow[]> {
  const [members, invites] = await Promise.all([api.members(space), api.invites(space)]);
  const rows = crewRows(members, invites);
  keepAnswer(db, 'crews', space, {members, invites}, deps);
  saveBrigadeMap(db, brigadeMapOf(rows), deps);
  saveFormerCrews(db, formerCrews(members), deps);
  // The crews are there all the same, and the next load goes on.
  await continueCrews(db, api, space, members, deps).catch((error: unknown) =>
    console.warn('team crews', errorText(error)),
  );
  return rows;
}

/** The crews as they were last loaded. */
export function lastCrews(db: Database, space: string | null) {
  const known = lastAnswer(db, 'crews', space, Crews);
  return known && {...known, rows: crewRows(known.members, known.invites)};
}
