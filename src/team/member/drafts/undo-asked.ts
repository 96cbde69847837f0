import {eq} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {teamDrafts} from '#/db/schema/team';
import type {MemberRequest} from '#/server/formats/team/requests';
import {readDraft} from './draft-format';
import {changeDraft} from './draft-rows';

/** The server has taken the member's wish to undo an acceptance: his record says so before the next pass. */
export function noteUndoAsked(db: Database, request: MemberRequest, now: string): void {
  const row = db.select().from(teamDrafts).where(eq(teamDrafts.request_id, request.id)).get();
  const draft = row && readDraft(row);
  if (!draft) return;
  const srv = {
    owner_rev: 0,
    ...draft.body.srv,
    unaccept_reason: request.unaccept_reason ?? null,
    unaccept_requested_at: request.unaccept_requested_at ?? now,
    unaccept_answer: null,
    unaccept_note: null,
  };
  changeDraft(db, draft.id, {body: {...draft.body, srv}}, now);
}
