import type {IncomingMessage, RequestListener, Server, ServerResponse} from 'node:http';
import {createServer} from 'node:http';
import type {AddressInfo} from 'node:net';
import type {Duplex} from 'node:stream';
import {getRequestListener} from '@hono/node-server';
import {CALLER_ADDRESS} from '../frame/callers';
import {isServerPath} from '../stand-in';

export interface Listening {
  url: string;
  stop: () => Promise<void>;
}

/** Where the link of an invitation points. */
const JOIN_PAGE = /^\/j\/([\w%-]+)\/?$/;

type Api = (request: Request, response: ServerResponse) => Promise<Response>;

/** Takes over a connection that is to become a web socket. */
type Upgrade = (request: IncomingMessage, socket: Duplex, head: Buffer) => void;

const THIS_MACHINE = /^(localhost|127(\.\d+){3}|\[::1\])$/;

/** The app and its server under one origin, so that no other origin needs to be let in. */
export function createOrigin(app: RequestListener, api: Api, upgrade?: Upgrade): Server {
  const answer = getRequestListener(
    (request, {incoming, outgoing}) => {
      request.headers.set(CALLER_ADDRESS, incoming.socket?.remoteAddress ?? '');
      return api(request, outgoing as ServerResponse);
    },
    {
      overrideGlobalObjects: false,
    },
  );
  const server = createServer((request, response) => {
    const [pathname = ''] = (request.url ?? '').split('?');
    const code = JOIN_PAGE.exec(pathname)?.[1];
    if (!isForThisMachine(request)) response.writeHead(421).end('Open it as localhost.');
    else if (isServerPath(pathname)) void answer(request, response);
    else if (code) response.writeHead(302, {Location: `/join/${code}`}).end();
    else app(request, response);
  });
  if (upgrade) {
    server.on('upgrade', (request, socket, head) => {
      if (isForThisMachine(request) && isFromOwnPage(request)) upgrade(request, socket, head);
      else socket.destroy();
    });
  }
  return server;
}

/** A page from elsewhere that has its own name point at this machine is of one origin with us. */
function isForThisMachine({headers: {host}}: IncomingMessage): boolean {
  const address = `http://${host}`;
  return URL.canParse(address) && THIS_MACHINE.test(new URL(address).hostname);
}

/** Browsers let every page open web sockets to everybody. */
function isFromOwnPage({headers: {host, origin}}: IncomingMessage): boolean {
  return origin === undefined || origin === `http://${host}`;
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
