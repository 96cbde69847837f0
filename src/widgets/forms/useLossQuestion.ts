import {useCallback, useEffect, useRef} from 'react';
import {appAlert} from '#/ui/dialogs/app-alert';
import {useLeaveGuard} from '#/ui/hooks/useLeaveGuard';

interface Loss {
  title: string;
  text: string;
  /** Whether there is nothing left to lose by now, as when what the form stands on is gone. */
  isOver?: () => boolean;
}

/**
 * Asks before a form is left whose input is stored nowhere else. Call the result once it is saved, and
 * the form closes without a question.
 */
export function useLossQuestion(isBegun: boolean, {title, text, isOver}: Loss): () => void {
  const mayGo = useRef(false);
  const goOn = useRef(() => {});
  const letGo = useLeaveGuard(isBegun, () => {
    if (!isBegun) return;
    if (mayGo.current || isOver?.()) {
      goOn.current();
      return;
    }
    appAlert(title, text, [
      {text: 'Остаться', style: 'cancel'},
      {
        text: 'Уйти',
        style: 'destructive',
        onPress: () => {
          mayGo.current = true;
          goOn.current();
        },
      },
    ]);
  });
  useEffect(() => {
    goOn.current = letGo;
  }, [letGo]);
  return useCallback(() => {
    mayGo.current = true;
  }, []);
}
