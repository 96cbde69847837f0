/** Calls back once transitions and touches are dealt with, after `limit` milliseconds at the latest. */
export function whenIdle(callback: () => void, limit: number): () => void {
  const id = requestIdleCallback(callback, {timeout: limit});
  return () => cancelIdleCallback(id);
}
