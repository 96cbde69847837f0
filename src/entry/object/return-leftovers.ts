/*
 * Asks about the customer's leftover material and, on a yes, books its return for the object. The
 * stock lines passed in serve the text alone: the booking gets the object's id and no amounts.
 */
import {seedDeps} from '#/db/app-db';
import type {Database} from '#/db/database';
import {qtyWithUnit} from '#/domain';
import {returnToCustomer} from '#/ledger/buying/customers-leftovers';
import type {StockLine} from '#/ledger/stock/warehouse';
import {appAlert} from '#/ui/dialogs/app-alert';
import {attempt} from '#/ui/errors/show-error';

export const RETURN_TO_CUSTOMER = 'Вернуть заказчику';

/** Asks whether the customer has taken back what is left of his material, and lets it go. */
export function returnLeftovers(db: Database, objectId: string, lines: readonly StockLine[]): void {
  // Takes `line.customer` and no other amount of the line, so the question speaks of the
  // customer's material.
  const amounts = lines.map(line => `${line.name} - ${qtyWithUnit(line.customer, line.unit)}`);
  const advice =
    'Что ушло в работу, сначала спишите. Забрал не всё - уменьшите количество в записи «Материал заказчика».';
  appAlert('Заказчик забрал остаток?', `${amounts.join('\n')}\n\n${advice}`, [
    {text: 'Отмена', style: 'cancel'},
    {text: 'Да, забрал', onPress: () => attempt(() => returnToCustomer(db, objectId, seedDeps))},
  ]);
}
