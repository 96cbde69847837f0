import type {Job} from '#/ledger/jobs/jobs';

/** Where what was recognised is checked and recorded. */
export function confirmationOf({id, kind}: Pick<Job, 'id' | 'kind'>) {
  const screen = kind === 'voice_output' ? 'voice' : 'receipt';
  return {pathname: `/confirm/${screen}/[id]` as const, params: {id}};
}
