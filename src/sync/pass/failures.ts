import {DomainError} from '#/db/domain-error';
import {engineMessage, isFullDisk, NO_ROOM} from '#/db/engine-message';
import {messageOf} from '#/domain';
import {BROKEN_CONTRACT, isMalformed, KeloError} from '#/server/errors';

/** How much of a failure's text the team's tables keep. */
export const ERROR_TEXT_MAX = 300;

/** Refusals that pass by themselves: not signed in, timed out, too early, too often. */
const PASSING_STATUSES = [401, 408, 425, 429];

const FIRST_DELAY_MS = 30_000;
const LONGEST_DELAY_MS = 1_800_000;

/** Whether trying again is useless until the user or a new event changes something. */
export function isPermanentTeamError(error: unknown): boolean {
  if (error instanceof DomainError) return true;
  const status = errorStatus(error);
  if (status === null || (error as {retryable?: unknown}).retryable === true) return false;
  return status >= 400 && status <= 499 && !PASSING_STATUSES.includes(status);
}

/** Whether the owner has too much of this member to decide on. It passes once he has decided on some. */
export function hasNoRoom(error: unknown): boolean {
  return error instanceof KeloError && error.code === 'too_many_waiting';
}

/** Only a failure of the call itself is a refusal, never one to take its answer. */
export async function outcomeOf<T>(call: Promise<T>): Promise<{answer: T} | {refusal: unknown}> {
  try {
    return {answer: await call};
  } catch (refusal) {
    if (!isPermanentTeamError(refusal)) throw refusal;
    return {refusal};
  }
}

/** Whether the server has answered, and only this answer can't be read: the next call may get through. */
export function isUnreadable(error: unknown): boolean {
  return error instanceof KeloError && error.kind === 'invalid_output';
}

/** The status of the reply that a failure stands for, if any. */
export function errorStatus(error: unknown): number | null {
  const status = typeof error === 'object' && error !== null && 'status' in error && error.status;
  return typeof status === 'number' ? status : null;
}

/** How a server answers that doesn't have the feature at all. */
export function isNotOffered(error: unknown): boolean {
  const status = errorStatus(error);
  return status === 404 || status === 405;
}

/** Null from such a server. */
export async function ifOffered<T>(call: Promise<T>): Promise<T | null> {
  try {
    return await call;
  } catch (error) {
    if (isNotOffered(error)) return null;
    throw error;
  }
}

/** The wait after so many failures in a row. */
export function teamBackoffMs(failures: number): number {
  return Math.min(LONGEST_DELAY_MS, FIRST_DELAY_MS * 2 ** Math.max(0, failures - 1));
}

/** A retry further ahead than the longest wait was set by a clock that has been put right since. */
export function isBackingOff(retryAtMs: number, nowMs: number): boolean {
  const left = retryAtMs - nowMs;
  return left > 0 && left <= LONGEST_DELAY_MS;
}

/** `messageOf`, as long as a table keeps it. */
export function errorText(error: unknown): string {
  return messageOf(error).slice(0, ERROR_TEXT_MAX);
}

/**
 * `errorText` for the user's eyes: without SQL, in Russian where the disk is full, and with `malformed`
 * in place of a library's report.
 */
export function failureReason(error: unknown, malformed = BROKEN_CONTRACT): string {
  if (isFullDisk(error)) return NO_ROOM;
  if (!isMalformed(error)) return errorText(engineMessage(error));
  console.warn('team sync', errorText(error));
  return malformed;
}
