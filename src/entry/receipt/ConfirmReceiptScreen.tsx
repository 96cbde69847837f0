import {JobReceipt} from './JobReceipt';
import {ProposedReceipt} from './ProposedReceipt';

/** The parameters of the route. */
export type ReceiptParams = {
  /** Names a job, or with `from` "assistant" a proposal. */
  id: string;
  from?: string;
  /** For which place he has told of it. */
  site?: string;
};

export function ConfirmReceiptScreen({id, from, site}: ReceiptParams) {
  return from === 'assistant' ? <ProposedReceipt id={id} /> : <JobReceipt id={id} site={site} />;
}
