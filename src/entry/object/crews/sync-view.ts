import {formatMoment} from '#/domain';
import {ANOTHERS_BOOKS, ANOTHERS_BOOKS_ADVICE} from '#/sync/pass/space';
import type {TeamStatusView} from '#/sync/sync-status';
import {toldDifferences} from './clash-differences';

interface SyncView {
  lines: {kind: 'title' | 'note' | 'alarm'; text: string}[];
  /** The title of the button that tries again; none where that would change nothing. */
  retry: string | null;
  /** What helps is a sign-in. */
  needsSignIn?: boolean;
}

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
    return {
      lines: [
        {kind: 'alarm', text: 'Кабинет на ПК: другой аккаунт'},
        {kind: 'note', text: ANOTHERS_BOOKS_ADVICE},
      ],
      retry: null,
    };
  }
  if (view.isSignedOut && (status === 'conflict' || waiting > 0)) {
    return {
      lines: [
        {kind: 'alarm', text: 'Обмен с вашими устройствами стоит - войдите в аккаунт'},
        {kind: 'note', text: 'Данные на телефоне сохранены и уйдут сами, когда войдёте.'},
      ],
      retry: null,
      needsSignIn: true,
    };
  }
  if (status === 'conflict') {
    const differences = toldDifferences(view.clash?.differs ?? []);
    const reason = lastError ? `: ${withoutStop(lastError)}` : '';
    return {
      lines: [
        {kind: 'alarm', text: STOPPED},
        {
          kind: 'note',
          text: `Сервер не принял изменения${reason}. Данные на телефоне сохранены.`,
        },
        ...(clash
          ? [
              {kind: 'title' as const, text: clash},
              ...(differences ? [{kind: 'note' as const, text: differences}] : []),
              {kind: 'note' as const, text: view.clash?.deleted ? TAKING_DELETIONS : SETTLING},
            ]
          : []),
      ],
      retry: 'Повторить',
    };
  }
  const [firstHeld] = quarantined;
  if (waiting === 0 && !firstHeld) {
    return {
      lines: [{kind: 'note', text: 'Кабинет на ПК: записи по объектам отправлены'}],
      retry: null,
    };
  }
  const toSend = waiting - quarantined.length;
  // The usual seconds after each entry take one line, as before and after them: nothing moves under the finger.
  if (!firstHeld && !retryAt && !lastError) {
    return {lines: [{kind: 'note', text: `Кабинет на ПК · Ждут отправки: ${toSend}`}], retry: null};
  }
  const lines: SyncView['lines'] = [{kind: 'title', text: 'Кабинет на ПК'}];
  if (toSend > 0) {
    const parts = [
      `Ждут отправки: ${toSend}`,
      ...(retryAt ? [`следующая попытка ${formatMoment(retryAt)}`] : []),
      ...(lastError ? [lastError] : []),
    ];
    lines.push({kind: 'note', text: parts.join(' · ')});
  }
  if (firstHeld) {
    lines.push({
      kind: 'alarm',
      text: `Не отправлено записей: ${quarantined.length}. ${withoutStop(firstHeld.reason)}. Исправьте запись (например, добавьте фото заново) - она уйдёт сама.`,
    });
  }
  return {lines, retry: 'Повторить сейчас'};
}
