import {z} from 'zod';
import type {Family} from '../frame/family';
import {route} from '../frame/family';
import {Refusal} from '../frame/refusal';

/** Each of the families removes what it holds for the account; its devices stay, signed out. */
export function accountDeletion(families: readonly Family[]): Family {
  return {
    routes: [
      route('POST /auth/delete-account', {
        access: 'account',
        json: z.object({confirm: z.string()}),
        answer(call, {confirm}) {
          if (confirm.trim().toUpperCase() !== 'УДАЛИТЬ') {
            throw new Refusal(400, 'Чтобы подтвердить, введите УДАЛИТЬ.');
          }
          for (const family of families) family.forgetAccount?.(call, call.accountId);
          call.store.run('DELETE FROM accounts WHERE id = ?', call.accountId);
        },
      }),
    ],
  };
}
