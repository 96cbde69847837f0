import {DomainError} from '#/db/domain-error';
import {isFullDisk, NO_ROOM} from '#/db/engine-message';
import {messageOf, NO_CONNECTION} from '#/domain';
import {LinkError} from '#/platform/link-address';
import {FormError} from './form-error';

export const SHARE_BUSY_TITLE = 'Окно «Поделиться» ещё занято';
export const SHARE_BUSY_TEXT =
  'Телефон ещё ждёт завершения прошлой отправки. Закройте приложение полностью (смахните из списка недавних) и откройте снова - отправка заработает. Копию без этого окна можно сделать в «Автокопия в папку» → «Сделать копию сейчас».';

const SHARE_BUSY_WORDS = 'Another share request is being processed';
/** Stands in for a message that would only repeat the title. */
const RETRY = 'Проверьте интернет и попробуйте ещё раз.';
const CAUSES_READ = 3;
const LONGEST_TEXT = 400;

/** What caused the error, nearest first, three levels deep. */
function causesOf(error: unknown): unknown[] {
  const causes: unknown[] = [];
  let current = error;
  while (causes.length < CAUSES_READ && current instanceof Error && current.cause != null) {
    current = current.cause;
    causes.push(current);
  }
  return causes;
}

export function isShareBusy(error: unknown): boolean {
  if (error == null) return false;
  return [error, ...causesOf(error)].some(level => messageOf(level).includes(SHARE_BUSY_WORDS));
}

/** The message of an unexpected failure with what lies behind it, for a screenshot to support. */
export function withCause(error: Error): string {
  const lines = [messageOf(error)];
  for (const text of causesOf(error).map(messageOf)) {
    if (text && !lines.includes(text)) lines.push(`Причина: ${text}`);
  }
  return lines.join('\n').slice(0, LONGEST_TEXT);
}

/** A full disk is the one such failure that the user can do something about. */
const withAdvice = (error: Error) =>
  isFullDisk(error) ? new Error(NO_ROOM, {cause: error}) : error;

/** The server room lies above this one, so its error is known by its name. */
function serverFailureKind(error: Error): string | null {
  return error.name === 'KeloError' && 'kind' in error ? String(error.kind) : null;
}

type ErrorDialog = {
  title: string;
  message: string;
  /** Recognition was refused for want of consent, which the user can give right away. */
  asksConsent?: boolean;
  /** Nobody foresaw this one: it belongs into the developer console too. */
  unexpected?: boolean;
};

export function describeError(error: unknown): ErrorDialog {
  if (isShareBusy(error)) return {title: SHARE_BUSY_TITLE, message: SHARE_BUSY_TEXT};
  if (!(error instanceof Error)) {
    return {title: 'Ошибка', message: 'Что-то пошло не так', unexpected: true};
  }
  const message = messageOf(error);
  if (error instanceof DomainError) return {title: 'Проверьте данные', message};
  if (error instanceof FormError) return {title: 'Ошибка', message};
  // The backup room lies above this one too.
  if (error instanceof LinkError || error.name === 'BackupError') return {title: 'Ошибка', message};
  switch (serverFailureKind(error)) {
    case null:
      return {title: 'Ошибка', message: withCause(withAdvice(error)), unexpected: true};
    case 'consent':
      return {title: 'Нужно согласие на распознавание', message, asksConsent: true};
    case 'network':
      return {title: 'Нет связи с сервером', message: message === NO_CONNECTION ? RETRY : message};
    default:
      return {title: 'Сервер', message};
  }
}
