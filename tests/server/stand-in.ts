import {onTestFinished} from 'vitest';
import type {Clock} from '../../stand-in/frame/services';
import type {Store} from '../../stand-in/frame/store';
import {API_PATH} from '../../stand-in/stand-in';
import {fixedDeps} from '../support';
import {ControlledStandIn} from './controls';

/** The base address for a stand-in that is called in the same process. */
export const ENDPOINT = `http://localhost${API_PATH}`;

/** A stand-in for this test alone, in memory. Its clock stands still, unless it is given the phone's. */
export function testStandIn(clock: Clock = fixedDeps(), store?: Store): ControlledStandIn {
  const standIn = new ControlledStandIn(clock, store);
  onTestFinished(() => standIn.finish());
  return standIn;
}
