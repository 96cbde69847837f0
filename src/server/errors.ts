import {ZodError} from 'zod';
import type {ServerErrorKind} from '#/domain';

export const BROKEN_CONTRACT = 'ответ сервера не по контракту';

/** A failed request. The message is Russian text or the server's own; the user gets `messageOf` it. */
export class KeloError extends Error {
  override name = 'KeloError';

  constructor(
    readonly kind: ServerErrorKind,
    message: string,
    /** The status of the reply; absent where no reply was judged. */
    readonly status?: number,
    /** The unusable reply or model answer. */
    readonly raw?: string,
    /** For a used-up quota: the day it starts anew. */
    readonly resetsAt?: string,
    /** The server's name for the refusal, where a program has to know it. */
    readonly code?: string,
  ) {
    super(message);
  }

  get retryable(): boolean {
    return this.kind === 'network' || this.kind === 'server';
  }
}

/** Whether the request has found no network, or lost it. */
export function isOffline(error: unknown): boolean {
  return error instanceof KeloError && error.kind === 'network';
}

/** Whether the server has answered with one of these. */
export function hasStatus(error: unknown, ...statuses: readonly number[]): boolean {
  return error instanceof KeloError && statuses.includes(error.status ?? 0);
}

/** `kept` names what waits for the consent. */
export function noConsent(kept?: string): KeloError {
  const wait = kept ? `\n\n${kept} - разберу сразу после согласия.` : '';
  return new KeloError(
    'consent',
    `Нужно согласие на распознавание: голос и документы обрабатывает модель ИИ (Сингапур, Китай).${wait}`,
  );
}

/** A failure of the schema library or of JSON. */
export function isMalformed(error: unknown): boolean {
  return error instanceof ZodError || error instanceof SyntaxError;
}
