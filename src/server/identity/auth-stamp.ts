import {appDb} from '#/db/app-db';
import {authStampOf} from './account-store';

/** Whoever keeps something for one identity compares this text, and drops it when it differs. */
export function authStampSource(): string {
  return authStampOf(appDb);
}
