/*
 * Builds the menu of an object's card and carries out its rows. Finishing, archiving and deleting
 * go through one shared question, which reads from the books what still waits on the object and
 * puts ways to deal with it between the cancel button and the answer; a return to 'active' skips
 * that. Leaving the screen comes after the write, so a failed write keeps the user on the card.
 */
import {router} from 'expo-router';
import {ownerSession} from '#/crews/requests/owner-session';
import {seedDeps} from '#/db/app-db';
import {toIsoDate} from '#/domain';
import {setObjectStatus} from '#/ledger/objects/objects';
import {listObjectPrice} from '#/ledger/prices/object-price-list';
import {deleteObject} from '#/ledger/trash/deletion';
import type {DialogButton} from '#/ui/dialogs/app-alert';
import {appAlert} from '#/ui/dialogs/app-alert';
import {attempt} from '#/ui/errors/show-error';
import {useBusy} from '#/ui/hooks/useBusy';
import type {MenuRow} from '#/ui/kit/MenuGroup';
import {leave} from '#/ui/navigation/leave';
import {useInFront} from '#/ui/navigation/useInFront';
import {useWorkspace} from '#/ui/workspace/context';
import {assertNoneUnheard} from './crews/unheard-requests';
import type {ObjectCardData} from './object-card-data';
import {moveLeftovers} from './move-leftovers';
import {finishDialog, objectMenu} from './object-menu';
import type {Waiting} from './what-waits';
import {waitingTexts, waysOn, whatWaits} from './what-waits';

type ObjectMenu = {
  rows: MenuRow[];
  /** Asks where the user's own material goes, and moves it. */
  moveLeftovers: () => void;
};

const CANCEL: DialogButton = {text: 'Отмена', style: 'cancel'};

export function useObjectMenu(
  {object, movable, deletable}: Pick<ObjectCardData, 'object' | 'movable' | 'deletable'>,
  /** Brings what crews have sent onto the card. */
  showRequests: () => Promise<void>,
): ObjectMenu {
  const workspace = useWorkspace();
  const {db} = workspace;
  const isInFront = useInFront();
  const [isDeleting, run] = useBusy();
  const {id, name, status} = object;

  /** Names what would be forgotten once the object is out of work, and leads there. */
  const askBeforeClosing = (
    title: string,
    message: string,
    answers: DialogButton[],
    isLeftListed = false,
  ) => {
    // Read anew at each call, so the question asked after a settlement no longer lists what was
    // just booked.
    const waiting = whatWaits(db, id, toIsoDate(new Date()));
    const settling = ({
      label: text,
      book,
    }: NonNullable<Waiting['settle']>[number]): DialogButton => {
      const onPress = () => {
        // A booking that went through asks the whole question again with the same answers; after a
        // failed one no new question opens.
        if (attempt(() => book(db, seedDeps))) {
          askBeforeClosing(title, message, answers, isLeftListed);
        }
      };
      return {text, onPress};
    };
    const ask = (about: readonly Waiting[], texts: readonly string[], last: DialogButton[]) =>
      appAlert(title, [...texts, ...waitingTexts(about, isLeftListed)].join('\n\n'), [
        CANCEL,
        ...Array.from(waysOn(about), ([text, route]) => ({
          text,
          onPress: () => router.push(route),
        })),
        ...about.flatMap(({settle = []}) => settle.map(settling)),
        ...last,
      ]);
    // Some matters depend on what is decided first, for instance a refund while material still
    // lies there. If there are such matters, the answer only opens a second dialog with them and
    // the chosen button, and the write waits for that second press. If there are none, the answer
    // acts at once.
    const afterwards = waiting.flatMap(one => one.afterwards ?? []);
    const askOnce = (answer: DialogButton) => ({
      ...answer,
      onPress: () => ask(afterwards, [], [answer]),
    });
    ask(waiting, [message], afterwards.length > 0 ? answers.map(askOnce) : answers);
  };

  const actions = {
    edit: () => router.push({pathname: '/object/[id]/edit', params: {id}}),
    status: () => {
      const {title, message, to, answers} = finishDialog(
        name,
        status,
        movable,
        listObjectPrice(db, id),
      );
      const buttons = answers.map(({text, movesLeftovers, opensPrices}) => ({
        text,
        onPress: () => {
          // The status comes first: if it can't be written, neither the move of leftovers nor the
          // price screen follows.
          if (!attempt(() => setObjectStatus(db, id, to, seedDeps))) return;
          if (movesLeftovers) moveLeftovers(db, id);
          if (opensPrices) router.push({pathname: '/object/[id]/price', params: {id}});
        },
      }));
      if (to === 'active') appAlert(title, message, [CANCEL, ...buttons]);
      else askBeforeClosing(title, message, buttons, true);
    },
    archive: () => {
      const promise =
        'Объект пропадёт из списков и выбора. Деньги, история и долг заказчика останутся - долг виден на Главной. Вернуть - кнопкой «Вернуть в работу».';
      const archive = () => {
        if (attempt(() => setObjectStatus(db, id, 'archived', seedDeps))) leave('/objects');
      };
      askBeforeClosing('Убрать объект в архив?', `${name}\n\n${promise}`, [
        {text: 'В архив', onPress: archive},
      ]);
    },
    delete: () => {
      const loss = 'Записей по объекту нет - он удалится вместе со своим прайсом.';
      const remove = () =>
        run(async () => {
          const session = ownerSession(workspace);
          try {
            // Without a session the check is skipped. With one it has to finish before anything is
            // deleted, since a throw here is what keeps `deleteObject` from running.
            if (session) await assertNoneUnheard(session, id);
          } catch (error) {
            // Not awaited, so the error goes on to `run` without waiting for the card to show the
            // requests.
            void showRequests();
            throw error;
          }
          deleteObject(db, id, seedDeps);
          // On a weak line the answer may take long, and must not close what was opened since.
          if (isInFront()) leave('/objects');
        });
      askBeforeClosing('Удалить объект?', `${name}\n\n${loss}`, [
        {text: 'Удалить', style: 'destructive', onPress: remove},
      ]);
    },
  };
  return {
    rows: objectMenu(status, deletable, isDeleting).map(({action, ...row}) => ({
      ...row,
      onPress: actions[action],
    })),
    moveLeftovers: () => moveLeftovers(db, id),
  };
}
