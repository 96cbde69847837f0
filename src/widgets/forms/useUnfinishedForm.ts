import {useFocusEffect, useLocalSearchParams, useRoute} from 'expo-router';
import {useCallback, useEffect, useRef, useState} from 'react';
import {appDb, seedDeps} from '#/db/app-db';
import {onBackground} from '#/platform/app-state';
import {ENDS_UNSEEN} from '#/platform/ends-unseen';
import {appAlert} from '#/ui/dialogs/app-alert';
import {attempt} from '#/ui/errors/show-error';
import {useClosing} from '#/ui/hooks/useClosing';
import {keepForm, takeInput} from './unfinished-forms';
import {useLossQuestion} from './useLossQuestion';

/** By its own name: the segments are those of the screen in front. */
const useOpenedRoute = () => ({
  pathname: `/${useRoute().name.replace(/\/index$/, '')}`,
  params: useLocalSearchParams<Record<string, string>>(),
});

/**
 * What was entered here before the phone ended the app; null on any other opening. Where the route doesn't
 * tell which `record` the form is on, it is named here and below.
 */
export function useEarlierInput<Input>(record?: string): Input | null {
  const route = useOpenedRoute();
  const [input] = useState(() => takeInput({...route, record}) as Input | null);
  return input;
}

/**
 * For input that is stored nowhere; null for none. The screen asks before it is left, and the input stays
 * when the phone ends the app out of sight. `startOver` throws away what came back, where something did.
 */
export function useUnfinishedForm(
  input: unknown,
  startOver: (() => void) | null,
  record?: string,
): void {
  useLossQuestion(input !== null);
  const closing = useClosing();
  const {key} = useRoute();
  const form = {key, ...useOpenedRoute(), record, input};
  const latest = useRef({form, startOver});
  useEffect(() => {
    latest.current = {form, startOver};
  });
  useEffect(() => {
    if (!ENDS_UNSEEN) return;
    return onBackground(() => {
      const {form: held} = latest.current;
      // What was saved stands here until the user has read what the screen says of it.
      if (held.input === null || closing.isBegun()) return;
      attempt(() => keepForm(appDb, held, seedDeps));
    });
  }, [closing]);
  // One form may lie under another: each asks when the user sees it.
  const isAsked = useRef(false);
  useFocusEffect(
    useCallback(() => {
      if (isAsked.current) return;
      isAsked.current = true;
      if (!latest.current.startOver) return;
      appAlert('Вы не закончили запись', 'Приложение закрылось, но всё, что вы ввели, на месте.', [
        {
          text: 'Начать заново',
          style: 'destructive',
          onPress: () => latest.current.startOver?.(),
        },
        {text: 'Продолжить'},
      ]);
    }, []),
  );
}
