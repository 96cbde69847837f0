import type {Model} from '../model/model';
import type {Store} from './store';

export interface Clock {
  /** ISO 8601 in UTC with milliseconds. */
  now(): string;
}

export interface SentCode {
  /** A phone number or an e-mail address. */
  address: string;
  channel: 'call' | 'sms' | 'voice' | 'email';
  code: string;
}

/** What a stand-in is made from. */
export interface Services {
  store: Store;
  clock: Clock;
  /** Without one nothing is recognised. */
  model: Model | null;
  deliverCode: (sent: SentCode) => void;
  /** Shows a text to whoever runs the server. */
  tell: (text: string) => void;
  /** Without one there is no sign-in through MAX. */
  messenger: {linkTo(loginToken: string): string} | null;
  /** Whether accounts are asked where they heard of the app. */
  asksSource: boolean;
  /** Whether a crew member's phone keeps the owner's objects among its own. */
  offersLocalObjects: boolean;
}

export function secondsFromNow(clock: Clock, seconds: number): string {
  return new Date(Date.parse(clock.now()) + seconds * 1000).toISOString();
}
