export function keepScreenOn(): () => void {
  let isOver = false;
  let lock: WakeLockSentinel | undefined;
  const request = async () => {
    try {
      lock = await navigator.wakeLock.request('screen');
      if (isOver) await lock.release();
    } catch {
      // Not every browser can, and a weak battery forbids it.
    }
  };
  const take = () => void (document.hidden || request());
  take();
  // A page that was hidden has lost it.
  document.addEventListener('visibilitychange', take);
  return () => {
    isOver = true;
    document.removeEventListener('visibilitychange', take);
    void lock?.release();
  };
}
