import type {Job} from '#/ledger/jobs/jobs';

/** Where what was recognised is checked and recorded. */
export function confirmationOf({id, kind}: Job) {
  const screen = kind === 'voice_output' ? 'voice' : 'receipt';
  return {pathname: `/confirm/${screen}/[id]` as const, params: {id}};
}
