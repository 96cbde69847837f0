import type {Family} from '../frame/family';
import {commands} from './commands';
import {computers} from './computers';
import {pairingCodes} from './pairing-codes';
import {signInRequests} from './sign-in-requests';

/** The phone's side of the web cabinet. Each route has a line in the table of callers in `access.test.ts`. */
export const CABINET_FAMILIES: Family[] = [computers, pairingCodes, signInRequests, commands];
