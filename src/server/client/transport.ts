import {NO_CONNECTION} from '#/domain';
import {BROKEN_CONTRACT, KeloError} from '#/server/errors';
import {Line} from './line';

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
  /** One of its own unless given. */
  line?: Line;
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
  {fetch, getEndpoint, line = new Line()}: Transport,
  path: string,
  request: ServerRequest,
  timeoutMs: number,
): Promise<Reply> {
  const address = getEndpoint().replace(/\/$/, '') + path;
  const connection = new AbortController();
  const uploadMs = Math.floor(sizeOf(request.body) / SLOWEST_UPLOAD) * 1000;
  const watched = {path, connection, line};
  const response = await watcher(
    watched,
    timeoutMs + uploadMs,
  )(() => fetch(address, {...(request as RequestInit), signal: connection.signal}));
  const watch = watcher(watched, timeoutMs);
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

interface Watched {
  path: string;
  connection: AbortController;
  line: Line;
}

function watcher({path, connection, line}: Watched, timeoutMs: number): Watch {
  return async step => {
    if (line.isCut) throw new KeloError('network', NO_CONNECTION);
    let timer: ReturnType<typeof setTimeout> | undefined;
    let giveBack = () => {};
    // Not left to the signal: the phone's fetch reports an abort like any other failure.
    const broken = new Promise<never>((_, reject) => {
      const breakOff = (reason: string) => {
        reject(new KeloError('network', reason));
        connection.abort();
      };
      timer = setTimeout(() => breakOff('сервер не ответил вовремя'), timeoutMs);
      giveBack = line.take(() => breakOff(NO_CONNECTION));
    });
    try {
      return await Promise.race([broken, step()]);
    } catch (error) {
      const cause = error instanceof Error ? `${error.name}: ${error.message}` : String(error);
      console.warn('kelo fetch', path, cause);
      if (error instanceof KeloError) throw error;
      throw new KeloError('network', `${NO_CONNECTION} (${cause})`);
    } finally {
      clearTimeout(timer);
      giveBack();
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
