import type {AccountView} from '#/server/formats/account';
import type {ControlledStandIn} from './controls';
import {ENDPOINT} from './stand-in';

export const DATA_ID = 'd'.repeat(32);

export interface Answered<Body> {
  status: number;
  body: Body;
}

/** A registered device that speaks to the routes directly, so that it can send what no client would. */
export async function bareDevice(standIn: ControlledStandIn, phone?: string) {
  let token = '';

  /** A record goes as JSON; a text, bytes and a form go as they are. */
  async function send<Body = unknown>(address: string, body?: unknown): Promise<Answered<Body>> {
    const [method, path] = address.split(' ');
    const isRaw =
      typeof body === 'string' || body instanceof FormData || body instanceof Uint8Array;
    const response = await standIn.fetch(`${ENDPOINT}${path}`, {
      method,
      headers: {Authorization: `Bearer ${token}`},
      body: isRaw ? (body as BodyInit) : JSON.stringify(body),
    });
    const text = await response.text();
    const isFile = response.headers.get('Content-Type') === 'application/octet-stream';
    return {status: response.status, body: (text && !isFile ? JSON.parse(text) : null) as Body};
  }

  /** Asks for a code for the number or e-mail address, and gives it to the route. */
  async function prove(address: string, path: string) {
    const named = address.includes('@') ? {email: address} : {phone: address};
    if ('email' in named) await send('POST /auth/email/request', named);
    else await send('POST /auth/request', {...named, channel: 'sms'});
    const code = standIn.lastCode(address);
    return send<{account: AccountView}>(`POST ${path}`, {...named, code, data_id: DATA_ID});
  }

  token = (await send<{device_token: string}>('POST /register-device', {})).body.device_token;
  if (phone) await prove(phone, '/auth/verify');
  return {
    token,
    send,
    prove,
    account: async () => (await send<{account: AccountView | null}>('GET /me')).body.account,
  };
}

export function formOf(
  fields: Record<string, string>,
  files: [part: string, bytes: Uint8Array<ArrayBuffer>][] = [],
): FormData {
  const form = new FormData();
  for (const [name, value] of Object.entries(fields)) form.append(name, value);
  for (const [part, bytes] of files)
    form.append(part, new Blob([bytes], {type: 'image/jpeg'}), 'a.jpg');
  return form;
}
