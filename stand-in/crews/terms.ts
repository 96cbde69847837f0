/*
 * Lets an owner see and set the material terms of a crew, for the crew in general or for one
 * object. Both routes find the crew with ownCrew, and both reply with the same view, so a PUT
 * returns the state after its own change. Reads go through termsOn, which is also exported for
 * other views.
 */
import {z} from 'zod';
import type {MaterialTerms} from '#/ledger/crews/terms';
import {MATERIAL_TERMS} from '#/ledger/crews/terms';
import type {MaterialTermsView} from '#/server/formats/team/crews';
import {AnyUuid} from '#/server/formats/team/values';
import type {Family} from '../frame/family';
import {route} from '../frame/family';
import type {Store} from '../frame/store';
import type {Agreed} from './agreements';
import {agree, inForce, INHERIT_NEEDS_OBJECT} from './agreements';
import type {Crew} from './crew';
import {ownCrew} from './crew';
import {OwnerBooks} from './owner-books';

/**
 * Writes in agree and reads in inForce must name the same subject, or a change would never be
 * found again.
 */
const SUBJECT = 'terms';

/**
 * A lone 'inherit' is refused, since general terms have nothing above them; with an object_id it
 * passes, and the other modes pass either way.
 */
const TermsChange = z
  .object({mode: z.enum([...MATERIAL_TERMS, 'inherit']), object_id: AnyUuid.optional()})
  .refine(({mode, object_id}) => object_id || mode !== 'inherit', INHERIT_NEEDS_OBJECT);

export const terms: Family = {
  routes: [
    route('GET /razu/spaces/:space/members/:member/material-terms', {
      access: 'account',
      answer: call => termsView(call.store, ownCrew(call)),
    }),
    route('PUT /razu/spaces/:space/members/:member/material-terms', {
      access: 'account',
      json: TermsChange,
      answer(call, {mode, object_id: object}) {
        const crew = ownCrew(call);
        // Null stands for 'inherit': it is passed on in place of a mode of its own.
        agree(call, {member: crew.id, subject: SUBJECT, object}, mode === 'inherit' ? null : mode);
        return termsView(call.store, crew);
      },
    }),
  ],
};

export function termsOn(store: Store, member: string, object?: string): Agreed<MaterialTerms> {
  return inForce<MaterialTerms>(store, {member, subject: SUBJECT, object}, 'compensate');
}

/**
 * Looks up the general terms once and then the terms of each of the crew's objects.
 */
function termsView(store: Store, crew: Crew): MaterialTermsView {
  const books = new OwnerBooks(store, crew.space_id);
  const general = termsOn(store, crew.id);
  return {
    enabled: true,
    mode: general.value,
    updated_at: general.updated_at,
    modes: [...MATERIAL_TERMS],
    objects: crew.objects.map(object_id => {
      const {value: mode, source, updated_at} = termsOn(store, crew.id, object_id);
      // An object that the books don't find stays in the list, with a null name.
      const object_name = books.find('objects', object_id)?.name ?? null;
      return {object_id, object_name, mode, source, exception: source === 'object', updated_at};
    }),
  };
}
