import {useLayoutEffect, useState, useSyncExternalStore} from 'react';
import {Listeners} from '#/domain/waiting/listeners';

let hosts: readonly symbol[] = [];
const listeners = new Listeners();

function change(next: readonly symbol[]): void {
  hosts = next;
  listeners.tell();
}

/** True for the host mounted last, which lies on top of the others. */
export function useIsTopmostHost(): boolean {
  const [host] = useState(() => Symbol('dialog host'));
  useLayoutEffect(() => {
    change([...hosts, host]);
    return () => change(hosts.filter(other => other !== host));
  }, [host]);
  return useSyncExternalStore(listeners.add, () => hosts.at(-1) === host);
}
