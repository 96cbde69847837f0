/*
 * Keeps one answer per account to a survey question and tells the app whether to show it. An
 * account is asked while the server has the survey switched on and no row in source_answers exists
 * for it.
 */
import {z} from 'zod';
import type {Family} from '../frame/family';
import {route} from '../frame/family';
import type {Store} from '../frame/store';

const AnswerSchema = z.object({
  heard: z.string().regex(/^[a-z]{1,16}$/),
  note: z.string().max(100).optional(),
});

/** Where the user heard of the app; a skip is an answer like the others. */
export const sourceSurvey: Family = {
  tables: `
    CREATE TABLE source_answers (
      account_id INTEGER PRIMARY KEY REFERENCES accounts ON DELETE CASCADE,
      heard TEXT NOT NULL,
      note TEXT
    );`,
  routes: [
    route('GET /account/source', {
      access: 'account',
      // With the survey off the reply is false without a query.
      answer: ({store, asksSource, accountId}) => ({
        ask:
          asksSource && !store.get('SELECT 1 FROM source_answers WHERE account_id = ?', accountId),
      }),
    }),
    route('POST /account/source', {
      access: 'account',
      json: AnswerSchema,
      answer({store, accountId}, {heard, note = null}) {
        // account_id is the primary key, so a second answer replaces the first. One sent without a
        // note also clears the earlier note, since note falls back to null.
        store.run('INSERT OR REPLACE INTO source_answers VALUES (?, ?, ?)', accountId, heard, note);
      },
    }),
  ],
};

export function listSourceAnswers(store: Store): {heard: string; note: string | null}[] {
  return store.all('SELECT heard, note FROM source_answers ORDER BY account_id');
}
