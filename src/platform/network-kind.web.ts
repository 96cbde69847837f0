/** Few browsers tell the kind of their connection: one that doesn't counts as on a cable. */
export function isOnWifi(): Promise<boolean> {
  const {connection} = navigator as {connection?: {type?: string}};
  return Promise.resolve(navigator.onLine && connection?.type !== 'cellular');
}
