export type Tone = 'plus' | 'minus' | 'neutral';

/** A formatted amount taken apart, so that the kopecks can be drawn smaller. */
type MoneyParts = {sign: string; rub: string; kop: string};

const MONEY = /^([+\u2212-]?)(\d[\d \u00a0\u202f]*)(,\d{1,2})?[ \u00a0]₽$/;

export function splitMoney(text: string): MoneyParts | null {
  const match = MONEY.exec(text.trim());
  return match && {sign: match[1] ?? '', rub: match[2] ?? '', kop: match[3] ?? ''};
}

/** Above zero is owed to the user, below zero by the user. */
export function debtView(
  amount: number,
  format: (amount: number) => string,
): {text: string; tone: Tone} {
  if (amount > 0) return {text: `+${format(amount)}`, tone: 'plus'};
  if (amount < 0) return {text: `\u2212${format(-amount)}`, tone: 'minus'};
  return {text: format(0), tone: 'neutral'};
}

const MONTHS_DATIVE = [
  'январю',
  'февралю',
  'марту',
  'апрелю',
  'маю',
  'июню',
  'июлю',
  'августу',
  'сентябрю',
  'октябрю',
  'ноябрю',
  'декабрю',
];

/** How a month's figure compares with the month before, whose index this is: «+50 % к маю». */
export function compareCaption(current: number, previous: number, month: number): string | null {
  if (previous === 0) return null;
  const percent = Math.round(((current - previous) / Math.abs(previous)) * 100);
  const sign = percent > 0 ? '+' : percent < 0 ? '\u2212' : '±';
  return `${sign}${Math.abs(percent)}\u00a0% к ${MONTHS_DATIVE[month]}`;
}

export function share(part: number, whole: number): number {
  return whole > 0 ? Math.min(1, Math.max(0, part / whole)) : 0;
}
