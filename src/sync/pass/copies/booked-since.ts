import {and, asc, eq, gt, inArray, isNull, min, or} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {outputItems, outputs} from '#/db/schema/ledger';
import {llmJobs} from '#/db/schema/records';
import {storedJson} from '#/db/stored-json';
import {parseQty} from '#/domain';
import {consumeJob, jobFiles, liveReceipts} from '#/ledger/jobs/jobs';
import type {VoiceOutputResult} from '#/ledger/jobs/voice-output-result';
import {clearManualDraft, manualDraftObjects, readManualDraft} from '#/ledger/output/output-drafts';
import {isFileNamed, showFile} from '#/sync/files/coming-files';
import type {RunParts} from '#/sync/pass/run-parts';

// What waits in a copy may have been booked after it was made. The records come back from the server, and
// whoever is urged to book them again would have them twice.

/** Once the first pull after a restore has brought them. */
export async function finishBooked({store, files}: RunParts): Promise<void> {
  const {db, deps} = store;
  for (const job of liveReceipts(db)) {
    for (const uri of jobFiles(job)) {
      const file = await files.sentAs(uri, store);
      if (!file || !isFileNamed(db, file.id)) continue;
      store.rememberFile(file.id, uri, file.sha256);
      store.tx(tx => {
        showFile(tx, file.id, uri);
        consumeJob(tx, job.id, deps);
      });
      break;
    }
  }
  store.tx(tx => {
    finishDictations(tx, deps);
    for (const id of manualDraftObjects(tx)) if (isBooked(tx, id)) clearManualDraft(tx, id, deps);
  });
}

function toldIn(result: string | null): {transcript: string; works: number} {
  const {transcript = '', items = []} = (storedJson(result) ?? {}) as Partial<VoiceOutputResult>;
  return {transcript, works: items.length || 1};
}

/**
 * The same may have been said twice, so each line in the books answers for one dictation only. What is left of one, as
 * for another day, waits on.
 */
function finishDictations(tx: Database, deps: ServiceDeps): void {
  const isDictation = and(eq(llmJobs.kind, 'voice_output'), eq(llmJobs.status, 'done'));
  const [waiting] = tx
    .select({since: min(llmJobs.created_at)})
    .from(llmJobs)
    .where(and(isDictation, isNull(llmJobs.deleted_at)))
    .all();
  if (!waiting?.since) return;
  const jobs = tx
    .select()
    .from(llmJobs)
    .where(and(isDictation, or(isNull(llmJobs.deleted_at), gt(llmJobs.deleted_at, waiting.since))))
    .orderBy(asc(llmJobs.created_at))
    .all()
    .map(job => ({...job, ...toldIn(job.result_json)}));
  for (const {id, transcript, works, created_at} of jobs.filter(job => job.deleted_at === null)) {
    const since = and(isNull(outputs.deleted_at), gt(outputs.created_at, created_at));
    const booked = transcript
      ? tx
          .select({id: outputItems.id})
          .from(outputs)
          .innerJoin(outputItems, eq(outputItems.output_id, outputs.id))
          .where(and(eq(outputs.transcript, transcript), since, isNull(outputItems.deleted_at)))
          .all()
      : [];
    const others = jobs.filter(
      job => job.transcript === transcript && job.deleted_at && job.deleted_at > created_at,
    );
    if (booked.length < works * (others.length + 1)) continue;
    consumeJob(tx, id, deps);
    jobs.find(job => job.id === id)!.deleted_at = deps.now();
  }
}

/** Whether work was entered since that is just what the draft says. */
function isBooked(tx: Database, objectId: string): boolean {
  const {qty, saved_at} = readManualDraft(tx, objectId)!;
  const typed = Object.entries(qty).flatMap(([line, text]) => {
    const figure = parseQty(text);
    return figure === null ? [] : [`${line} ${figure}`];
  });
  if (typed.length === 0) return false;
  const since = tx
    .select({id: outputs.id})
    .from(outputs)
    .where(
      and(
        eq(outputs.object_id, objectId),
        isNull(outputs.deleted_at),
        gt(outputs.created_at, saved_at),
      ),
    );
  const worked = tx
    .select({output: outputItems.output_id, line: outputItems.object_work_id, qty: outputItems.qty})
    .from(outputItems)
    .where(and(inArray(outputItems.output_id, since), isNull(outputItems.deleted_at)))
    .all();
  return worked.some(({output}) => {
    const lines = worked
      .filter(item => item.output === output)
      .map(item => `${item.line} ${item.qty}`);
    return lines.sort().join() === [...typed].sort().join();
  });
}
