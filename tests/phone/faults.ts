import {afterEach, expect} from '@jest/globals';
import {format} from 'node:util';

/** This phone reaches no server, and the client says so. */
const NO_NETWORK = /^warn: kelo fetch \S+ TypeError: Network request failed$/;

const complaints: string[] = [];

for (const level of ['error', 'warn'] as const) {
  console[level] = (...parts: unknown[]) => complaints.push(`${level}: ${format(...parts)}`);
}

// Not thrown where it is written: the app would catch it.
afterEach(() => {
  expect(complaints.splice(0).filter(text => !NO_NETWORK.test(text))).toEqual([]);
});
