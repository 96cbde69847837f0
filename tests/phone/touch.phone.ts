import {beforeAll, expect, it, jest} from '@jest/globals';
import {act, fireEvent, screen} from '@testing-library/react-native';
import {DeviceEventEmitter, ScrollView, TextInput} from 'react-native';
import {goBack, open, settle, startApp} from './app';
import {fillBooks} from './filled-books';

beforeAll(() => void fillBooks());

it('takes a double tap for one, and the next tap again', async () => {
  const app = await startApp();
  await open('/cash');
  const add = screen.getByRole('button', {name: /операци/i});
  fireEvent.press(add);
  await act(() => jest.advanceTimersByTimeAsync(150));
  fireEvent.press(add);
  await settle();
  await goBack();
  expect(app.getPathname()).toBe('/cash');

  fireEvent.press(add);
  await settle();
  expect(app.getPathname()).toBe('/cash/new');
});

it('scrolls only the screen of the focused field out from under the keyboard', async () => {
  await startApp();
  await open('/cash');
  await open('/object/new');
  const fields = screen.UNSAFE_getAllByType(TextInput);
  const field = fields.at(-1)!.instance as TextInput;
  field.measureInWindow = told => told(0, 5000, 300, 48);
  jest.spyOn(TextInput.State, 'currentlyFocusedInput').mockReturnValue(field);
  const scrollTo = jest.spyOn(ScrollView.prototype, 'scrollTo').mockClear();

  act(() => DeviceEventEmitter.emit('keyboardDidShow', {endCoordinates: {height: 300}}));
  await settle();
  expect(scrollTo).toHaveBeenCalledTimes(1);
});
