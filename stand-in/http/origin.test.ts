/*
 * Starts a real server on a free loopback port and asks it over HTTP which hosts, pages and
 * connections it accepts. One helper serves a temporary folder with a large file, an api that
 * echoes the caller's address and an upgrade that answers 101, so a status or a short text tells
 * which branch was taken. Folder and server go when the test that opened them ends.
 */
import {mkdtempSync, readdirSync, rmSync, writeFileSync} from 'node:fs';
import type {IncomingMessage} from 'node:http';
import {get} from 'node:http';
import {tmpdir} from 'node:os';
import path from 'node:path';
import {expect, onTestFinished, test, vi} from 'vitest';
import {CALLER_ADDRESS} from '../frame/callers';
import {builtApp} from './built-app';
import {createOrigin, listen} from './origin';

async function open() {
  const folder = mkdtempSync(path.join(tmpdir(), 'built-app-'));
  onTestFinished(() => rmSync(folder, {recursive: true}));
  writeFileSync(path.join(folder, 'large.wasm'), new Uint8Array(8_000_000));
  const api = ({headers}: Request) => Promise.resolve(new Response(headers.get(CALLER_ADDRESS)));
  const origin = createOrigin(builtApp(folder), api, (_request, socket) => {
    socket.end('HTTP/1.1 101 Switching Protocols\r\n\r\n');
  });
  const {url, stop} = await listen(origin, 0);
  onTestFinished(stop);
  const ask = (path: string, headers: Record<string, string> = {}) =>
    new Promise<IncomingMessage | null>(resolve => {
      // Null stands for an error, so a socket that the origin destroys ends as a missing status,
      // not as a failed test. A granted upgrade arrives as an event of its own, never through the
      // callback.
      get(`${url}${path}`, {agent: false, headers}, resolve)
        .once('upgrade', resolve)
        .once('error', () => resolve(null));
    });
  return {url, ask};
}

// The host has to match as a whole, whatever its port, so "localhost.evil.example" is refused; "a
// b" makes no URL at all.
test.each([
  ['localhost:8080', 200],
  ['127.0.0.1', 200],
  ['[::1]:8080', 200],
  ['evil.example:8080', 421],
  ['localhost.evil.example', 421],
  ['192.0.2.7:8080', 421],
  ['a b', 421],
])('called %j the origin answers %i, app and server alike', async (host, status) => {
  const {ask} = await open();
  for (const path of ['/api/kelo/me', '/large.wasm']) {
    const answer = await ask(path, {host});
    expect(answer?.statusCode, path).toBe(status);
    answer?.destroy();
  }
});

test('nobody passes for another caller', async () => {
  const {url} = await open();
  const claimed = {headers: {[CALLER_ADDRESS]: '192.0.2.7'}};
  expect(await (await fetch(`${url}/api/kelo/me`, claimed)).text()).toMatch(/^(::1|127.0.0.1)$/);
});

test('web sockets are for our own pages', async () => {
  const {url, ask} = await open();
  const upgrade = async (headers: Record<string, string>) =>
    (await ask('/hot', {connection: 'Upgrade', upgrade: 'websocket', ...headers}))?.statusCode;
  expect(await upgrade({origin: url})).toBe(101);
  expect(await upgrade({origin: 'http://evil.example'})).toBeUndefined();
  // Origin and host agree here, so comparing the two would let it pass; the host check alone
  // refuses it.
  expect(await upgrade({origin: 'http://evil.example', host: 'evil.example'})).toBeUndefined();
});

test('a download that is broken off leaves no file open', async () => {
  const {ask} = await open();
  const openFiles = () => readdirSync('/dev/fd').length;
  const before = openFiles();
  // Thirty files left open would far exceed the margin of five, which allows for descriptors that
  // come and go.
  for (let i = 0; i < 30; i++) (await ask('/large.wasm'))?.destroy();
  await vi.waitFor(() => expect(openFiles()).toBeLessThan(before + 5), {timeout: 5000});
});
