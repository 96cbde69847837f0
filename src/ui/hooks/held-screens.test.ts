/*
 * Checks who is asked, and in what order, before all screens are left or the app ends. The holders
 * are module state shared by both tests.
 */
import {expect, it} from 'vitest';
import {holdScreen, leaveAllScreens, whenNothingIsHeld} from './held-screens';

it('asks every screen that holds something, the latest first, before all are left', () => {
  const said: string[] = [];
  const holding = (name: string, stays = false) =>
    holdScreen(way => {
      said.push(name);
      if (!stays) way();
    });
  const letGo = ['purchase', 'material'].map(name => holding(name));
  leaveAllScreens(() => said.push('restart'));
  // The latest holder doesn't take its way, so neither the older two nor the restart get their
  // turn.
  letGo.push(holding('object', true));
  leaveAllScreens(() => said.push('restart'));
  expect(said).toEqual(['material', 'purchase', 'restart', 'object']);

  for (const release of letGo) release();
  leaveAllScreens(() => said.push('at once'));
  expect(said.at(-1)).toBe('at once');
});

it('has the end of the app wait for the last of them', async () => {
  // Resolves at once, as the test before has released its holders.
  await whenNothingIsHeld();
  const [first, second] = [holdScreen(() => {}), holdScreen(() => {})];
  let isOver = false;
  const waiting = whenNothingIsHeld().then(() => (isOver = true));
  first();
  // Gives a promise resolved too early the chance to set `isOver`.
  await Promise.resolve();
  expect(isOver).toBe(false);
  second();
  await waiting;
});
