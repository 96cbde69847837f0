/*
 * Leads from a press on the accept button through a chain of questions to the acceptance itself.
 * An unpaid purchase first raises the question of compensation; then the doubts about the request
 * are asked one by one, each dialog going on through a callback; after the last come the rates and
 * the calls that accept. What the answers settle gathers in one decision that lives as long as the
 * chain. Some dialogs also offer a way out, such as an edit or another record, which leaves the
 * chain without accepting.
 */
import {router} from 'expo-router';
import {askForRates} from '#/crews/rates/changed-rates';
import {seedDeps} from '#/db/app-db';
import type {Money} from '#/domain';
import {formatRub} from '#/domain';
import type {OwnerEdit} from '#/server/client/team/request-calls';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {crewsShare} from '#/team/owner/apply/labor';
import type {MaterialChoices} from '#/team/owner/apply/material-choice';
import type {AcceptanceDoubt} from '#/team/owner/inbox/acceptance-doubts';
import {acceptanceDoubts} from '#/team/owner/inbox/acceptance-doubts';
import {isUnpaid} from '#/team/owner/inbox/inbox-row';
import type {Decision} from '#/team/owner/inbox/noted-decisions';
import {noteDecision} from '#/team/owner/inbox/noted-decisions';
import {appAlert} from '#/ui/dialogs/app-alert';
import {askDespite} from '#/ui/dialogs/ask-despite';
import {askAboutBought, purchaseRoute} from '#/widgets/forms/ask-about-bought';
import {askAboutRecorded} from '#/widgets/forms/useWorkQuestion';
import {AGAIN, askAboutOwn} from './ask-about-own';
import {editInPacks, editMaterials, editWithMaterial} from './edit-form';
import type {OwnerSession} from './owner-session';
import {acceptNow} from './owner-session';
import type {Decisions} from './useDecisions';

/**
 * Ends with a space because further advice is joined straight onto it.
 */
const SENT_TWICE = 'Если бригада прислала её дважды, отклоните эту запись. ';
const SENT_IN_PART =
  'Если бригада прислала её дважды, оставьте эту запись: в ней больше работ или материала. Принятую откройте, отмените её приёмку и отклоните.';
const MISTYPED = 'Если это опечатка, отклоните запись с этой причиной: бригада её исправит.';

/** For the button that accepts a request, or enters an accepted one in the books. */
export function askToAccept(
  session: OwnerSession,
  req: OwnerRequest,
  choices: MaterialChoices,
  run: Decisions['run'],
): void {
  const {db, client, space} = session;
  // Starts empty with each press, so answers from an abandoned chain do not carry over.
  let decision: Decision = {};

  // Shows the dialog that fits one doubt. Calling goOn with nothing moves to the doubts that
  // remain; calling it with a list asks that list in their place.
  function ask(doubt: AcceptanceDoubt, goOn: (next?: readonly AcceptanceDoubt[]) => void): void {
    const {text} = doubt;
    const proceed = {text: 'Принять как есть', onPress: () => goOn()};
    const acceptAgain = (again: Money) => {
      decision = {again};
      goOn();
    };
    // The edit is passed as a function and built only on the press. Taking it changes the request
    // on the server and does not call goOn, so the chain ends there without accepting.
    const offerEdit = (title: string, way: string, edit: () => OwnerEdit) => {
      const onPress = () => run(() => client.team.ownerEdit(space, req.id, edit()));
      askDespite(title, [text], proceed, {ways: [{text: way, onPress}]});
    };
    if (doubt.kind === 'packed') {
      const edit = () => editInPacks(db, req, doubt.lines);
      offerEdit('Проверьте списание', 'Исправить: это упаковки', edit);
    } else if (doubt.kind === 'stale') {
      const edit = () => editMaterials(db, req, doubt.materials);
      offerEdit('Проверьте списание', 'Исправить списание', edit);
    } else if (doubt.kind === 'held') {
      const edit = () => editWithMaterial(db, req, doubt.material);
      offerEdit('Материал не списан', 'Дописать в запись', edit);
    } else if (doubt.kind === 'lying') {
      // Adds to the decision instead of replacing it, so what an earlier answer has settled is
      // kept.
      const take = () => {
        decision = {...decision, lying: doubt.material};
        goOn();
      };
      askDespite('Материал не списан', [text], proceed, {
        advice: `Спросите бригаду, чей был материал. Если заказчика, нажмите «${proceed.text}».`,
        ways: [{text: 'Принять и списать', onPress: take}],
      });
    } else if (doubt.kind === 'volume') {
      askDespite('Проверьте объём', [text], proceed, {advice: MISTYPED});
    } else if (doubt.kind === 'price') {
      askDespite('Проверьте цену', [text], proceed, {advice: MISTYPED});
    } else if (doubt.kind === 'recorded' || doubt.kind === 'fuller') {
      // Both kinds share one dialog and differ in advice: a repeat may be rejected, but a fuller
      // record is the one to leave, as it holds more than the accepted one.
      const {kind, recorded} = doubt;
      const advice =
        kind === 'fuller'
          ? SENT_IN_PART
          : `${SENT_TWICE}Если вы внесли её сами, удалите свою работу (остальное в той записи оставьте) и примите эту запись, иначе бригада не получит за неё.`;
      // Hides the outer button of the same name, because going on here must also note the recorded
      // total in the decision.
      const proceed = {text: AGAIN, onPress: () => acceptAgain(recorded.total)};
      askAboutRecorded(recorded, proceed, {advice});
    } else if (doubt.kind === 'own') {
      // Taking the place of the owner's own work puts the replaced ids in the decision and goes on
      // with the doubts in besides, not with those that were queued.
      askAboutOwn(doubt, acceptAgain, replaced => {
        decision = {replaced};
        goOn(doubt.besides);
      });
    } else if (doubt.kind === 'elsewhere') {
      const {id} = doubt;
      const open = () => router.push({pathname: '/team/inbox/[id]', params: {id}});
      askDespite('То же самое на другом объекте', [text], proceed, {
        advice: `Если бригада ошиблась объектом, отклоните лишнюю запись, а у принятой отмените приёмку. Если она работала на обоих, нажмите «${proceed.text}».`,
        ways: [{text: 'Открыть ту запись', onPress: open}],
      });
    } else {
      // What is used of the user's own can go only once this one is there; until it has, the data check reminds him.
      const advice =
        crewsShare(req) > 0
          ? `${SENT_TWICE}Если вы внесли её сами, важно, кто платил: вы - тоже отклоните эту, бригада - примите эту и удалите свою.`
          : 'Если это одна и та же закупка, отклоните эту запись.';
      // Opens the first of the purchases found, so the doubt has to carry at least one.
      const open = () => router.push(purchaseRoute(doubt.bought.purchases[0].id));
      askAboutBought(
        db,
        doubt.bought,
        [`\n${advice}`],
        [
          {text: 'Открыть закупку', onPress: open},
          {text: AGAIN, style: 'destructive', onPress: () => goOn()},
        ],
      );
    }
  }

  // Without an argument the consent stays as the request has it; only the answer about
  // compensation passes true.
  function accept(consent = req.consent): void {
    function askAbout([doubt, ...others]: readonly AcceptanceDoubt[]): void {
      // The default parameter makes a bare goOn() take the rest. With doubts [a, b, c], answering
      // a asks b next; if a hands over [x], then x is asked and b and c are dropped.
      if (doubt) return ask(doubt, (next = others) => askAbout(next));
      askForRates(db, req, [req], rates =>
        run(async () => {
          // Sent only if the answer has changed the consent, and before the acceptance that
          // depends on it. If this call throws, neither the decision is noted nor the request
          // accepted.
          if (consent !== req.consent) await client.team.consent(space, req.id, true);
          // acceptNow is not given the decision, so it is noted first, here where the last answer
          // is in.
          noteDecision(db, req.id, decision, seedDeps);
          await acceptNow(session, req, choices, rates);
        }),
      );
    }
    // The doubts are worked out as if the new consent were already saved, though the server learns
    // of it only at the end of the chain.
    askAbout(acceptanceDoubts(db)({...req, consent}, choices));
  }
  // Compensation comes before the doubts because its answer is part of what they are worked out
  // from. A request that is not unpaid goes straight to them.
  if (!isUnpaid(req)) return accept();
  const price = formatRub(req.total ?? 0);
  appAlert(
    'Компенсировать закупку?',
    `Бригада заплатила ${price} сама. Без компенсации она их не получит, и в ваш учёт закупка не войдёт.`,
    [
      {text: `Компенсировать ${price}`, onPress: () => accept(true)},
      {text: 'Принять без компенсации', onPress: () => accept()},
      {text: 'Отмена', style: 'cancel'},
    ],
  );
}
