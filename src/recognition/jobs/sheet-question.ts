import {useCallback, useEffect} from 'react';
import {appAlert} from '#/ui/dialogs/app-alert';
import {holdScreen} from '#/ui/hooks/held-screens';

const TITLE = 'Не разбирать?';

/**
 * For a sheet that holds what no job has taken yet. Gives the question before the user takes a way that loses
 * it; `text` says what is lost. The same function on each drawing.
 */
export function useSheetQuestion(
  isHeld: boolean,
  text: string,
  drop: () => void,
): (way: () => void) => void {
  const ask = useCallback(
    (way: () => void) =>
      appAlert(TITLE, text, [
        {text: 'Остаться', style: 'cancel'},
        {
          text: 'Удалить',
          style: 'destructive',
          onPress: () => {
            drop();
            way();
          },
        },
      ]),
    [text, drop],
  );
  useEffect(() => (isHeld ? holdScreen(ask) : undefined), [isHeld, ask]);
  return ask;
}

/** A phone pulls its sheet down without asking, so what becomes of its content is asked after it. */
export function askAfterSheet(text: string, keep: () => void, drop: () => void): void {
  appAlert(TITLE, text, [
    {text: 'Разобрать позже', onPress: keep},
    {text: 'Удалить', style: 'destructive', onPress: drop},
  ]);
}
