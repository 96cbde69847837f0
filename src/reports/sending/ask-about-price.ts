import {seedDeps} from '#/db/app-db';
import type {Database} from '#/db/database';
import {appAlert} from '#/ui/dialogs/app-alert';
import {attempt} from '#/ui/errors/show-error';
import type {PaidBeyond} from './price-for-all';

/** Once the work that it was paid for is booked; `done` after the answer, or if there is nothing to ask. */
export function askAboutPrice(db: Database, paid: PaidBeyond | null, done: () => void): void {
  if (!paid) return done();
  appAlert('Это цена за всё?', paid.text, [
    ...paid.settle.map(({label: text, book}) => {
      return {text, onPress: () => (attempt(() => book(db, seedDeps)), done())};
    }),
    {text: 'Нет', style: 'cancel', onPress: done},
  ]);
}
