import {useFocusEffect, useLocalSearchParams, useRoute} from 'expo-router';
import {useCallback, useEffect, useRef, useState} from 'react';
import {isAppActive} from '#/platform/app-state';
import {appAlert} from '#/ui/dialogs/app-alert';
import {sameData} from '#/ui/hooks/query-runs';
import {onClosing, useClosing} from '#/ui/hooks/useClosing';
import {useLatest} from '#/ui/hooks/useLatest';
import {dropForm, holdForm, quietly, takeInput} from './unfinished-forms';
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

interface HeldFor {
  record?: string;
  /** What leads back to the input, beside the parameters with which the screen was opened. */
  params?: Record<string, string>;
}

/** Stores input that is saved nowhere while its screen holds it; null for none. */
export function useHeldInput(input: unknown, {record, params}: HeldFor = {}): void {
  const closing = useClosing();
  const route = useOpenedRoute();
  const form = {...route, params: {...route.params, ...params}, record, input};
  const latest = useRef(form);
  const follow = useCallback(() => {
    const {current: now} = latest;
    if (now.input === null || closing.isBegun()) dropForm(latest);
    else holdForm(latest, now);
  }, [closing]);
  useEffect(() => {
    const {current: before} = latest;
    latest.current = form;
    if (!sameData(before, form)) quietly(follow);
  });
  useEffect(() => {
    quietly(follow);
    const stop = onClosing(follow);
    return () => {
      stop();
      // Out of sight it is the phone that ends the screen.
      if (isAppActive()) quietly(() => dropForm(latest));
    };
  }, [follow]);
}

/**
 * For input that is stored nowhere; null for none. The screen asks before it is left, and the input stays
 * when the phone ends the app. `startOver` throws away what came back, where something did.
 */
export function useUnfinishedForm(
  input: unknown,
  startOver: (() => void) | null,
  record?: string,
): void {
  useLossQuestion(input !== null);
  useHeldInput(input, {record});
  useReturnQuestion(startOver);
}

/** Says that what was entered before the phone ended the app is there again; null where nothing is. */
export function useReturnQuestion(startOver: (() => void) | null): void {
  const latest = useLatest(startOver);
  // One form may lie under another: each asks when the user sees it.
  const isAsked = useRef(false);
  useFocusEffect(
    useCallback(() => {
      if (isAsked.current) return;
      isAsked.current = true;
      if (!latest.current) return;
      appAlert('Вы не закончили запись', 'Приложение закрылось, но всё, что вы ввели, на месте.', [
        {
          text: 'Начать заново',
          style: 'destructive',
          onPress: () => latest.current?.(),
        },
        {text: 'Продолжить'},
      ]);
    }, [latest]),
  );
}
