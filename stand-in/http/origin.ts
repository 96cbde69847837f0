import type {RequestListener, Server, ServerResponse} from 'node:http';
import {createServer} from 'node:http';
import type {AddressInfo} from 'node:net';
import {getRequestListener} from '@hono/node-server';
import {isServerPath} from '../stand-in';

export interface Listening {
  url: string;
  stop: () => Promise<void>;
}

/** Where the link of an invitation points. */
const JOIN_PAGE = /^\/j\/([\w%-]+)\/?$/;

type Api = (request: Request, response: ServerResponse) => Promise<Response>;

/** The app and its server under one origin, so that no other origin needs to be let in. */
export function createOrigin(app: RequestListener, api: Api): Server {
  const answer = getRequestListener(
    (request, {outgoing}) => api(request, outgoing as ServerResponse),
    {
      overrideGlobalObjects: false,
    },
  );
  return createServer((request, response) => {
    const [pathname = ''] = (request.url ?? '').split('?');
    const code = JOIN_PAGE.exec(pathname)?.[1];
    if (isServerPath(pathname)) void answer(request, response);
    else if (code) response.writeHead(302, {Location: `/join/${code}`}).end();
    else app(request, response);
  });
}

/** On loopback only; port 0 takes a free one. */
export async function listen(server: Server, port: number): Promise<Listening> {
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    server.listen(port, 'localhost', resolve);
  });
  return {
    url: `http://localhost:${(server.address() as AddressInfo).port}`,
    stop() {
      server.closeAllConnections();
      return new Promise(resolve => server.close(() => resolve()));
    },
  };
}
