import {sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {NO_INTRO, reportIntro} from '#/reports/records/intro';
import {deleteDraft} from '#/reports/records/records';

/**
 * Two devices had a draft of the same days, and one of them has been sent: nothing else can be billed for these. The
 * other goes, unless something was typed in it, or material taken for it. Capture must be on.
 */
export function dropBilledDrafts(tx: Database, deps: ServiceDeps): void {
  const drafts = tx.values<[string]>(sql`
    SELECT id FROM reports draft
    WHERE deleted_at IS NULL AND sent_at IS NULL AND EXISTS (
        SELECT 1 FROM reports sent
        WHERE sent.object_id = draft.object_id AND sent.deleted_at IS NULL AND sent.sent_at IS NOT NULL
          AND sent.period_from <= draft.period_from AND sent.period_to >= draft.period_to)
      AND NOT EXISTS (
        SELECT 1 FROM report_lines
        WHERE report_id = draft.id AND deleted_at IS NULL AND (is_adjusted OR is_stock))`);
  for (const [id] of drafts) if (reportIntro(tx, id) === NO_INTRO) deleteDraft(tx, id, deps);
}
