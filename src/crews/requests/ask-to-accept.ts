import {router} from 'expo-router';
import {askAboutPrices} from '#/assistant/audit/ask-about-prices';
import {askForRates} from '#/crews/rates/changed-rates';
import {seedDeps} from '#/db/app-db';
import {acceptRepeated} from '#/ledger/dismissed-findings';
import type {AcceptedRates} from '#/server/client/team/request-calls';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {crewsShare} from '#/team/owner/apply/labor';
import type {MaterialChoices} from '#/team/owner/apply/material-choice';
import {boughtBefore, purchaseSent, recordedBefore} from '#/team/owner/apply/recorded-before';
import {packedLines} from '#/team/owner/inbox/packed-lines';
import {askDespite} from '#/ui/dialogs/ask-despite';
import {askAboutBought, purchaseRoute} from '#/widgets/forms/ask-about-bought';
import {askAboutRecorded} from '#/widgets/forms/useWorkQuestion';
import {editInPacks} from './edit-form';
import type {OwnerSession} from './owner-session';
import {acceptNow} from './owner-session';
import type {Decisions} from './useDecisions';

const AGAIN = 'Принять ещё раз';
const SENT_TWICE = 'Если бригада прислала её дважды, отклоните эту запись. ';
const MISTYPED = 'Если это опечатка, отклоните запись с этой причиной: бригада её исправит.';

/** For the button that accepts a request, or enters an accepted one in the books. */
export function askToAccept(
  session: OwnerSession,
  req: OwnerRequest,
  choices: MaterialChoices,
  run: Decisions['run'],
): void {
  const {db, client, space} = session;
  const packed = packedLines(db, req, choices);
  const correct = () =>
    run(async () => client.team.ownerEdit(space, req.id, editInPacks(db, req, packed)));
  askDespite(
    'Проверьте списание',
    Array.from(packed.values(), ({text}) => text),
    {text: 'Принять как есть', onPress: () => askAboutRepeat(session, req, choices, run)},
    {ways: [{text: 'Исправить: это упаковки', onPress: correct}]},
  );
}

function askAboutRepeat(
  session: OwnerSession,
  req: OwnerRequest,
  choices: MaterialChoices,
  run: Decisions['run'],
): void {
  const {db} = session;
  const accept = (rates: AcceptedRates) => acceptNow(session, req, choices, rates);
  const proceed = () => askForRates(req, rates => run(() => accept(rates)));
  const recorded = recordedBefore(db, req);
  if (recorded) {
    const acceptAgain = async (rates: AcceptedRates) => {
      await accept(rates);
      const {object_id, date} = req;
      if (date) acceptRepeated(db, {date, object_id, amount: recorded.total}, seedDeps);
    };
    return askAboutRecorded(
      recorded,
      {text: AGAIN, onPress: () => askForRates(req, rates => run(() => acceptAgain(rates)))},
      {
        advice: `${SENT_TWICE}Если вы внесли её сами, удалите свою запись и примите эту, иначе бригада не получит за неё.`,
      },
    );
  }
  const purchase = purchaseSent(db, req, choices);
  if (!purchase) return proceed();
  const askAgain = () => {
    const bought = boughtBefore(db, req, purchase);
    if (!bought) return proceed();
    // What is used of the user's own can go only once this one is there; until it has, the data check reminds him.
    const advice =
      crewsShare(req) > 0
        ? `${SENT_TWICE}Если вы внесли её сами, примите эту и удалите свою, иначе бригада не получит за неё.`
        : 'Если это одна и та же закупка, отклоните эту запись.';
    const open = () => router.push(purchaseRoute(bought.purchases[0].id));
    askAboutBought(
      db,
      bought,
      [`\n${advice}`],
      [
        {text: 'Открыть закупку', onPress: open},
        {text: AGAIN, style: 'destructive', onPress: proceed},
      ],
    );
  };
  // What is accepted already can't be rejected any more.
  if (req.status !== 'pending') return askAgain();
  askAboutPrices(db, purchase, null, askAgain, {advice: MISTYPED});
}
