/*
 * Leads the owner through the questions that come before a report is accepted. Doubts of the kind
 * `own` are settled first, one per call: the answer calls the function again with that doubt
 * removed and the decision noted. Once none is left, the final dialog opens, then the question
 * about rates, and `accept` gets the rates along with the collected decisions. Cancelling the
 * final dialog calls nothing.
 */
import {askForRates} from '#/crews/rates/changed-rates';
import {askAboutOwn} from '#/crews/requests/ask-about-own';
import type {Database} from '#/db/database';
import type {AcceptedRates} from '#/server/client/team/request-calls';
import type {OwnerReport} from '#/server/formats/team/crew-reports';
import type {Decision, Decisions} from '#/team/owner/inbox/noted-decisions';
import type {Doubt, Doubts} from '#/team/owner/inbox/report-doubts';
import {withLying} from '#/team/owner/inbox/report-doubts';
import {inboxViews} from '#/team/owner/inbox/stored-requests';
import type {DialogButton} from '#/ui/dialogs/app-alert';
import {appAlert} from '#/ui/dialogs/app-alert';
import {acceptQuestion} from './desk-texts';

/** Asks first about work that the owner has entered, too: that decides what is still to be written off. */
export function askToAcceptReport(
  db: Database,
  report: OwnerReport,
  doubts: Doubts,
  accept: (rates: AcceptedRates, decisions: Decisions) => void,
  decided: Decisions = new Map(),
): void {
  for (const [id, found] of doubts) {
    const own = found.find(doubt => doubt.kind === 'own');
    if (!own) continue;
    const others = found.filter(doubt => doubt !== own);
    // Both maps are copied, so the caller's doubts stay as they were. A decision replaces an
    // earlier one under the same id.
    const goOn = (left: readonly Doubt[], decision: Decision) =>
      askToAcceptReport(
        db,
        report,
        new Map(doubts).set(id, left),
        accept,
        new Map(decided).set(id, decision),
      );
    // The return ends this run of the loop; the next record is reached through the callbacks.
    // Replacing the owner's entry swaps the `lying` doubts of this record for those in
    // `own.besides`, while entering the work again keeps the others as they are.
    return askAboutOwn(
      own,
      again => goOn(others, {again}),
      replaced =>
        goOn([...others.filter(({kind}) => kind !== 'lying'), ...own.besides], {replaced}),
    );
  }

  const left = [...doubts.values()].flat();
  // Records already decided are left out of the question about rates.
  const waiting = report.lines
    .filter(({status}) => status === 'pending')
    .flatMap(({request_id: requestId}) => inboxViews(db, {requestId}));
  // Returns a handler, so that the rates are asked for on the press and not while the buttons are
  // being built.
  const take = (decisions: Decisions) => () =>
    askForRates(db, report, waiting, rates => accept(rates, decisions));
  // What is doubted is hardly ever right, and the debt stays: the way back comes first then.
  const isDoubted = left.some(({kind}) => kind !== 'lying');
  const style = isDoubted ? 'destructive' : 'default';
  // With `lying` as the sole kind, the first button is plain and the second, which accepts without
  // writing off, is destructive. Any other kind makes both destructive.
  const ways: DialogButton[] = left.some(({kind}) => kind === 'lying')
    ? [
        {text: 'Принять и списать', style, onPress: take(withLying(decided, doubts))},
        {text: 'Принять как есть', style: 'destructive', onPress: take(decided)},
      ]
    : [{text: 'Принять', style, onPress: take(decided)}];
  const back: DialogButton = {text: 'Отмена', style: isDoubted ? 'default' : 'cancel'};
  appAlert('Принять отчёт?', acceptQuestion(report, doubts), [back, ...ways], {cancelable: true});
}
