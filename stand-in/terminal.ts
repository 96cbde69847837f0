import {Store} from './frame/store';
import {modelOfEnvironment} from './model/chat-completions';
import type {Fetch} from './stand-in';
import {createStandIn} from './stand-in';

/** The stand-in that a person runs: codes and letters go to the terminal. No folder, no memory of a run. */
export function terminalStandIn(folder?: string, deliverCode = printCode): Fetch {
  return createStandIn({
    store: new Store(folder),
    clock: {now: () => new Date().toISOString()},
    model: modelOfEnvironment(process.env, print),
    deliverCode,
    tell: print,
    messenger: null,
    asksSource: true,
    offersLocalObjects: true,
  });
}

function printCode({address, code}: {address: string; code: string}): void {
  print(`Sign-in code for ${address}: ${code}`);
}

/** The text comes from outside, and a control character in it would command the terminal. */
function print(text: string): void {
  process.stdout.write(`${text.replace(/(?!\n)\p{Cc}/gu, ' ')}\n`);
}
