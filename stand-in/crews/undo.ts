/*
 * Decides how the undoing of an accepted request moves on: a crew asks, the owner keeps the
 * acceptance or starts the undo, and the owner's phone confirms or reports failure. Each function
 * writes nothing itself: it returns the fields to change, null when a repeated call has nothing to
 * add, or throws a refusal. The phase goes from null to 'requested', then back to null on success
 * or to 'failed', from which it can be started again.
 */
import {Refusal} from '../frame/refusal';
import type {Services} from '../frame/services';
import type {Changes, CrewRequest} from './requests';
import {assertNotBilled, isAccepted, wrongStatus} from './requests';

const NOT_RUNNING = 'Отмена приёмки не начата';

export function askToUndo({clock}: Services, request: CrewRequest, reason: string | null): Changes {
  if (!isAccepted(request)) throw new Refusal(409, 'Запись не принята - отменять нечего');
  assertNotBilled(request);
  // Asking again with the same reason changes nothing while the question is open. A new reason, or
  // a question already answered, opens it afresh with a new time and no answer.
  const isOpen = request.unaccept_requested_at !== null && request.unaccept_answer === null;
  if (isOpen && request.unaccept_reason === reason) return null;
  return {
    unaccept_reason: reason,
    unaccept_requested_at: clock.now(),
    unaccept_answer: null,
    unaccept_note: null,
    unaccept_answered_at: null,
  };
}

export function keepAccepted(
  {clock}: Services,
  request: CrewRequest,
  note: string | null,
): Changes {
  if (!isAccepted(request)) throw wrongStatus(request);
  const ended = {unaccept_phase: null, unaccept_error: null};
  if (!request.unaccept_requested_at) {
    // Or what the owner has tried by himself would wait for him for good.
    if (request.unaccept_phase === 'failed') return ended;
    throw new Refusal(409, 'Бригада не просила отменить приёмку');
  }
  // The phone may already be taking the records out, so the acceptance can't be kept now.
  if (request.unaccept_phase === 'requested') throw new Refusal(409, 'Приёмка уже отменяется');
  // If an undo failed after the answer 'kept', this doesn't match, and the code below clears the
  // failure and renews the answer.
  if (request.unaccept_answer === 'kept' && !request.unaccept_phase) return null;
  return {
    unaccept_answer: 'kept',
    unaccept_note: note,
    unaccept_answered_at: clock.now(),
    ...ended,
  };
}

export function startUndo(request: CrewRequest): Changes {
  // Comes before the status check, so that a start repeated after the undo is done gives no change
  // instead of an error.
  if (request.unaccept_phase === 'requested' || request.unaccepted_at) return null;
  if (!isAccepted(request)) throw wrongStatus(request);
  assertNotBilled(request);
  return {unaccept_phase: 'requested', unaccept_error: null};
}

/** The owner's phone has taken the records of generation `gen` out of his books. */
export function confirmUndo({clock}: Services, request: CrewRequest, gen: number): Changes {
  // With apply_gen 3, a confirmation of 2 is stale and changes nothing, 3 is carried out if the
  // phase is 'requested', and 4 is refused.
  const isPresent = gen === request.apply_gen;
  if (gen < request.apply_gen || (isPresent && request.unaccepted_at)) return null;
  if (!isPresent || request.unaccept_phase !== 'requested') throw new Refusal(409, NOT_RUNNING);
  const now = clock.now();
  return {
    status: 'pending',
    decided_at: null,
    frozen: null,
    applied_at: null,
    applied_record_ids: null,
    unaccepted_at: now,
    unaccept_phase: null,
    ...(request.unaccept_requested_at && {
      unaccept_answer: 'undone',
      unaccept_note: null,
      unaccept_answered_at: now,
    }),
  };
}

export function failUndo(request: CrewRequest, error: string | null): Changes {
  if (request.unaccept_phase === 'failed') return null;
  if (request.unaccept_phase !== 'requested') throw new Refusal(409, NOT_RUNNING);
  return {unaccept_phase: 'failed', unaccept_error: error};
}
