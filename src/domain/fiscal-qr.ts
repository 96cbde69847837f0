import {isIsoDate} from './dates';
import type {Money} from './money';

export interface FiscalQr {
  /** The scanned text, trimmed. */
  raw: string;
  docDate: string;
  total: Money;
  /** Fiscal storage, document and sign: digits kept as text for their leading zeros. */
  fn: string;
  fd: string;
  fp: string;
  /** The shop gave money back. */
  isReturn: boolean;
}

const LONGEST_CODE = 300;

/** Not `URLSearchParams`: it decodes "%" and "+", and the values here are taken as printed. */
function readPairs(text: string): Map<string, string> {
  const pairs = new Map<string, string>();
  for (const piece of text.split('&')) {
    const [key, value] = piece.split('=');
    if (key && value !== undefined) pairs.set(key, value);
  }
  return pairs;
}

function readDate(value = ''): string | null {
  const parts = /^(\d{4})(\d{2})(\d{2})T\d{4}(\d{2})?$/.exec(value);
  if (!parts) return null;
  const date = `${parts[1]}-${parts[2]}-${parts[3]}`;
  return isIsoDate(date) ? date : null;
}

function readSum(value = ''): Money | null {
  const parts = /^(\d+)(?:\.(\d{1,2}))?$/.exec(value);
  if (!parts) return null;
  const total = Number(parts[1] + (parts[2] ?? '').padEnd(2, '0'));
  return Number.isSafeInteger(total) ? total : null;
}

function readDigits(value = ''): string | null {
  return /^\d+$/.test(value) ? value : null;
}

/** The QR code of a Russian cash-register receipt; null for any other text. */
export function parseFiscalQr(text: string): FiscalQr | null {
  const raw = text.trim();
  if (raw.length > LONGEST_CODE || !raw.includes('fn=')) return null;
  const pairs = readPairs(raw);
  const docDate = readDate(pairs.get('t'));
  const total = readSum(pairs.get('s'));
  const fn = readDigits(pairs.get('fn'));
  const fd = readDigits(pairs.get('i'));
  const fp = readDigits(pairs.get('fp'));
  if (docDate === null || total === null || !fn || !fd || !fp) return null;
  return {raw, docDate, total, fn, fd, fp, isReturn: pairs.get('n') === '2'};
}
