import type {OwnerRequest} from '#/server/formats/team/requests';
import {errorText} from '#/sync/pass/failures';
import {MaterialChoiceNeeded} from './material-choice';
import {MaterialLacking} from './waiting-purchase';

export interface ApplyError {
  reason: string;
  /** The owner may have to choose a material. */
  needsChoice: boolean;
  /** The request for a purchase that may bring it, once it is accepted. */
  purchaseId?: string;
}

// Kept for the life of the process only: the next pass brings back whatever still holds.
const errors = new Map<string, ApplyError>();
const settled = new Set<string>();
const lost = new Set<string>();
const swept = new Map<string, number>();

/** Why the last try to enter the request in the books failed. */
export function applyError(requestId: string): ApplyError | undefined {
  return errors.get(requestId);
}

export function rememberApplyError(requestId: string, error: unknown): void {
  const needsChoice = error instanceof MaterialChoiceNeeded;
  const purchaseId = error instanceof MaterialLacking ? error.purchaseId : undefined;
  errors.set(requestId, {reason: errorText(error), needsChoice, purchaseId});
}

/** The server calls it applied, but its records went with a phone and could not be made again. */
export function rememberLost(requestId: string, error: unknown): void {
  rememberApplyError(requestId, error);
  lost.add(requestId);
}

export function lostRequestIds(): string[] {
  return [...lost];
}

/** Accepted, and as far as is known not in the books. */
export function isUnposted({id, status}: Pick<OwnerRequest, 'id' | 'status'>): boolean {
  return status === 'approved' || (status === 'applied' && lost.has(id));
}

/** It made no records, and the server refuses to call that applied. */
export function isSettled(requestId: string): boolean {
  return settled.has(requestId);
}

export function settle(requestId: string): void {
  errors.delete(requestId);
  settled.add(requestId);
}

/** The books were searched for what is left of this many undone acceptances of the request. */
export function isSwept(requestId: string, undone: number): boolean {
  return swept.get(requestId) === undone;
}

export function markSwept(requestId: string, undone: number): void {
  swept.set(requestId, undone);
}

export function forgetOutcome(requestId: string): void {
  errors.delete(requestId);
  settled.delete(requestId);
  lost.delete(requestId);
}

export function forgetOutcomes(): void {
  errors.clear();
  settled.clear();
  lost.clear();
  swept.clear();
}
