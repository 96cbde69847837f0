import {askForRates} from '#/crews/rates/changed-rates';
import {seedDeps} from '#/db/app-db';
import {acceptRepeated} from '#/ledger/dismissed-findings';
import type {AcceptedRates} from '#/server/client/team/request-calls';
import type {OwnerRequest} from '#/server/formats/team/requests';
import type {MaterialChoices} from '#/team/owner/apply/material-choice';
import {recordedBefore} from '#/team/owner/apply/recorded-before';
import {askAboutRecorded} from '#/widgets/forms/useWorkQuestion';
import type {OwnerSession} from './owner-session';
import {acceptNow} from './owner-session';
import type {Decisions} from './useDecisions';

/** For the button that accepts a request, or enters an accepted one in the books. */
export function askToAccept(
  session: OwnerSession,
  req: OwnerRequest,
  choices: MaterialChoices,
  run: Decisions['run'],
): void {
  const {db} = session;
  const accept = (rates: AcceptedRates) => acceptNow(session, req, choices, rates);
  const recorded = recordedBefore(db, req);
  if (!recorded) return askForRates(req, rates => run(() => accept(rates)));
  const acceptAgain = async (rates: AcceptedRates) => {
    await accept(rates);
    const {object_id, date} = req;
    if (date) acceptRepeated(db, {date, object_id, amount: recorded.total}, seedDeps);
  };
  askAboutRecorded(
    recorded,
    {
      text: 'Принять ещё раз',
      onPress: () => askForRates(req, rates => run(() => acceptAgain(rates))),
    },
    {
      advice:
        'Если бригада прислала её дважды, отклоните эту запись. ' +
        'Если вы внесли её сами, удалите свою запись и примите эту, иначе бригада не получит за неё.',
    },
  );
}
