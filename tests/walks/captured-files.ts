/*
 * Compares the stored recordings and receipts with the database in both directions, polling
 * because files may settle after the last step.
 */
import type {Page} from '@playwright/test';
import {expect} from '@playwright/test';

/** For `test.afterEach`: the recordings and receipts are just those that purchases and jobs name, also jobs in the trash. */
export async function expectOnlyNamedFiles({page}: {page: Page}): Promise<void> {
  await expect.poll(() => page.evaluate(compareFiles)).toEqual({stray: [], missing: []});
}

/**
 * Runs inside the page, so it can use nothing from this module's scope.
 */
function compareFiles() {
  const {documents, listFiles} = app.files;
  const folders = ['voice', 'receipts'].map(name => `${documents}${name}/`);
  const kept = folders.flatMap(folder => listFiles(folder));
  // Photos kept in other folders are dropped by the prefix check, or they would count as missing,
  // since only the two folders are listed.
  const named = app.expoDb
    .getAllSync<{uri: string | null}>(
      `WITH jobs AS (SELECT * FROM llm_jobs
         WHERE deleted_at IS NULL OR id IN (SELECT record_id FROM trash WHERE restored_at IS NULL))
       SELECT payload_uri AS uri FROM jobs
       UNION SELECT value FROM jobs, json_each(context_json, '$.extra_uris')
       UNION SELECT uri FROM purchase_photos`,
    )
    .flatMap(({uri}) => (uri && folders.some(folder => uri.startsWith(folder)) ? uri : []));
  return {
    stray: kept.filter(uri => !named.includes(uri)),
    missing: named.filter(uri => !kept.includes(uri)),
  };
}
