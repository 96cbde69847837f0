import {JobReceipt} from './JobReceipt';
import {ProposedReceipt} from './ProposedReceipt';

/** `id` names a job, or with `from` "assistant" a proposal. */
export function ConfirmReceiptScreen({id, from}: {id: string; from?: string}) {
  return from === 'assistant' ? <ProposedReceipt id={id} /> : <JobReceipt id={id} />;
}
