import {Listeners} from '#/domain/waiting/listeners';

/** A file that another app shared into this one. */
export interface SharedFile {
  uri: string;
  name: string;
  /** Empty when the phone does not tell. */
  mime: string;
  /** Bytes. */
  size: number | null;
}

const PERSONAL = 'personal';
const NONE: readonly SharedFile[] = [];

/** The workspace that the files wait for. */
let owner = PERSONAL;
let files = NONE;
let opened = false;
const listeners = new Listeners();

function change(next: readonly SharedFile[]): void {
  files = next;
  listeners.tell();
}

export const subscribeIncoming = listeners.add;

/** The files of an earlier share wait no longer. */
export function setIncoming(shared: readonly SharedFile[], key = PERSONAL): void {
  owner = key;
  opened = false;
  change([...shared]);
}

export function peekIncoming(key = PERSONAL): readonly SharedFile[] {
  return key === owner ? files : NONE;
}

/** Hands the files over: from now on they are the caller's to keep or delete. */
export function takeIncoming(key = PERSONAL): readonly SharedFile[] {
  const taken = peekIncoming(key);
  if (taken.length > 0) change(NONE);
  return taken;
}

export function markShareScreenOpened(key = PERSONAL): void {
  if (key === owner) opened = true;
}

/** Whether the share screen has shown the files that wait. */
export function shareScreenOpened(key = PERSONAL): boolean {
  return key === owner && opened;
}
