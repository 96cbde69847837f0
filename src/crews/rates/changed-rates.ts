import {formatRub} from '#/domain';
import type {AcceptedRates} from '#/server/client/team/request-calls';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {appAlert} from '#/ui/dialogs/app-alert';

type Priced = Pick<OwnerRequest, 'total' | 'total_before'>;

/** What the crew gets by the rate of before; null where it is today's. */
export function earlierPay({total_before}: Priced): string | null {
  return typeof total_before === 'number' ? formatRub(total_before) : null;
}

/**
 * Accepts at once, unless the rate has changed since the crew did its work: an agreement on a new one doesn't say from
 * which work on it counts.
 */
export function askForRates(priced: Priced, accept: (rates: AcceptedRates) => void): void {
  const earlier = earlierPay(priced);
  if (!earlier) return accept('today');
  appAlert(
    'По какой расценке принять?',
    'Расценка бригады изменилась после этой работы. Выберите ту, о которой договорились.',
    [
      {text: `По прежней: ${earlier}`, onPress: () => accept('before')},
      {text: `По новой: ${formatRub(priced.total ?? 0)}`, onPress: () => accept('today')},
      {text: 'Отмена', style: 'cancel'},
    ],
  );
}
