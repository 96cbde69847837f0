import {useCallback, useEffect, useRef} from 'react';
import {appAlert} from '#/ui/dialogs/app-alert';
import {useLeaveGuard} from '#/ui/hooks/useLeaveGuard';

/**
 * Asks before a form is left whose input is stored nowhere else. Call the result once it is saved, and
 * the form closes without a question.
 */
export function useLossQuestion(isBegun: boolean, title: string, loss: string): () => void {
  const mayGo = useRef(false);
  const goOn = useRef(() => {});
  const letGo = useLeaveGuard(isBegun, () => {
    if (!isBegun) return;
    if (mayGo.current) {
      goOn.current();
      return;
    }
    appAlert(title, loss, [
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
