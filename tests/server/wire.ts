/*
 * Records what a client puts on the wire without any server. The client gets a fetch that turns
 * each request into readable lines and then answers with the same JSON.
 */
import {createKeloClient} from '#/server/client/kelo-client';
import type {KeloClientDeps} from '#/server/client/pipeline';

/** A client whose every request gets the same answer, and is noted as lines: address, headers, body. */
export function wire(answer: unknown = {}, changed: Partial<KeloClientDeps> = {}) {
  const lines: string[] = [];
  const client = createKeloClient({
    getEndpoint: () => '',
    getToken: () => 'token',
    setToken() {},
    platform: 'android',
    appVersion: '1.0.0',
    // The file's content is its own address, so the noted line shows which file was picked.
    formFile: ({uri, name, type}) => new File([uri], name, {type}),
    async fetch(address, {method, headers, body}) {
      // The token is noted only when it is missing or differs, which keeps the expected lines
      // short.
      const {Authorization, ...others} = {...headers} as Record<string, string>;
      lines.push(
        `${method} ${address}${Authorization === 'Bearer token' ? '' : ' without a token'}`,
        ...Object.entries(others).map(([name, value]) => `${name}: ${value}`),
        ...(await bodyLines(body)),
      );
      // A new response each time, since a body can be read only once.
      return Response.json(answer);
    },
    ...changed,
  });
  return {client, lines};
}

async function bodyLines(body: RequestInit['body']): Promise<string[]> {
  // Bytes 1 and 2 become `bytes 1,2`; a request without a body adds no line.
  if (body instanceof Uint8Array) return [`bytes ${body.join()}`];
  if (!(body instanceof FormData)) return typeof body === 'string' ? [body] : [];
  const parts = [...(body as unknown as Iterable<[string, string | File]>)];
  return Promise.all(
    parts.map(async ([name, part]) =>
      typeof part === 'string'
        ? `${name}=${part}`
        : `${name}: ${part.name} ${part.type} from ${await part.text()}`,
    ),
  );
}
