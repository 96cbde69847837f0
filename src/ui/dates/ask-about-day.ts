import {formatDate, toIsoDate} from '#/domain';
import {askDespite} from '#/ui/dialogs/ask-despite';

const EFFECTS = {
  record: 'Запись войдёт в отчёты только с указанного дня.',
  payment:
    'В «Деньги» сумма войдёт указанным днём, а долг, если это его оплата, уменьшится уже сейчас.',
};

/** For the button that books what was done or paid on a day: one to come is mostly a slip of the finger. */
export function askAboutDay(
  day: string | null | undefined,
  book: () => void,
  booked: keyof typeof EFFECTS = 'record',
): void {
  const today = toIsoDate(new Date());
  const doubts =
    day && day > today
      ? [`Указано ${formatDate(day)}, а сегодня ${formatDate(today)}. ${EFFECTS[booked]}`]
      : [];
  askDespite('Этот день ещё не наступил', doubts, {text: 'Сохранить всё равно', onPress: book});
}
