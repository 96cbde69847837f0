import {UPDATE_ORIGIN} from '#/domain/maker';

/** What could climb out of the origin's paths or carry a user name. */
const ESCAPES = /\.\.|%2e|\\|@/i;

export function isTrustedUpdateUrl(url: string): boolean {
  return url.startsWith(UPDATE_ORIGIN) && !ESCAPES.test(url.slice(UPDATE_ORIGIN.length));
}

export const FOREIGN_ADDRESS = `Адрес обновления не с ${UPDATE_ORIGIN.split('/')[2]}`;
