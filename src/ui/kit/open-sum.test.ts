/*
 * Checks when a touch works out the sum being typed, and that stopping the watch ends it.
 */
import type {NativeTouchEvent} from 'react-native';
import {expect, it, vi} from 'vitest';
import {touchAround, touchField, watchSum} from './open-sum';

/**
 * A new object for each touch, since touches are told apart by identity and not by content.
 */
const touch = () => ({nativeEvent: {} as NativeTouchEvent});

it('works the open sum out at a touch outside its field only', () => {
  const workOut = vi.fn();
  const stop = watchSum(workOut);
  const onKeys = touch();
  touchField(onKeys);
  touchAround(onKeys); // the sheet
  touchAround(onKeys); // the screen around it
  expect(workOut).not.toHaveBeenCalled();

  touchAround(touch());
  expect(workOut).toHaveBeenCalledOnce();

  stop();
  touchAround(touch());
  expect(workOut).toHaveBeenCalledOnce();
});
