/*
 * Opens an import session, lists the price lists that wait on the server and removes one by its
 * id.
 */
import type {PriceImportContext} from '#/server/formats/price-import';
import {
  ImportPendingSchema,
  ImportSessionSchema,
  PriceImportResultSchema,
} from '#/server/formats/price-import';
import type {Pipeline} from './pipeline';
import {parsed} from './replies';
import {DELETE, GET, postJson, route} from './requests';

/** Price lists that the user sends from a computer. */
export function importCalls({ask, tell}: Pipeline) {
  return {
    importSession: (context: PriceImportContext) =>
      ask(ImportSessionSchema, '/import/session', postJson({context})),

    // The list is checked first, then each entry's `result` by its own schema. One bad entry
    // rejects the whole call: with results `[good, 5]` nothing is returned and the error's `raw`
    // is "5".
    importPending: async () => {
      const {results} = await ask(ImportPendingSchema, '/import/pending', GET);
      return results.map(entry => ({
        ...entry,
        result: parsed(PriceImportResultSchema, entry.result),
      }));
    },

    importConsume: async (id: number) => tell(route`/import/results/${id}`, DELETE),
  };
}
