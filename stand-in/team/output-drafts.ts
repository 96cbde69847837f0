/*
 * Keeps one list of draft summaries for a space, as JSON text in a single row. A PUT replaces the
 * list as a whole, after drafts for objects that the space does not hold are left out. The reader
 * returns the list that was last saved.
 */
import {z} from 'zod';
import type {OutputDraftSummary} from '#/server/formats/team/spaces';
import {AnyUuid, Count} from '#/server/formats/team/values';
import type {Family} from '../frame/family';
import {route} from '../frame/family';
import {readJson} from '../frame/incoming';
import type {Store} from '../frame/store';
import {hasRecord} from './changes';
import {ownSpace} from './spaces';

const DraftSchema = z.object({
  kind: z.enum(['manual', 'voice']),
  object_id: AnyUuid,
  at: z.iso.datetime(),
  works: Count.max(1000),
  total: Count.nullable(),
  started: z.boolean(),
});

const DraftsSchema = z.object({drafts: z.array(DraftSchema).max(200)});

export const outputDrafts: Family = {
  tables: `
    CREATE TABLE output_drafts (
      space_id TEXT PRIMARY KEY REFERENCES spaces ON DELETE CASCADE,
      drafts TEXT NOT NULL
    );`,
  routes: [
    route('PUT /razu/spaces/:space/output-drafts', {
      access: 'account',
      read: incoming => ({space: incoming.params.space, ...readJson(incoming, DraftsSchema)}),
      answer(call, {space, drafts}) {
        const {store} = call;
        const {id} = ownSpace(call, space);
        // A draft whose object has not reached the space yet is dropped, not refused; the phone
        // learns of it through the `skipped` count.
        const saved = drafts.filter(draft => hasRecord(store, id, 'objects', draft.object_id));
        // The space is the primary key, so this overwrites the former list, and an empty list
        // clears it.
        store.run('INSERT OR REPLACE INTO output_drafts VALUES (?, ?)', id, JSON.stringify(saved));
        return {saved: saved.length, skipped: drafts.length - saved.length};
      },
    }),
  ],
};

export function listOutputDrafts(store: Store, space: string): OutputDraftSummary[] {
  // A space that has never sent drafts has no row and reads as an empty list.
  const row = store.get<{drafts: string}>('SELECT * FROM output_drafts WHERE space_id = ?', space);
  return JSON.parse(row?.drafts ?? '[]') as OutputDraftSummary[];
}
