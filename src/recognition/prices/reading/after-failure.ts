import {isOnline} from '#/platform/network';
import {KeloError} from '#/server/errors';
import type {AfterFailure} from './price-reading';

/** A model that got one answer wrong mostly gets the next one right; a used-up limit stays used up. */
export async function afterFailure(error: unknown, tries: number): Promise<AfterFailure> {
  const kind = error instanceof KeloError ? error.kind : null;
  if (kind === 'quota' || kind === 'consent') return 'stop';
  // The second time in a row the others would wait in vain, too.
  if (kind === 'network') return tries === 1 && (await isOnline()) ? 'again' : 'stop';
  return tries === 1 && (kind === 'server' || kind === 'invalid_output') ? 'again' : 'leave';
}
