import {useLayoutEffect, useState, useSyncExternalStore} from 'react';

let hosts: readonly symbol[] = [];
const listeners = new Set<() => void>();

function change(next: readonly symbol[]): void {
  hosts = next;
  for (const listener of [...listeners]) listener();
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

/** True for the host mounted last, which lies on top of the others. */
export function useIsTopmostHost(): boolean {
  const [host] = useState(() => Symbol('dialog host'));
  useLayoutEffect(() => {
    change([...hosts, host]);
    return () => change(hosts.filter(other => other !== host));
  }, [host]);
  return useSyncExternalStore(subscribe, () => hosts.at(-1) === host);
}
