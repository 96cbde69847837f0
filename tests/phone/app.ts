import {expect, jest} from '@jest/globals';
import {act, fireEvent, screen} from '@testing-library/react-native';
import type {Href} from 'expo-router';
import {router} from 'expo-router';
import {renderRouter} from 'expo-router/testing-library';
import type {AppStateStatus} from 'react-native';
import {AppState} from 'react-native';

export const SCREENS = 'src/screens';

const FAILURES = /Экран не открылся|Не удалось открыть базу/;
const SETTLING = {rounds: 4, milliseconds: 500};

/** Starts the app over the database as it is; from here on the clock moves only when told to. */
export async function startApp(): Promise<{getPathname(): string}> {
  const app = renderRouter(SCREENS);
  await settle();
  return app;
}

export async function open(address: string): Promise<void> {
  act(() => router.push(address as Href));
  await settle();
}

export async function goBack(): Promise<void> {
  act(() => (router.canGoBack() ? router.back() : undefined));
  await settle();
}

/** Presses the first of that name. */
export async function press(role: string, name: string | RegExp): Promise<void> {
  fireEvent.press(screen.getAllByRole(role, {name})[0]!);
  await settle();
}

export async function fill(label: string | RegExp, text: string): Promise<void> {
  fireEvent.changeText(screen.getByLabelText(label), text);
  await settle();
}

export function goInto(state: AppStateStatus): void {
  AppState.currentState = state;
  act(() => {
    for (const [event, listener] of jest.mocked(AppState).addEventListener.mock.calls) {
      if (event === 'change') listener(state);
    }
  });
}

/** Without a word to the script: what is drawn is gone, and nothing was told to close. */
export function endApp(): void {
  AppState.currentState = 'background';
  screen.unmount();
  AppState.currentState = 'active';
}

/** Before what was typed gets lost. */
export const isAsked = () => screen.queryByRole('button', {name: 'Остаться'}) !== null;

/** Lets what the app has put off happen, and looks at every state on the way. */
export async function settle(): Promise<void> {
  for (let round = 0; round < SETTLING.rounds; round++) {
    expectSoundScreen();
    await act(() => jest.advanceTimersByTimeAsync(SETTLING.milliseconds));
  }
  expectSoundScreen();
}

function expectSoundScreen(): void {
  const texts = textsOf(screen.toJSON(), 'the root');
  // A phone throws at a text outside `Text`; the test renderer draws it.
  const bare = texts.filter(({parent}) => !/^(Text|TextInput|RNSVGT(ext|Span))$/.test(parent));
  expect(bare.map(({text, parent}) => `Bare text "${text}" in ${parent}`)).toEqual([]);
  expect(texts.map(({text}) => text).filter(text => FAILURES.test(text))).toEqual([]);
}

type Drawn = string | null | Drawn[] | {type: string; children: Drawn};

function textsOf(drawn: Drawn, parent: string): {text: string; parent: string}[] {
  if (!drawn) return [];
  if (typeof drawn === 'string') return [{text: drawn, parent}];
  if (Array.isArray(drawn)) return drawn.flatMap(child => textsOf(child, parent));
  return textsOf(drawn.children, drawn.type);
}
