import type {Job} from '#/ledger/jobs/jobs';

/** Where what was recognised is checked and recorded. */
export function confirmationOf({id, kind}: Job) {
  const pathname = kind === 'voice_output' ? '/confirm/voice/[id]' : '/confirm/receipt/[id]';
  return {pathname, params: {id}};
}
