import {HOME, resolveRoute, targetToPath} from './targets';

const SCHEME = 'zuradedoda:';
const NOTIFY_LINK = /^(?:zuradedoda:\/{2,3}|\/)notify\/?(?:\?([^]*))?$/;
const INVITE_LINK = /^(?:zuradedoda:\/{2,3}|\/)join\/[A-Za-z0-9_-]{1,64}\/?$/;
/** The system's word that files were shared into the app. */
const SHARE_LINK = /^zuradedoda:\/\/expo-sharing\b/;

/** The path a notification link opens: the allowed one it names, or home; null for other links. */
export function notifyLinkPath(link: string): string | null {
  const match = NOTIFY_LINK.exec(link.trim());
  if (!match) return null;
  return targetToPath(resolveRoute(queryValue(match[1] ?? '', 'route')) ?? HOME);
}

function queryValue(query: string, name: string): string | null {
  const pair = query.split('&').find(part => part.split('=', 1)[0] === name);
  try {
    return pair ? decodeURIComponent(pair.slice(name.length + 1).replaceAll('+', ' ')) : null;
  } catch {
    return null;
  }
}

/**
 * What the router opens for a link that the system hands over: an allowed screen, an invitation to
 * a crew, else home. Null leaves the user where he is.
 */
export function redirectSystemPath({
  path,
  initial = true,
}: {
  path: string;
  initial?: boolean;
}): string | null {
  const link = path.trim();
  // The files shared with it open a screen of their own.
  if (SHARE_LINK.test(link)) return initial ? '/' : null;
  if (INVITE_LINK.test(link)) return path;
  return linkedPath(link) ?? targetToPath(HOME);
}

/** Null for a link that is no notification's and names no allowed screen. */
export function linkedPath(link: string): string | null {
  const target = resolveRoute(withoutScheme(link));
  return notifyLinkPath(link) ?? (target && targetToPath(target));
}

function withoutScheme(link: string): string {
  return link.startsWith(SCHEME) ? link.slice(SCHEME.length).replace(/^\/*/, '/') : link;
}
