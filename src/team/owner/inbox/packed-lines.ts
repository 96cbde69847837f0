import type {Database} from '#/db/database';
import {reserveOfPerson} from '#/ledger/crews/reserve';
import {packDoubts} from '#/recognition/pack-doubts';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {chosenCard} from '#/team/owner/apply/known-choices';
import type {MaterialChoices} from '#/team/owner/apply/material-choice';
import {cardsOfLines, countedBy} from '#/team/owner/apply/material-choice';
import {materialLines, termsOf} from '#/team/owner/apply/request-terms';

/** What a crew has used that it may have counted in sacks, by the keys of the lines: its phone seldom knows their size. */
export function packedLines(db: Database, request: OwnerRequest, choices: MaterialChoices = {}) {
  const {kind, status, member_id, object_id} = request;
  if (kind === 'purchase' || status !== 'pending') return new Map<number, never>();
  const cardOf = cardsOfLines(db, member_id);
  // Its own material leaves the owner's stock alone.
  const isOwners = termsOf(request).terms !== 'member';
  const lines = materialLines(request).filter(({given}) => isOwners || given);
  return new Map(
    lines.flatMap(line => {
      const material_id = chosenCard(choices, line.key) ?? cardOf(line);
      if (!material_id) return [];
      const used = {material_id, qty: countedBy(db, material_id, line)};
      const held = object_id && reserveOfPerson(db, object_id, material_id, member_id);
      const available = line.given && held ? held.own + held.customer : Infinity;
      const [doubt] = packDoubts(db, [used], available);
      return doubt ? [[line.key, doubt] as const] : [];
    }),
  );
}
