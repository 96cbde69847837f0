/*
 * Asks before a stored record is deleted, then closes the screen and leaves the deletion waiting
 * for an undo. A press first rehearses the deletion, then gathers every consequence worth telling
 * into one alert. Only the destructive button of that alert starts the closing and hands the real
 * deletion to deleteWithUndo.
 */
import {useRef} from 'react';
import {seedDeps} from '#/db/app-db';
import {rehearse} from '#/db/immediately';
import {formatDate, formatRub} from '#/domain';
import {incomeHead} from '#/entry/purchase/ask-about-income';
import {movedText, writtenOffHead} from '#/entry/purchase/ask-about-following';
import {getPurchaseForEdit, paidBesides} from '#/ledger/buying/purchase-edits';
import {incomeFor, writtenOffByHand} from '#/ledger/money/returned-goods';
import {crewPay, crewPayText} from '#/team/owner/inbox/crew-pay';
import {attempt} from '#/ui/errors/show-error';
import {useClosing} from '#/ui/hooks/useClosing';
import {Button} from '#/ui/kit/Button';
import {leave} from '#/ui/navigation/leave';
import {deleteWithUndo} from '#/ui/undo/pending-delete';
import {useWorkspaceActions, useWorkspaceDb} from '#/ui/workspace/context';
import type {StoredRecord} from './deletion';
import {deleteRecord, recordLabel} from './deletion';
import {openCrewsRecord, TO_CREWS_RECORD} from './FromCrew';
import {recordWarning} from './record-warning';

/** Deletes the record of an edit screen, which closes at once; for a while it can be brought back. */
export function DeleteRecordButton({kind, id, objectId, date}: StoredRecord) {
  const db = useWorkspaceDb();
  const {appAlert} = useWorkspaceActions();
  const closing = useClosing();
  // Two quick taps ask twice.
  const requested = useRef(false);
  const label = recordLabel(kind);

  // The flag is set only after closing has begun, so a refusal there leaves the button usable,
  // while a second confirmed alert does nothing.
  const request = () => {
    if (requested.current || !attempt(closing.begin)) return;
    requested.current = true;
    // The key has the form under which the feeds name their events, such as "cash-17", so that a
    // list can hide the record while it waits.
    deleteWithUndo(
      `${kind}-${id}`,
      `${label} за ${formatDate(date)}`,
      // Runs when this screen is gone, so a refusal must not depend on it.
      () => void attempt(() => deleteRecord(db, kind, id, seedDeps)),
      () => {},
    );
    leave('/');
  };
  const ask = () => {
    // Refused after the five seconds, the record would come back to somebody who has gone on.
    if (!attempt(() => rehearse(db, tx => deleteRecord(tx, kind, id, seedDeps)))) return;
    const warning = recordWarning(db, {kind, id, objectId, date});
    const pay = crewPay(db, id);
    // False for every other kind, which turns off the questions about income, moved goods,
    // write-offs and side expenses below.
    const bought = kind === 'purchase' && getPurchaseForEdit(db, id);
    const income = bought && incomeFor(db, bought.purchase);
    const told =
      income &&
      `${incomeHead(income)}. Если это деньги за возврат, удалите и его: иначе они посчитаются дважды.`;
    const besides = (bought ? paidBesides(db, bought.purchase) : []).map(
      ({note, amount}) =>
        `Удалится и расход «${note}» ${formatRub(amount)}. Если его не вернули, внесите его заново.`,
    );
    const moved = bought && movedText(db, bought);
    // The empty item list stands for the purchase after deletion, when none of its goods are left.
    const returned = (bought ? writtenOffByHand(db, bought, {items: []}) : []).map(
      one => `${writtenOffHead(db, one)}. Если это тот же возврат, удалите и списание.`,
    );
    // Empty, null and false entries vanish here, and so does a crew's pay of zero.
    const texts = [
      pay?.amount && crewPayText(pay),
      warning,
      told,
      moved,
      ...returned,
      ...besides,
    ].flatMap(text => text || []);
    // With nothing to warn of, the text only mentions the five seconds. The way to the crew's
    // record is offered just when there is pay to speak of.
    appAlert(`Удалить: ${label}?`, texts.join('\n\n') || 'Пять секунд можно будет вернуть.', [
      {text: 'Отмена', style: 'cancel'},
      ...(pay?.amount
        ? [{text: TO_CREWS_RECORD, onPress: () => openCrewsRecord(pay.requestId)}]
        : []),
      {text: 'Удалить', style: 'destructive', onPress: request},
    ]);
  };
  return <Button title="Удалить" icon="trash-2" kind="danger" onPress={ask} />;
}
