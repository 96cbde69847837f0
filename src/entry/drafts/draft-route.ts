import type {OutputDraftEntry} from '#/ledger/output/draft-pool';

/** The form that goes on with it. */
export function draftRoute(draft: OutputDraftEntry) {
  return draft.kind === 'manual'
    ? ({pathname: '/output/new', params: {objectId: draft.objectId}} as const)
    : ({pathname: '/confirm/voice/[id]', params: {id: draft.jobId}} as const);
}
