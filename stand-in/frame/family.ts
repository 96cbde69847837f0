import type {z} from 'zod';
import type {Access, Callers} from './callers';
import {callerOf} from './callers';
import type {Incoming} from './incoming';
import {KIB, readBody, readJson} from './incoming';
import {Refusal} from './refusal';
import type {Services} from './services';

/** Routes that belong together, with the tables that they own. */
export interface Family {
  /** CREATE statements. Rows of an account go with it through `ON DELETE CASCADE`. */
  tables?: string;
  routes: Route[];
  /** Routes for people's browsers, at the root of the origin. */
  pages?: Route[];
  /** Removes what no cascade reaches, such as files. The account and its devices' ties are still there. */
  forgetAccount?: (services: Services, accountId: number) => void;
}

export interface Route {
  method: string;
  path: string;
  serve(request: Request, params: Record<string, string>, services: Services): Promise<Response>;
}

export type Call<A extends Access> = Services & Callers[A] & Pick<Incoming, 'params'>;

interface Steps<A extends Access, Input> {
  access: A;
  /** Of the body; 64 KiB unless given. */
  maxBytes?: number;
  /** The input is the body, checked with this schema. */
  json?: z.ZodType<Input>;
  /** For any other input: checks it and does all that waits, such as asking the model. It writes nothing. */
  read?: (incoming: Incoming, call: Call<A>) => Input | Promise<Input>;
  /** The request's one transaction. A record goes out as JSON, nothing as 204, a `Response` as it is. */
  answer: (call: Call<A>, input: Input) => (object & {then?: never}) | Response | Refusal | void;
}

type Address = `${'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE'} /${string}`;

export function route<A extends Access, Input = undefined>(
  address: Address,
  {access, maxBytes = 64 * KIB, json, read, answer}: Steps<A, Input>,
): Route {
  const [method, path] = address.split(' ') as [string, string];
  return {
    method,
    path,
    async serve(request, params, services) {
      const {headers} = request;
      // Asked twice: the device may be signed out while the request is read.
      const call = () => ({...services, params, ...callerOf(services.store, headers, access)});
      const before = call();
      const body = await readBody(request, maxBytes);
      const incoming = {url: new URL(request.url), params, headers, body};
      const input = json ? readJson(incoming, json) : await read?.(incoming, before);
      return services.store.transaction(() => responseOf(answer(call(), input as Input)));
    },
  };
}

function responseOf(answer: object | void): Response {
  if (answer === undefined) return new Response(null, {status: 204});
  if (answer instanceof Refusal) return answer.toResponse();
  return answer instanceof Response ? answer : Response.json(answer);
}
