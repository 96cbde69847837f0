import {formatDate, toIsoDate} from '#/domain';
import {askDespite} from '#/ui/dialogs/ask-despite';

/** For the button that books what was done or paid on a day: one to come is mostly a slip of the finger. */
export function askAboutDay(day: string | null | undefined, book: () => void): void {
  const today = toIsoDate(new Date());
  const doubts =
    day && day > today
      ? [
          `Указано ${formatDate(day)}, а сегодня ${formatDate(today)}. Запись войдёт в отчёты только с указанного дня.`,
        ]
      : [];
  askDespite('Этот день ещё не наступил', doubts, {text: 'Сохранить всё равно', onPress: book});
}
