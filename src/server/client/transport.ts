import {NO_CONNECTION} from '#/domain';
import {BROKEN_CONTRACT, KeloError} from '#/server/errors';

export interface ServerRequest {
  method: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';
  headers?: Record<string, string>;
  /** Of a kind that can be sent twice. */
  body?: string | FormData | Uint8Array;
}

/** Status and headers have arrived; the body is read, once, by whoever needs it. */
export interface Reply {
  ok: boolean;
  status: number;
  headers: Headers;
  bytes(): Promise<Uint8Array>;
  json(): Promise<unknown>;
}

export interface Transport {
  /** May refuse with a `KeloError`, which reaches the caller as it is. */
  fetch: (address: string, request: RequestInit) => Promise<Response>;
  getEndpoint: () => string;
}

/** Waits for one step of a request; its failure and its silence are network errors. */
type Watch = <T>(step: () => Promise<T>) => Promise<T>;

/** What a bad mobile line still carries in a second. */
const SLOWEST_UPLOAD = 16_000;

/**
 * One request without a token. The time-out holds for the headers, then for each piece of the body;
 * it begins only when a slow line may have taken the upload, whose progress `fetch` doesn't tell.
 */
export async function send(
  {fetch, getEndpoint}: Transport,
  path: string,
  request: ServerRequest,
  timeoutMs: number,
): Promise<Reply> {
  const address = getEndpoint().replace(/\/$/, '') + path;
  const connection = new AbortController();
  const uploadMs = Math.floor(sizeOf(request.body) / SLOWEST_UPLOAD) * 1000;
  const response = await watcher(
    path,
    timeoutMs + uploadMs,
    connection,
  )(() => fetch(address, {...(request as RequestInit), signal: connection.signal}));
  const watch = watcher(path, timeoutMs, connection);
  const bytes = () => readBody(response, watch);
  return {
    ok: response.ok,
    status: response.status,
    headers: response.headers,
    bytes,
    json: async () => readJson(await bytes()),
  };
}

function sizeOf(body: ServerRequest['body'] = ''): number {
  if (!(body instanceof FormData)) return body.length;
  // React Native's types know a form that can only be written.
  const parts = [...(body as unknown as Iterable<[string, string | Blob]>)];
  return parts.reduce(
    (sum, [, part]) => sum + (typeof part === 'string' ? part.length : part.size),
    0,
  );
}

/** A public network may answer with its own sign-in page: its user reads no English of an engine. */
function readJson(body: Uint8Array): unknown {
  try {
    return JSON.parse(new TextDecoder().decode(body));
  } catch {
    throw new SyntaxError(BROKEN_CONTRACT);
  }
}

function watcher(path: string, timeoutMs: number, connection: AbortController): Watch {
  return async step => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    // Not left to the signal: the phone's fetch reports an abort like any other failure.
    const silence = new Promise<never>((_, reject) => {
      timer = setTimeout(() => {
        reject(new KeloError('network', 'сервер не ответил вовремя'));
        connection.abort();
      }, timeoutMs);
    });
    try {
      return await Promise.race([silence, step()]);
    } catch (error) {
      const cause = error instanceof Error ? `${error.name}: ${error.message}` : String(error);
      console.warn('kelo fetch', path, cause);
      if (error instanceof KeloError) throw error;
      throw new KeloError('network', `${NO_CONNECTION} (${cause})`);
    } finally {
      clearTimeout(timer);
    }
  };
}

async function readBody(response: Response, watch: Watch): Promise<Uint8Array> {
  const reader = response.body?.getReader();
  if (!reader) return new Uint8Array(await watch(() => response.arrayBuffer()));
  const pieces: Uint8Array[] = [];
  for (;;) {
    const {done, value} = await watch(() => reader.read());
    if (done) return joined(pieces);
    pieces.push(value);
  }
}

function joined(pieces: readonly Uint8Array[]): Uint8Array {
  const whole = new Uint8Array(pieces.reduce((length, piece) => length + piece.length, 0));
  let offset = 0;
  for (const piece of pieces) {
    whole.set(piece, offset);
    offset += piece.length;
  }
  return whole;
}
