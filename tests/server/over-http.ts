import type {RequestListener, ServerResponse} from 'node:http';
import {RESPONSE_ALREADY_SENT} from '@hono/node-server/utils/response';
import type {Listening} from '../../stand-in/http/origin';
import {createOrigin, listen} from '../../stand-in/http/origin';
import type {ControlledStandIn} from './controls';
import {ConnectionLost} from './faults';

/** A browser silently sends again when a connection closes without a byte; at this it gives up. */
const BROKEN_HEAD = 'HTTP/1.1 200 OK\r\nContent-Length: 1\r\nContent-Length: 2\r\n\r\n';

/** Serves the stand-in beside the app on a free port, where its faults befall a real connection. */
export function serveOverHttp(
  standIn: ControlledStandIn,
  app: RequestListener,
): Promise<Listening> {
  const origin = createOrigin(app, async (request, outgoing) => {
    try {
      await send(await standIn.receive(request), outgoing);
    } catch (error) {
      if (!(error instanceof ConnectionLost || request.signal.aborted)) throw error;
      outgoing.socket?.end(outgoing.headersSent ? '' : BROKEN_HEAD);
    }
    return RESPONSE_ALREADY_SENT;
  });
  return listen(origin, 0);
}

async function send(response: Response, outgoing: ServerResponse): Promise<void> {
  outgoing.writeHead(response.status, Object.fromEntries(response.headers));
  for await (const chunk of (response.body ?? []) as AsyncIterable<Uint8Array>) {
    await new Promise(written => outgoing.write(chunk, written));
  }
  outgoing.end();
}
