import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {dropUnreadJob, enqueueJob, jobContext, listJobs, redirectReceipt} from '#/ledger/jobs/jobs';
import {buildReceiptContext} from '#/recognition/contexts';

/** The photos of one document from its top down, or of packages; a file; a fiscal code. */
export type ReceiptCapture =
  {photos: readonly string[]; mode?: 'package'} | {pdf: string} | {qr: string};

/** `objectId` is where the material goes, null for the warehouse. */
export function enqueueReceipt(
  db: Database,
  objectId: string | null,
  capture: ReceiptCapture,
  deps: ServiceDeps,
): string {
  const ctx = buildReceiptContext(db, 'photos' in capture ? capture.mode : undefined);
  const {payload_uri, ...keys} = jobKeys(capture);
  const context = {kind: 'receipt', object_id: objectId, ctx, ...keys} as const;
  return enqueueJob(db, {payload_uri, context}, deps);
}

/** Whoever forgets that a receipt waits for the network scans it again: two jobs would be booked twice. */
export function enqueueCode(
  db: Database,
  objectId: string | null,
  qr: string,
  deps: ServiceDeps,
): string {
  return db.transaction(tx => {
    const ofCode = listJobs(tx).filter(job => {
      const context = jobContext(job);
      return context?.kind === 'receipt' && context.qr === qr;
    });
    // The tax service answers only so often: no answer is thrown away.
    const kept = ofCode.find(({status}) => status === 'done' || status === 'processing');
    for (const job of ofCode) if (job !== kept) dropUnreadJob(tx, job.id, deps);
    if (!kept) return enqueueReceipt(tx, objectId, {qr}, deps);
    if (jobContext(kept)?.object_id !== objectId) redirectReceipt(tx, kept.id, objectId);
    return kept.id;
  });
}

function jobKeys(capture: ReceiptCapture) {
  if ('qr' in capture) return {payload_uri: null, qr: capture.qr};
  if ('pdf' in capture) return {payload_uri: capture.pdf, file: 'pdf' as const};
  const [first = null, ...extra_uris] = capture.photos;
  return {payload_uri: first, extra_uris};
}
