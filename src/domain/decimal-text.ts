const DIGIT_GROUP = /\B(?=(\d{3})+$)/g;

/** Groups by hand: the phone engines' `Intl` disagree on which blank stands between the groups. */
export function groupThousands(digits: string): string {
  return digits.replace(DIGIT_GROUP, '\u00a0');
}

/** What a person typed or pasted, with a decimal point and without blanks and the ruble sign. */
export function typedNumber(text: string): string {
  return text.replace(/[\s₽]/g, '').replace(',', '.');
}
