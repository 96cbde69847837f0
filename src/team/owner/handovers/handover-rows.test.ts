/*
 * Checks which handovers wait for the owner, on rows put straight into the table: sent returns and
 * sent gives with a crew's note count, newest first, for one object or for all.
 */
import {expect, it} from 'vitest';
import {teamHandovers} from '#/db/schema/team';
import {openBooks} from '../../../../tests/books/books';
import {handoversNeedingOwner} from './handover-rows';

it('asks for the owner where a crew returns material or never got it', () => {
  const {db} = openBooks();
  const handover = (
    member_id: string,
    day: string,
    values: Partial<typeof teamHandovers.$inferInsert> = {},
  ) => {
    const times = {created_at: `2026-03-${day}`, updated_at: `2026-03-${day}`};
    const place = {space: 'space', object_id: 'site', lines: '[]', status: 'sent'};
    // The overrides are spread last, so they replace the shared object and status. The id repeats
    // the member's name, which is what the expected lists show.
    return {id: member_id, member_id, ...place, ...times, ...values};
  };
  db.insert(teamHandovers)
    .values([
      handover('returns', '01', {kind: 'return'}),
      handover('disputes', '02', {member_note: 'Не привезли'}),
      handover('on its way', '03'),
      handover('settled', '04', {kind: 'return', status: 'received'}),
      handover('elsewhere', '05', {kind: 'return', object_id: 'other'}),
    ])
    .run();
  const waiting = (object?: string) => handoversNeedingOwner(db, object).map(({id}) => id);
  expect(waiting('site')).toEqual(['disputes', 'returns']);
  expect(waiting()).toEqual(['elsewhere', 'disputes', 'returns']);
});
