import {Refusal} from './refusal';
import {digestOf} from './secrets';
import type {Store} from './store';

/** The header with the caller's network address: the origin writes it over whatever a request claims. */
export const CALLER_ADDRESS = 'X-Caller-Address';

/** Who may call a route, and what the route learns of the caller. */
export interface Callers {
  anyone: object;
  device: {deviceId: number; accountId: number | null};
  account: {deviceId: number; accountId: number};
}
export type Access = keyof Callers;

export function callerOf<A extends Access>(store: Store, headers: Headers, access: A): Callers[A];
export function callerOf(store: Store, headers: Headers, access: Access): Callers[Access] {
  if (access === 'anyone') return {};
  const token = /^Bearer (.+)$/.exec(headers.get('Authorization') ?? '')?.[1] ?? '';
  const device = store.get<Callers['device']>(
    'SELECT id AS deviceId, account_id AS accountId FROM devices WHERE token_digest = ?',
    digestOf(token),
  );
  // The only 401 of the server: the phone answers it by becoming a new device.
  if (!device) throw new Refusal(401, 'Устройство не зарегистрировано.');
  if (access === 'account' && device.accountId === null) {
    throw new Refusal(403, 'Войдите в аккаунт');
  }
  return device;
}
