/*
 * Keeps the crews of a space and lets its owner list them, change their look, set their objects
 * and revoke them. The changing routes load the crew through ownCrew, lay the new fields over it
 * and store it whole with saveCrew. Revoking only stamps revoked_at, so the row stays and still
 * has an id for its requests to refer to.
 */
import {z} from 'zod';
import type {Member} from '#/server/formats/team/crews';
import type {Family} from '../frame/family';
import {route} from '../frame/family';
import type {Services} from '../frame/services';
import type {Store} from '../frame/store';
import {ownSpace} from '../team/spaces';
import type {Crew} from './crew';
import {CrewLook, CrewObjects, crewsWith, isLive, ownCrew, saveCrew} from './crew';
import {waitingCount} from './requests';

/**
 * The partial unique index allows one live crew per account and space. Revoked rows are outside
 * it, so the same account can get a new crew there later.
 */
export const members: Family = {
  // No cascade from the member's account: what a crew has sent stays with the owner.
  tables: `
    CREATE TABLE crews (
      id TEXT PRIMARY KEY,
      space_id TEXT NOT NULL REFERENCES spaces ON DELETE CASCADE,
      account_id INTEGER NOT NULL,
      name TEXT,
      color INTEGER,
      objects TEXT NOT NULL,
      revoked_at TEXT
    );
    CREATE UNIQUE INDEX crews_live ON crews (account_id, space_id) WHERE revoked_at IS NULL;
    CREATE TABLE crew_objects_ever (
      member_id TEXT NOT NULL REFERENCES crews ON DELETE CASCADE,
      object_id TEXT NOT NULL,
      PRIMARY KEY (member_id, object_id)
    );`,
  routes: [
    route('GET /razu/spaces/:space/members', {
      access: 'account',
      answer(call) {
        const crews = crewsWith(call.store, 'space_id', ownSpace(call, call.params.space).id);
        return {members: crews.map(crew => memberView(call.store, crew))};
      },
    }),
    route('PATCH /razu/spaces/:space/members/:member', {
      access: 'account',
      json: CrewLook,
      answer(call, body) {
        const crew = {...ownCrew(call), ...body};
        saveCrew(call.store, crew);
        return {id: crew.id, name: crew.name ?? '', color: crew.color};
      },
    }),
    route('PUT /razu/spaces/:space/members/:member/objects', {
      access: 'account',
      json: z.object({objects: CrewObjects}),
      answer(call, body) {
        saveCrew(call.store, {...ownCrew(call), ...body});
        return {ok: true};
      },
    }),
    route('POST /razu/spaces/:space/members/:member/revoke', {
      access: 'account',
      answer(call) {
        revoke(call, ownCrew(call));
        return {ok: true};
      },
    }),
  ],
  // The crews table has no foreign key to accounts, so this call is what ends a removed account's
  // crews; their rows remain.
  forgetAccount(services, accountId) {
    for (const crew of crewsWith(services.store, 'account_id', accountId)) revoke(services, crew);
  },
};

function revoke({store, clock}: Services, crew: Crew): void {
  // A crew already revoked keeps its first revoked_at, and a repeated revoke still answers ok.
  if (isLive(crew)) saveCrew(store, {...crew, revoked_at: clock.now()});
}

function memberView(store: Store, crew: Crew): Member {
  const {id, account_id, name, color, objects, revoked_at} = crew;
  return {id, account_id, name, color, objects, revoked_at, pending: waitingCount(store, id)};
}
