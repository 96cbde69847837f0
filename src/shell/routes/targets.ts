/*
 * Turns a path from outside into a target and a target back into a path. Reading goes through a
 * fixed list, so a path that matches no row yields null; writing has no such check and takes any
 * target that the code itself builds.
 */
import type {RoutePath} from '#/ui/navigation/route-path';

export interface RouteTarget {
  /** A tab may come with its group. */
  pathname: RoutePath;
  /**
   * Fill the bracketed parts of the pathname; those without a part become the query.
   */
  params?: Record<string, string>;
}

export const HOME: RouteTarget = {pathname: '/'};

const ID = '([A-Za-z0-9_-]{1,64})';

/** What links and notifications may open, the first match winning. */
const ALLOWED: readonly [path: string, pathname: RoutePath, ...params: string[]][] = [
  ['/', '/'],
  ['/team/inbox', '/brigade'],
  [`/team/inbox/${ID}`, '/team/inbox/[id]', 'id'],
  ['/team/reports', '/team/reports'],
  ['/team/drafts', '/team/drafts'],
  [`/team/${ID}/${ID}`, '/team/[space]/[object]', 'space', 'object'],
  [`/object/${ID}`, '/object/[id]', 'id'],
  [`/object/${ID}/requests`, '/object/[id]/requests', 'id'],
  ['/brigade', '/brigade'],
  ['/account', '/account'],
  ['/menu/notifications', '/menu/notifications'],
  ['/menu/profile', '/menu/profile'],
  ['/more', '/(tabs)/more'],
];

/** Where a path from outside leads; null unless it names an allowed screen with sound ids. */
export function resolveRoute(route: unknown): RouteTarget | null {
  if (typeof route !== 'string' || route.length > 200) return null;
  // The query goes first, so that in `/object/abc/?x=1` the slash before it is at the end and is
  // cut too. An empty path becomes home.
  const path = route.replace(/[?#][^]*$/, '').replace(/\/+$/, '') || '/';
  if (!path.startsWith('/') || path.includes('//') || path.includes('..')) return null;
  for (const [allowed, pathname, ...names] of ALLOWED) {
    const match = new RegExp(`^${allowed}$`).exec(path);
    if (!match) continue;
    if (names.length === 0) return {pathname};
    // Group 0 is the whole match, so names start at group 1: `/team/s1/o2` gives space `s1` and
    // object `o2`.
    return {pathname, params: Object.fromEntries(names.map((name, i) => [name, match[i + 1]!]))};
  }
  return null;
}

export function targetToPath({pathname, params = {}}: RouteTarget): string {
  let path: string = pathname.replace('/(tabs)', '');
  const query: string[] = [];
  for (const [name, value] of Object.entries(params)) {
    const encoded = encodeURIComponent(value);
    if (path.includes(`[${name}]`)) path = path.replace(`[${name}]`, () => encoded);
    else query.push(`${encodeURIComponent(name)}=${encoded}`);
  }
  return (path || '/') + (query.length > 0 ? `?${query.join('&')}` : '');
}
