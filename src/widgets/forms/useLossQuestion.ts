/*
 * Hands a leave guard a callback that shows an alert with two buttons, where «Уйти» calls the
 * function the guard gave back.
 */
import {useEffect, useRef} from 'react';
import {appAlert} from '#/ui/dialogs/app-alert';
import {useLeaveGuard} from '#/ui/hooks/useLeaveGuard';

interface Loss {
  title: string;
  text: string;
}

const UNSAVED: Loss = {
  title: 'Уйти без сохранения?',
  text: 'То, что вы ввели или изменили, пропадёт.',
};

/** Asks before a screen is left that holds what is stored nowhere else. */
export function useLossQuestion(wouldLose: boolean, {title, text}: Loss = UNSAVED): void {
  // The callback is written before `letGo` exists, so it reaches it through this ref.
  const goOn = useRef(() => {});
  const letGo = useLeaveGuard(wouldLose, () => {
    if (!wouldLose) return;
    appAlert(title, text, [
      {text: 'Остаться', style: 'cancel'},
      {text: 'Уйти', style: 'destructive', onPress: () => goOn.current()},
    ]);
  });
  useEffect(() => {
    goOn.current = letGo;
  }, [letGo]);
}
