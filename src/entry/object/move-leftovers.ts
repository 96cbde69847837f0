/*
 * Offers the places where the leftovers of an object can go and moves them to the one that is
 * pressed. The dialog is built from the stock as it is on opening, while the move itself runs only
 * on the press.
 */
import {seedDeps} from '#/db/app-db';
import type {Database} from '#/db/database';
import {bookDay} from '#/domain';
import {listObjects} from '#/ledger/objects/objects';
import {hasOtherDevice} from '#/ledger/stock/elsewhere';
import {moveAllFromObject, refusedWay} from '#/ledger/stock/moves';
import {movableStock, objectStock} from '#/ledger/stock/warehouse';
import {appAlert} from '#/ui/dialogs/app-alert';
import {attempt} from '#/ui/errors/show-error';
import {leftoverDialog} from './object-menu';

/** Asks where the user's own material on the object goes, and moves it. */
export function moveLeftovers(db: Database, objectId: string): void {
  const moveTo = (to: string | null, place: string) => {
    // The day is taken at the press, not when the dialog opened. A count of zero gets a text of
    // its own.
    const moved = moveAllFromObject(db, objectId, to, bookDay(new Date()), seedDeps);
    appAlert(
      'Остатки перемещены',
      moved > 0 ? `${place}: позиций ${moved}.` : 'Своего материала на объекте нет.',
    );
  };
  // The object itself and those to which a move would be refused are not offered.
  const others = listObjects(db).filter(({id}) => id !== objectId && !refusedWay(db, objectId, id));
  const stock = objectStock(db, objectId);
  const {title, message, destinations} = leftoverDialog(
    movableStock(db, objectId, stock),
    others,
    stock.some(({customer}) => customer > 0),
    hasOtherDevice(db),
  );
  appAlert(title, message, [
    ...destinations.map(({text, to}) => ({text, onPress: () => attempt(() => moveTo(to, text))})),
    {text: 'Отмена', style: 'cancel'},
  ]);
}
