import {formatMoment, inLine} from '#/domain';
import {ANOTHERS_BOOKS, ANOTHERS_BOOKS_ADVICE} from '#/sync/pass/space';
import type {TeamStatusView} from '#/sync/sync-status';

type Line = {kind: 'title' | 'note' | 'alarm'; text: string};

interface SyncView {
  lines: Line[];
  /** The title of the button that tries again; none where that would change nothing. */
  retry: string | null;
  /** What helps is a sign-in. */
  needsSignIn?: boolean;
}

const title = (text: string): Line => ({kind: 'title', text});
const note = (text: string): Line => ({kind: 'note', text});
const alarm = (text: string): Line => ({kind: 'alarm', text});

/** It is also what other devices wait for. */
const STOPPED = 'Обмен с вашими устройствами стоит - нажмите «Повторить»';
const SETTLING =
  '«Повторить» оставит последнюю правку каждой записи, изменённой на двух устройствах, а остатки материала сложит.';
const TAKING_DELETIONS =
  'Удалено на другом вашем устройстве. «Повторить» уберёт это и здесь, новые записи останутся. Если там начали с нуля, а прежние записи нужны, сначала сохраните копию: «Ещё → Данные и копии».';

/** A reason is a sentence of its own, and stands within another. */
const withoutStop = (reason: string) => reason.replace(/\.$/, '');

/** `clash` names the record that was changed on both sides. */
export function syncView(view: TeamStatusView, clash?: string | null): SyncView {
  const {status, lastError, retryAt, waiting, quarantined} = view;
  if (lastError === ANOTHERS_BOOKS) {
    const lines = [alarm('Кабинет на ПК: другой аккаунт'), note(ANOTHERS_BOOKS_ADVICE)];
    return {lines, retry: null};
  }
  if (view.isSignedOut && (status === 'conflict' || waiting > 0)) {
    const lines = [
      alarm('Обмен с вашими устройствами стоит - войдите в аккаунт'),
      note('Данные на телефоне сохранены и уйдут сами, когда войдёте.'),
    ];
    return {lines, retry: null, needsSignIn: true};
  }
  if (status === 'conflict') {
    const reason = lastError ? `: ${withoutStop(lastError)}` : '';
    const lines = [
      alarm(STOPPED),
      note(`Сервер не принял изменения${reason}. Данные на телефоне сохранены.`),
    ];
    if (clash) lines.push(title(clash), note(view.clash?.deleted ? TAKING_DELETIONS : SETTLING));
    return {lines, retry: 'Повторить'};
  }
  const [firstHeld] = quarantined;
  if (waiting === 0 && !firstHeld) {
    return {lines: [note('Кабинет на ПК: записи по объектам отправлены')], retry: null};
  }
  const toSend = waiting - quarantined.length;
  // The usual seconds after each entry take one line, as before and after them: nothing moves under the finger.
  if (!firstHeld && !retryAt && !lastError) {
    return {lines: [note(`Кабинет на ПК · Ждут отправки: ${toSend}`)], retry: null};
  }
  const lines = [title('Кабинет на ПК')];
  if (toSend > 0) {
    const next = retryAt && `следующая попытка ${formatMoment(retryAt)}`;
    lines.push(note(inLine(`Ждут отправки: ${toSend}`, next, lastError)));
  }
  if (firstHeld) {
    const held = `Не отправлено записей: ${quarantined.length}. ${withoutStop(firstHeld.reason)}.`;
    lines.push(
      alarm(`${held} Исправьте запись (например, добавьте фото заново) - она уйдёт сама.`),
    );
  }
  return {lines, retry: 'Повторить сейчас'};
}
