/*
 * After a record is corrected, offers to correct another one that was told as «столько же». Either
 * the dialog leads to that record with the new quantity filled in, or `done` is called.
 */
import {router} from 'expo-router';
import type {Database} from '#/db/database';
import {dayInWords, qtyWithUnit} from '#/domain';
import type {OutputForEdit} from '#/ledger/output/output-edits';
import type {OutputLine} from '#/ledger/output/outputs';
import {objectWorksByIds} from '#/ledger/prices/object-price-list';
import {toldAsMuch} from '#/recognition/voice/told-as-much';
import {appAlert} from '#/ui/dialogs/app-alert';
import {qtyToInput} from '#/ui/numbers/typed-numbers';

/** Leads from a corrected record to the one that was told by its volume; `done` where there is none, or that is right. */
export function askAboutAsMuch(
  db: Database,
  before: OutputForEdit,
  corrected: readonly OutputLine[],
  done: () => void,
): void {
  const told = toldAsMuch(db, before, corrected);
  const [work] = told ? objectWorksByIds(db, [told.work]) : [];
  // Also covers a work that its id no longer finds. Past this point `done` runs only from
  // «Оставить»; the other button navigates and leaves it uncalled.
  if (!told || !work) return done();
  const [was, is] = [told.was, told.is].map(qty => qtyWithUnit(qty, work.unit));
  const params = {editId: told.id, lineId: told.work, qty: qtyToInput(told.is)};
  // Replaces the current screen, so going back does not return to the form of the record just
  // corrected.
  const correct = () => router.replace({pathname: '/output/new', params});
  appAlert(
    'Исправить и следующую запись?',
    `${dayInWords(told.day)} вы сказали «столько же», а записано ${was}: «${work.name}».`,
    [
      {text: `Исправить: ${was} → ${is}`, onPress: correct},
      {text: 'Оставить', style: 'cancel', onPress: done},
    ],
  );
}
