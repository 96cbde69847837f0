/*
 * Keeps the invites by which an owner lets crews into a space, and turns a typed code into a crew.
 * An owner's routes list, issue, change and revoke invites, after ownSpace has resolved the space
 * in the path; joining needs just an account and the code. An invite is open until it is joined,
 * revoked or expired. That state is not stored but worked out by isOpen from the row and the
 * clock, and the limit on crews, the list and join all rely on it.
 */
import {z} from 'zod';
import type {Invite} from '#/server/formats/team/crews';
import {AnyUuid} from '#/server/formats/team/values';
import {uuid5} from '#/sync/name-ids';
import type {Call, Family} from '../frame/family';
import {route} from '../frame/family';
import {Refusal} from '../frame/refusal';
import {randomText} from '../frame/secrets';
import type {Services} from '../frame/services';
import {secondsFromNow} from '../frame/services';
import type {Store} from '../frame/store';
import {ownSpace, spaceWithId} from '../team/spaces';
import {CrewLook, CrewObjects, crewsWith, isLive, memberships, saveCrew} from './crew';

/**
 * Live crews and open invites count together, so invites already sent can not lead to a fourth
 * crew.
 */
const MOST_CREWS = 3;
const LIFE_SECONDS = 72 * 60 * 60;
/**
 * 32 signs, without 0, 1, 8 and 9. Twelve of them give 2^60 possible codes.
 */
const CODE_ALPHABET = 'ABCDEFGHIJKLMNOPQRSTUVWXYZ234567';

/**
 * `id` comes from the client and is unique within its space only, while `code` is unique across
 * spaces, which is why updates can go by the code alone. `objects` is a JSON array as text.
 */
interface Row {
  space_id: string;
  id: string;
  code: string;
  name: string | null;
  color: number | null;
  objects: string;
  expires_at: string;
  revoked_at: string | null;
  /** The crew that it has become. */
  member_id: string | null;
}

const NewInvite = CrewLook.extend({id: AnyUuid, objects: CrewObjects});

export const invites: Family = {
  tables: `
    CREATE TABLE crew_invites (
      space_id TEXT NOT NULL REFERENCES spaces ON DELETE CASCADE,
      id TEXT NOT NULL,
      code TEXT NOT NULL UNIQUE,
      name TEXT,
      color INTEGER,
      objects TEXT NOT NULL,
      expires_at TEXT NOT NULL,
      revoked_at TEXT,
      member_id TEXT,
      PRIMARY KEY (space_id, id)
    );`,
  routes: [
    route('GET /razu/spaces/:space/invites', {
      access: 'account',
      answer: call => ({
        invites: openInvites(call, ownSpace(call, call.params.space).id).map(inviteView),
      }),
    }),
    route('POST /razu/spaces/:space/invites', {
      access: 'account',
      json: NewInvite,
      answer(call, body) {
        const space = ownSpace(call, call.params.space).id;
        // A repeated id gets its stored row, whatever the body says and even if the invite is no
        // longer open. Just a new id reaches issue and its limit.
        return inviteView(findInvite(call.store, space, body.id) ?? issue(call, space, body));
      },
    }),
    route('PATCH /razu/spaces/:space/invites/:invite', {
      access: 'account',
      json: CrewLook,
      answer(call, body) {
        // A field left out of the body keeps its stored value, so a rename does not wipe the
        // colour although the update writes both.
        const invite = {...unusedInvite(call), ...body};
        const sql = 'UPDATE crew_invites SET name = ?, color = ? WHERE code = ?';
        call.store.run(sql, invite.name, invite.color, invite.code);
        return inviteView(invite);
      },
    }),
    route('POST /razu/spaces/:space/invites/:invite/revoke', {
      access: 'account',
      answer(call) {
        // coalesce keeps the first time when an invite is revoked again.
        const sql = 'UPDATE crew_invites SET revoked_at = coalesce(revoked_at, ?) WHERE code = ?';
        call.store.run(sql, call.clock.now(), unusedInvite(call).code);
        return {ok: true};
      },
    }),
    route('POST /razu/shared/join', {
      access: 'account',
      json: z.object({code: z.string()}),
      answer: (call, {code}) => ({space: join(call, code), joined: true}),
    }),
  ],
};

function issue(services: Services, space: string, asked: z.infer<typeof NewInvite>): Row {
  const {store, clock} = services;
  // A revoked crew frees its place.
  const crews = crewsWith(store, 'space_id', space).filter(isLive);
  if (crews.length + openInvites(services, space).length >= MOST_CREWS) {
    throw new Refusal(409, 'Бригад уже три. Отключите бригаду или отмените приглашение.');
  }
  // The values go by position and must follow the column order of the table; the two NULLs are
  // `revoked_at` and `member_id`.
  store.run(
    'INSERT INTO crew_invites VALUES (?, ?, ?, ?, ?, ?, ?, NULL, NULL)',
    space,
    asked.id,
    canonical(randomText(CODE_ALPHABET, 12)),
    asked.name ?? null,
    asked.color ?? null,
    JSON.stringify(asked.objects),
    secondsFromNow(clock, LIFE_SECONDS),
  );
  return findInvite(store, space, asked.id)!;
}

/** Gives the space. */
function join(call: Call<'account'>, typed: string): string {
  const {store, accountId} = call;
  const sql = 'SELECT * FROM crew_invites WHERE code = ?';
  const invite = store.get<Row>(sql, canonical(typed));
  const present = memberships(call).find(crew => crew.space_id === invite?.space_id);
  // This has to come before the check for openness: a joined invite is not open, and its own
  // member would get 404 on a repeat.
  if (present && present.id === invite?.member_id) return present.space_id;
  if (!invite || !isOpen(call, invite)) {
    throw new Refusal(404, 'Код не найден или уже не действует');
  }
  const {space_id, name, color} = invite;
  // Asked only once the code is known to be open, so a dead code gives 404 to the owner too.
  if (spaceWithId(store, space_id).account_id === accountId) {
    throw new Refusal(409, 'Это ваше приглашение - отправьте его бригаде');
  }
  if (present) throw new Refusal(409, 'Вы уже в бригаде этого заказчика');

  // A simulation replays from its seed, and much is in the order of ids.
  const id = uuid5(space_id, invite.id);
  const {objects} = inviteView(invite);
  saveCrew(store, {id, space_id, account_id: accountId, name, color, objects, revoked_at: null});
  // Filling `member_id` is what uses the code up.
  store.run('UPDATE crew_invites SET member_id = ? WHERE code = ?', id, invite.code);
  return space_id;
}

function canonical(code: string): string {
  // Case, spaces and dashes do not matter: ' abcdef gh2345' becomes 'ABCDEFGH2345' and then
  // 'ABCDEF-GH2345', the form in which codes are stored.
  const signs = code.toUpperCase().replace(/[\s-]/g, '');
  return `${signs.slice(0, 6)}-${signs.slice(6)}`;
}

function isOpen({clock}: Services, invite: Row): boolean {
  // The times are compared as text, so both must be in one format that sorts by time. At the very
  // moment of `expires_at` the invite is closed.
  return invite.member_id === null && invite.revoked_at === null && clock.now() < invite.expires_at;
}

function openInvites(services: Services, space: string): Row[] {
  // The order by rowid is the order of issue.
  return services.store
    .all<Row>('SELECT * FROM crew_invites WHERE space_id = ? ORDER BY rowid', space)
    .filter(invite => isOpen(services, invite));
}

function findInvite(store: Store, space: string, id: string): Row | undefined {
  return store.get('SELECT * FROM crew_invites WHERE space_id = ? AND id = ?', space, id);
}

/**
 * Refuses an unknown or an accepted invite, but lets a revoked or expired one through, so that
 * revoking can be repeated.
 */
function unusedInvite(call: Call<'account'>): Row {
  const {space, invite: id = ''} = call.params;
  const invite = findInvite(call.store, ownSpace(call, space).id, id);
  if (!invite) throw new Refusal(404, 'Приглашение не найдено');
  if (invite.member_id !== null) throw new Refusal(409, 'Приглашение уже принято');
  return invite;
}

/**
 * Leaves out the space, the revocation and the member, and turns `objects` back into an array.
 */
function inviteView({id, code, objects, expires_at, name, color}: Row): Invite {
  return {id, code, objects: JSON.parse(objects) as string[], expires_at, name, color};
}
