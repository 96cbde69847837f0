import type {JobContext} from '#/ledger/jobs/jobs';
import {enqueueJob, getJob} from '#/ledger/jobs/jobs';
import {testPhone} from './phone';
import {JPEG} from './pictures';
import {RECEIPT_JOB} from './receipts';
import {testStandIn} from './stand-in';

/** A phone that may have things recognised, with a server of its own. */
export async function queueingPhone(options: {signedInAs?: string} = {}) {
  const standIn = testStandIn();
  const phone = await testPhone(standIn, {consent: true, ...options});
  const {db, deps, files} = phone;

  const keepFile = () => {
    const uri = `file:///documents/${deps.newId()}`;
    files.set(uri, JPEG);
    return uri;
  };
  const wait = (ms: number) => deps.at(new Date(Date.parse(deps.now()) + ms).toISOString());
  return {
    ...phone,
    standIn,
    keepFile,
    wait,
    fileExists: (uri: string) => files.has(uri),
    // Without an address each call stores a new file; an explicit null queues the job with none.
    enqueue: (context: JobContext = RECEIPT_JOB, payload_uri: string | null = keepFile()) =>
      enqueueJob(db, {payload_uri, context}, deps),
    read: (id: string) => getJob(db, id)!,
  };
}
