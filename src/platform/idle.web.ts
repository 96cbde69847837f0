/** Safari knows no idle callback: there the call waits for the transition's usual length. */
export function whenIdle(callback: () => void, limit: number): () => void {
  if (typeof requestIdleCallback !== 'function') {
    const timer = setTimeout(callback, limit);
    return () => clearTimeout(timer);
  }
  const id = requestIdleCallback(callback, {timeout: limit});
  return () => cancelIdleCallback(id);
}
