type Operations = Record<string, unknown>;

/** The same operations, carried out only while `isCurrent` says so. */
export function whileCurrent<T extends object>(target: T, isCurrent: () => boolean): T {
  const guarded: Operations = {};
  for (const [name, member] of Object.entries(target) as [string, unknown][]) {
    guarded[name] =
      typeof member === 'function'
        ? (...args: unknown[]): unknown =>
            isCurrent() ? Reflect.apply(member, target, args) : undefined
        : member;
  }
  return guarded as T;
}
