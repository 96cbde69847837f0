import type {IncomingShare, ShareListener} from './share-in';

let listener: ShareListener | null = null;

export function watchShares(next: ShareListener): () => void {
  listener = next;
  return () => {
    if (listener === next) listener = null;
  };
}

/** Nothing is shared into a browser: only the walks through the app hand in files, or an error. */
export function shareIn(share: IncomingShare | string): void {
  if (typeof share === 'string') listener?.onError(share);
  else listener?.onShare(share);
}
