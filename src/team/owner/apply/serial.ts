import {SerialChain} from '#/domain/waiting/serial-chain';

const chain = new SerialChain();

/** Whatever enters the books on somebody's request, or leaves them again, waits its turn. Not re-entrant. */
export function serial<T>(task: () => T | Promise<T>): Promise<T> {
  return chain.run(task);
}
