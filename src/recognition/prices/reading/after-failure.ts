import {KeloError} from '#/server/errors';
import type {AfterFailure, Attempt} from './price-reading';

/** What took this long once would take as long again. */
const LONG_MS = 60_000;

/** A model that got one answer wrong mostly gets the next one right; a used-up limit stays used up. */
export function afterFailure(
  error: unknown,
  {tries, tookMs}: Attempt,
  online: boolean,
): AfterFailure {
  const kind = error instanceof KeloError ? error.kind : null;
  const isWorthIt = tries === 1 && tookMs < LONG_MS;
  // Without a network the others would wait in vain, too.
  if (kind === 'network') return online && isWorthIt ? 'again' : 'stop';
  if (kind === 'quota' || kind === 'consent') return 'stop';
  return isWorthIt && (kind === 'server' || kind === 'invalid_output') ? 'again' : 'leave';
}
