/*
 * Brings a record back from the trash, at once if nothing like it was entered since, or after a
 * question that depends on what was found: work, a payment or a purchase.
 */
import {router} from 'expo-router';
import {seedDeps} from '#/db/app-db';
import type {Database} from '#/db/database';
import {askAboutPaid} from '#/entry/cash/useBookCash';
import {acceptRepeated} from '#/ledger/dismissed-findings';
import {enteredAgain} from '#/ledger/trash/entered-again';
import {restoreFromTrash} from '#/ledger/trash/restore';
import {attempt} from '#/ui/errors/show-error';
import {askAboutBought, purchaseRoute} from '#/widgets/forms/ask-about-bought';
import {askAboutRecorded} from '#/widgets/forms/useWorkQuestion';

/** For the button that brings a record back: where it was entered again meanwhile, the user is asked first. */
export function askToRestore(db: Database, trashId: string, onRestored: () => void): void {
  // Whatever settle writes shares the transaction with the restore, so if either fails, neither
  // stays and onRestored isn't called.
  const restore = (settle?: (tx: Database) => void) => {
    const write = (tx: Database) => {
      restoreFromTrash(tx, trashId, seedDeps);
      settle?.(tx);
    };
    if (attempt(() => db.transaction(write))) onRestored();
  };
  attempt(() => {
    const {work, bought, paid, entry} = enteredAgain(db, trashId, seedDeps) ?? {};
    const again = {
      text: 'Вернуть всё равно',
      // Having said "anyway", the user also has the repetition accepted, provided there is an
      // entry to accept it for.
      onPress: () => restore(tx => entry && acceptRepeated(tx, entry, seedDeps)),
    };
    if (work) return askAboutRecorded(work, again);
    if (paid) return askAboutPaid(db, paid, again);
    // Nothing similar was found, so there is nothing to ask.
    if (!bought) return restore();
    const open = () => router.push(purchaseRoute(bought.purchases[0].id));
    askAboutBought(
      db,
      bought,
      [],
      [
        {text: 'Открыть закупку', onPress: open},
        {...again, style: 'destructive'},
      ],
    );
  });
}
