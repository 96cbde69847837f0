import type {Database} from '#/db/database';
import {formatRub, pricePerUnit} from '#/domain';
import type {AcceptedRates} from '#/server/client/team/request-calls';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {worksAtTodaysPrice} from '#/team/owner/apply/prices-of-day';
import {appAlert} from '#/ui/dialogs/app-alert';

type Priced = Pick<OwnerRequest, 'total' | 'total_before'>;

/** What the crew gets by the rate of before; null where it is today's. */
export function earlierPay({total_before}: Priced): string | null {
  return typeof total_before === 'number' ? formatRub(total_before) : null;
}

const RATE_CHANGED =
  'Расценка бригады изменилась после этой работы. Выберите ту, о которой договорились.';

/** Neither answer changes what the customer pays. */
function customersPrices(db: Database, requests: readonly OwnerRequest[]): string | null {
  const works = worksAtTodaysPrice(db, requests);
  if (works.length === 0) return null;
  const prices = works.map(work => `«${work.name}» - ${pricePerUnit(work)}`).join(', ');
  return `Заказчику в обоих случаях пойдёт цена из прайса объекта: ${prices}. Если с ним договорились о другой, поставьте её в прайс до приёмки, а новую верните после.`;
}

/**
 * Accepts at once, unless the rate has changed since the crew did its work: an agreement on a new one doesn't say from
 * which work on it counts.
 */
export function askForRates(
  db: Database,
  priced: Priced,
  /** What is to be accepted by the rate. */
  requests: readonly OwnerRequest[],
  accept: (rates: AcceptedRates) => void,
): void {
  const earlier = earlierPay(priced);
  if (!earlier) return accept('today');
  appAlert(
    'По какой расценке принять?',
    [RATE_CHANGED, customersPrices(db, requests)].filter(Boolean).join('\n\n'),
    [
      {text: `По прежней: ${earlier}`, onPress: () => accept('before')},
      {text: `По новой: ${formatRub(priced.total ?? 0)}`, onPress: () => accept('today')},
      {text: 'Отмена', style: 'cancel'},
    ],
  );
}
