import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {
  dropUnreadJob,
  enqueueJob,
  fiscalCode,
  getJob,
  jobContext,
  listJobs,
  redirectJob,
} from '#/ledger/jobs/jobs';
import {buildReceiptContext} from '#/recognition/contexts';

/** The photos of one document from its top down, or of packages; a file. */
export type DocumentCapture = {photos: readonly string[]; mode?: 'package'} | {pdf: string};

/** A document, or a fiscal code with the photos of its receipt that couldn't be read. */
export type ReceiptCapture = DocumentCapture | {qr: string; unread?: readonly string[]};

/** `objectId` is where the material goes, null for the warehouse. */
export function enqueueReceipt(
  db: Database,
  objectId: string | null,
  capture: ReceiptCapture,
  deps: ServiceDeps,
  qr?: string | null,
): string {
  const ctx = buildReceiptContext(db, 'photos' in capture ? capture.mode : undefined);
  const {payload_uri, ...keys} = jobKeys(capture);
  const context = {kind: 'receipt', object_id: objectId, ctx, ...(qr && {qr}), ...keys} as const;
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
    const ofCode = listJobs(tx).filter(job => fiscalCode(job) === qr);
    // The tax service answers only so often: no answer is thrown away. Nor are photos that are still to be read.
    const kept = ofCode.find(
      ({status, payload_uri}) =>
        status === 'done' || status === 'processing' || (status === 'pending' && payload_uri),
    );
    if (!kept) {
      const unread = ofCode.flatMap(({id}) => dropUnreadJob(tx, id, deps));
      return enqueueReceipt(tx, objectId, {qr, unread}, deps);
    }
    if (jobContext(kept)?.object_id !== objectId) redirectJob(tx, kept.id, objectId);
    return kept.id;
  });
}

/**
 * A document that is captured because another job has brought nothing takes that one's place, and its code:
 * else both would be booked. Gives the files that went, too, which the caller deletes.
 */
export function enqueueInstead(
  db: Database,
  earlierId: string,
  objectId: string | null,
  capture: DocumentCapture,
  deps: ServiceDeps,
): {jobId: string; files: string[]} {
  return db.transaction(tx => {
    const code = fiscalCode(getJob(tx, earlierId));
    const files = dropUnreadJob(tx, earlierId, deps);
    return {jobId: enqueueReceipt(tx, objectId, capture, deps, code), files};
  });
}

function jobKeys(capture: ReceiptCapture) {
  if ('qr' in capture) {
    const {qr, unread = []} = capture;
    return {payload_uri: null, qr, ...(unread.length > 0 && {extra_uris: [...unread]})};
  }
  if ('pdf' in capture) return {payload_uri: capture.pdf, file: 'pdf' as const};
  const [first = null, ...extra_uris] = capture.photos;
  return {payload_uri: first, extra_uris};
}
