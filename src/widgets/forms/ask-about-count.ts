import type {Proceeding} from '#/ui/dialogs/ask-despite';
import {askDespite} from '#/ui/dialogs/ask-despite';

/** Before two sacks are booked as two kilos. */
export function askAboutCount(doubts: readonly string[], proceed: Proceeding): void {
  askDespite('Проверьте количество', doubts, proceed, {mend: 'Пересчитать'});
}
