import {inLine} from '#/domain';
import type {AccountView} from '#/server/formats/account';
import {SupportIdSchema} from '#/server/formats/account';

export const PROFILE_TITLE = 'Профиль и план';
export const SUPPORT_ID_LABEL = 'Номер для поддержки';

const EMAIL = /^[a-z0-9._%+-]{1,64}@(?:[a-z0-9-]+\.)+[a-z]{2,}$/;
const LONGEST_EMAIL = 254;

export function normalizeEmail(text: string): string {
  return text.trim().toLowerCase();
}

export function isEmail(text: string): boolean {
  const email = normalizeEmail(text);
  return email.length <= LONGEST_EMAIL && EMAIL.test(email);
}

export function accountLabel(account: AccountView | null | undefined): string {
  if (!account) return 'не подключён';
  return inLine(account.phone, account.email) || 'подключён';
}

/** The number by which support finds the account; null unless it has its exact form. */
export function supportIdOf(account: AccountView | null | undefined): string | null {
  return SupportIdSchema.safeParse(account?.support_id).data ?? null;
}

export function supportLine(supportId: string): string {
  return `${SUPPORT_ID_LABEL}: ${supportId}`;
}

/** Whether the number is on the clipboard now; a browser may refuse only after a while. */
export async function copySupportId(
  supportId: string | null,
  write: (text: string) => unknown,
): Promise<boolean> {
  if (!supportId) return false;
  try {
    await write(supportId);
    return true;
  } catch {
    return false;
  }
}
