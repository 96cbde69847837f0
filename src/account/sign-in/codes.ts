/*
 * Words the hint for a sent code and tells the forms when enough has been typed to enable their
 * buttons.
 */
import type {AuthCodeSent} from '#/server/formats/account';

const PHONE_DIGITS = 10;

/**
 * Keyed by the channel type, so a new channel won't compile until it has a hint.
 */
const HINTS: Record<AuthCodeSent['channel'], (length: number) => string> = {
  call: length =>
    `Сейчас позвоним. Брать трубку не нужно - введите ${length} последние цифры номера, с которого звонят.`,
  voice: length => `Сейчас позвоним и продиктуем код из ${length} цифр - возьмите трубку.`,
  sms: length => `Отправили SMS с кодом из ${length} цифр.`,
  test: length => `Тестовый номер: введите тестовый код (${length} цифры).`,
  email: length => `Отправили письмо с кодом из ${length} цифр. Нет письма - загляните в «Спам».`,
};

/** Follows the channel that the server chose, which need not be the one asked for. */
export function channelHint({channel, length}: AuthCodeSent): string {
  return HINTS[channel](length);
}

export function isWholePhone(typed: string): boolean {
  // Counts digits only: "+7 900 000-00-00" has 11 and "900 000-00-00" has 10, so both pass.
  return typed.replace(/\D/g, '').length >= PHONE_DIGITS;
}

export function isWholeCode(typed: string, sent: AuthCodeSent): boolean {
  // A minimum, not an exact length.
  return typed.trim().length >= sent.length;
}
