const LONGEST_REFRESH_MS = 20_000;

/**
 * Ends with the refresh, or without it after 20 seconds: the spinner does not wait for a bad
 * network. A failed refresh is silent, the screen keeps what it showed.
 */
export function refreshOrTimeout(refresh: () => unknown): Promise<void> {
  return new Promise(resolve => {
    const timer = setTimeout(resolve, LONGEST_REFRESH_MS);
    const end = () => {
      clearTimeout(timer);
      resolve();
    };
    Promise.resolve().then(refresh).then(end, end);
  });
}
