/*
 * Lets an owner manage crews: their invites, members, colours, objects, pay rates and material
 * terms. The calls go through the shared team helpers, which take a reply schema, an address and,
 * for changes, a method and body. Rates and terms can be saved for the whole crew or for one
 * object, and the presence of an object id in the request tells the two apart. Colours and the mix
 * of rate modes are checked before a request is made.
 */
import {z} from 'zod';
import {cleanOwnerName, ownerDisplayName} from '#/ledger/crews/owner-name';
import type {MaterialTerms} from '#/ledger/crews/terms';
import type {RateMode} from '#/server/formats/team/crews';
import {
  ChangedCrew,
  Invite,
  MaterialTermsView,
  Member,
  NamedSpace,
  Rate,
  RateHistoryEntry,
  RenamedMember,
  SavedRates,
} from '#/server/formats/team/crews';
import {ColorIndex, Ok} from '#/server/formats/team/values';
import type {TeamCalls} from './team-call';
import {checkedIds, idPath, withQuery} from './team-call';

/**
 * A rate for one type of work. `value` is required even when the mode is "inherit".
 */
export interface RateChange {
  work_type_id: string;
  /** With "inherit" an object follows the crew's general rate. */
  mode: RateMode | 'inherit';
  value: number;
}

/**
 * Parsing with this raises an error on a colour outside `ColorIndex`, so a bad one is never sent.
 */
const Recolored = z.object({color: ColorIndex});

const ofMember = (space: string, member: string) => idPath`/razu/spaces/${space}/members/${member}`;
const ofInvite = (space: string, invite: string) => idPath`/razu/spaces/${space}/invites/${invite}`;

/** Nothing for a setting of the whole crew. */
function objectField(name: string, object: string | null | undefined) {
  // Null and undefined give an empty object, which adds no key when spread. An empty string is
  // still a string and goes to `checkedIds`, so it isn't quietly taken for the whole crew.
  return typeof object === 'string' ? checkedIds({[name]: object}) : {};
}

/** The owner's crews, their invites, and the name under which they know him. */
export function crewCalls({call, list}: TeamCalls) {
  return {
    ownerName: async (space: string) => {
      // `partial` makes `owner_name` optional, so a space listed without it still passes the
      // schema.
      const spaces = await list('spaces', NamedSpace.partial({owner_name: true}), '/razu/spaces');
      // The comparison uses the id as `checkedIds` returns it. This runs once per listed space, so
      // with an empty list the id isn't checked and the result is null.
      const own = spaces.find(({id}) => id === checkedIds({space}).space);
      if (!own) return null;
      // Only a missing field falls back to a name derived from the space's own. A null that the
      // server sends is returned as it is.
      return own.owner_name === undefined ? ownerDisplayName(own.name) : own.owner_name;
    },

    setOwnerName: async (space: string, name: string) => {
      const body = {name: cleanOwnerName(name)};
      return call(NamedSpace, idPath`/razu/spaces/${space}`, 'PATCH', body);
    },

    members: async (space: string) =>
      list('members', Member, idPath`/razu/spaces/${space}/members`),
    invites: async (space: string) =>
      list('invites', Invite, idPath`/razu/spaces/${space}/invites`),

    /** The caller makes the id, so that a repeat names the same invite. */
    invite: async (
      space: string,
      id: string,
      objects: readonly string[],
      name?: string | null,
      color: number | null = null,
    ) =>
      call(Invite, idPath`/razu/spaces/${space}/invites`, 'POST', {
        ...checkedIds({id}),
        objects,
        name: name || undefined,
        color: color ?? undefined,
      }),

    revokeInvite: async (space: string, invite: string) =>
      call(Ok, `${ofInvite(space, invite)}/revoke`, 'POST'),
    renameInvite: async (space: string, invite: string, name: string) =>
      call(ChangedCrew, ofInvite(space, invite), 'PATCH', {name}),
    recolorInvite: async (space: string, invite: string, color: number) =>
      call(ChangedCrew, ofInvite(space, invite), 'PATCH', Recolored.parse({color})),

    recolor: async (space: string, member: string, color: number) =>
      call(ChangedCrew, ofMember(space, member), 'PATCH', Recolored.parse({color})),
    rename: async (space: string, member: string, name: string) =>
      call(RenamedMember, ofMember(space, member), 'PATCH', {name}),
    // Sends the whole list of objects, not a difference, so pass those that should stay as well.
    scope: async (space: string, member: string, objects: readonly string[]) =>
      call(Ok, `${ofMember(space, member)}/objects`, 'PUT', {objects}),
    revoke: async (space: string, member: string) =>
      call(Ok, `${ofMember(space, member)}/revoke`, 'POST'),
  };
}

/** What a crew is paid and who bears its material: in general, or on one object. */
export function rateCalls({call, rows}: TeamCalls) {
  return {
    rates: async (space: string, member: string, object?: string | null) => {
      // In the query the key is `object`, while in the bodies of the saving calls it is
      // `object_id`.
      const path = `${ofMember(space, member)}/rates`;
      return rows('rates', Rate, withQuery(path, objectField('object', object)));
    },

    saveRates: async (
      space: string,
      member: string,
      rates: readonly RateChange[],
      object?: string | null,
    ) => {
      // "Inherit" points from an object to the crew's general rate, so the general rate itself has
      // nothing to inherit. One such entry among many refuses the whole set before anything is
      // sent: without an object, a fixed rate plus an "inherit" saves neither.
      if (!object && rates.some(rate => rate.mode === 'inherit')) {
        throw new Error('«Как у бригады» - только для объекта');
      }
      const body = {...objectField('object_id', object), rates};
      return call(SavedRates, `${ofMember(space, member)}/rates`, 'PUT', body);
    },

    rateHistory: async (
      space: string,
      member: string,
      workType?: string | null,
      object?: string | null,
    ) => {
      const path = `${ofMember(space, member)}/rates/history`;
      // Both filters are optional and go to `withQuery` as given, without `objectField`.
      return rows('history', RateHistoryEntry, withQuery(path, {work_type: workType, object}));
    },

    materialTerms: async (space: string, member: string) =>
      call(MaterialTermsView, `${ofMember(space, member)}/material-terms`),

    saveMaterialTerms: async (
      space: string,
      member: string,
      mode: MaterialTerms | 'inherit',
      object?: string | null,
    ) => {
      // Without an object the body is just the mode, which makes it a setting of the whole crew.
      const body = {mode, ...objectField('object_id', object)};
      return call(MaterialTermsView, `${ofMember(space, member)}/material-terms`, 'PUT', body);
    },
  };
}
