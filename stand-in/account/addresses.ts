import {z} from 'zod';

/** A number as it is kept and shown, or null. Without a country's code it is a Russian one. */
export function phoneNumber(typed: string): string | null {
  const digits = typed.replace(/[\s()\-–.]/g, '');
  const russian = /^(?:\+7|7|8)?((?!89)[3-9]\d{9})$/.exec(digits);
  if (russian && !/^7\d{9}$/.test(digits)) return `+7${russian[1]}`;
  return /^\+[1-689]\d{9,14}$/.test(digits) ? digits : null;
}

export const PhoneSchema = z
  .string()
  .transform(typed => phoneNumber(typed) ?? '')
  .refine(phone => phone !== '', 'Проверьте номер телефона.');

export const EmailSchema = z
  .string()
  .transform(typed => typed.trim().toLowerCase())
  .refine(
    email =>
      email.length <= 254 && /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(email) && !/\p{Cc}/u.test(email),
    'Проверьте адрес почты.',
  );
