import type {Fetch} from '../../stand-in/stand-in';

/** A path under the base address, without its query and with or without the method ("POST /feedback"). */
export type Target = string | RegExp;

/** Stands between a request and the server, which does its work only when `pass` is called. */
export type Fault = (request: Request, pass: Fetch) => Promise<Response>;

export interface Held {
  /** The server has done its work, and the answer waits. */
  arrived: Promise<void>;
  release: () => void;
}

/** What `fetch` raises when no answer comes. */
export class ConnectionLost extends TypeError {
  constructor() {
    super('Network request failed');
  }
}

export function isTarget(target: Target, method: string, path: string): boolean {
  return [path, `${method} ${path}`].some(name =>
    typeof target === 'string' ? target === name : target.test(name),
  );
}

/** Troubles for the next requests to a path, each for so many `times` (once; `Infinity` until `clear`). */
export class Faults {
  private waiting: {target: Target; fault: Fault; times: number}[] = [];

  add(target: Target, fault: Fault, times = 1): void {
    this.waiting.push({target, fault, times});
  }

  /** This answer in place of the server's, which does nothing. A text goes as it is, all else as JSON. */
  answer(target: Target, status: number, body: unknown = '', times = 1): void {
    const reply = () =>
      typeof body === 'string'
        ? new Response(body || null, {status})
        : Response.json(body, {status});
    this.add(target, () => Promise.resolve(reply()), times);
  }

  /** The request never arrives. */
  dropRequest(target: Target, times = 1): void {
    this.add(target, () => Promise.reject(new ConnectionLost()), times);
  }

  /** The server does its work, and the phone never hears of it. */
  loseAnswer(target: Target, times = 1): void {
    const lose: Fault = async (request, pass) => {
      await pass(request);
      throw new ConnectionLost();
    };
    this.add(target, lose, times);
  }

  /** The server gets the request twice, and the phone the second answer. */
  deliverTwice(target: Target, times = 1): void {
    const repeat: Fault = async (request, pass) => {
      const copy = await copierOf(request);
      await pass(copy());
      return pass(copy());
    };
    this.add(target, repeat, times);
  }

  /** The phone loses the connection; the requests reach the server when the given function is called. */
  deliverLate(target: Target, times = 1): () => Promise<Response[]> {
    const underWay: (() => Promise<Response>)[] = [];
    const delay: Fault = async (request, pass) => {
      const copy = await copierOf(request);
      underWay.push(() => pass(copy()));
      throw new ConnectionLost();
    };
    this.add(target, delay, times);
    return () => Promise.all(underWay.splice(0).map(deliver => deliver()));
  }

  hold(target: Target, times = 1): Held {
    const arrived = signal();
    const released = signal();
    const hold: Fault = async (request, pass) => {
      const response = await pass(request);
      arrived.give();
      await released.given;
      return response;
    };
    this.add(target, hold, times);
    return {arrived: arrived.given, release: released.give};
  }

  /** Half of the answer's body comes; then the connection falls silent or breaks. */
  cutBody(target: Target, then: 'stall' | 'break', times = 1): void {
    const cut: Fault = async (request, pass) => {
      const response = await pass(request);
      const bytes = new Uint8Array(await response.arrayBuffer());
      const body = new ReadableStream<Uint8Array>({
        start(stream) {
          stream.enqueue(bytes.subarray(0, bytes.length >> 1));
          request.signal.addEventListener('abort', () => stream.error(request.signal.reason));
        },
        pull(stream) {
          if (then === 'break') stream.error(new ConnectionLost());
        },
      });
      return new Response(body, response);
    };
    this.add(target, cut, times);
  }

  clear(): void {
    this.waiting = [];
  }

  /** Uses up the oldest fault that waits for such a request. */
  take(method: string, path: string): Fault | undefined {
    const next = this.waiting.find(
      ({target, times}) => times > 0 && isTarget(target, method, path),
    );
    if (next) next.times--;
    return next?.fault;
  }
}

/** Makes copies of the request that outlive its connection. */
export async function copierOf(request: Request): Promise<() => Request> {
  const {url, method, headers} = request;
  const body = request.body && (await request.arrayBuffer());
  return () => new Request(url, {method, headers, body});
}

function signal(): {given: Promise<void>; give: () => void} {
  let give = () => {};
  const given = new Promise<void>(resolve => (give = resolve));
  return {given, give};
}
