import {messageOf} from '#/domain';
import type {TeamApi} from '#/server/client/team/team-api';
import {KeloError} from '#/server/errors';

const LONGEST_MESSAGE = 300;

export interface LoginResult {
  /** All but "retry" are final. */
  kind: 'approved' | 'denied' | 'rejected' | 'retry';
  text: string;
}

const DENIED: LoginResult = {kind: 'denied', text: 'Вход отклонён.'};

export async function approveLogin(api: TeamApi, id: string, number: number): Promise<LoginResult> {
  try {
    await api.approvePortalRequest(id, number);
    return {kind: 'approved', text: 'Вход разрешён'};
  } catch (error) {
    return failed(error);
  }
}

export async function denyLogin(api: TeamApi, id: string): Promise<LoginResult> {
  try {
    await api.denyPortalRequest(id);
    return DENIED;
  } catch (error) {
    // A request that is gone lets nobody in. After any other refusal the computer may be in.
    const status = statusOf(error);
    return status === 404 || status === 410 ? DENIED : failed(error);
  }
}

function failed(error: unknown): LoginResult {
  const status = statusOf(error);
  const message = messageOf(error).slice(0, LONGEST_MESSAGE);
  return status === undefined || status === 429 || status >= 500
    ? {kind: 'retry', text: `Не получилось отправить: ${message}. Попробуйте ещё раз.`}
    : {kind: 'rejected', text: message};
}

/** None unless the server has refused the answer: after a reply that can't be read it may stand. */
function statusOf(error: unknown): number | undefined {
  return error instanceof KeloError && error.kind !== 'invalid_output' ? error.status : undefined;
}
