import {expect, test, vi} from 'vitest';
import {fixedDeps, memoryDb} from '../../tests/support';
import {askToNotify, isPermitted} from './permission';

const permission = (granted: boolean, canAskAgain = true) => ({granted, canAskAgain});

test('the app asks once by itself, and the user may bring up the last question', async () => {
  const [db, deps] = [memoryDb(), fixedDeps()];
  // The mock can name `phone` inside its own initialiser because its body runs only when the
  // question is asked.
  const phone = {
    readPermission: vi.fn(() => Promise.resolve(permission(false))),
    askPermission: vi.fn(() => {
      // The closed question brings the app to the front, and its work begins anew.
      void isPermitted(db, phone, deps);
      return Promise.resolve(permission(false));
    }),
  };
  // The first call sets the mark and asks; the second finds the mark and only reads.
  expect([await isPermitted(db, phone, deps), await isPermitted(db, phone, deps)]).toEqual([
    false,
    false,
  ]);
  expect(phone.askPermission).toHaveBeenCalledTimes(1);

  phone.askPermission.mockResolvedValue(permission(true));
  expect(await askToNotify(db, phone, deps)).toEqual(permission(true));
  phone.readPermission.mockResolvedValue(permission(true));
  expect(await isPermitted(db, phone, deps)).toBe(true);
});

test('reminders that are due together wait for one answer', async () => {
  const [db, deps] = [memoryDb(), fixedDeps()];
  const askPermission = vi.fn(() => Promise.resolve(permission(true)));
  const phone = {readPermission: () => Promise.resolve(permission(false)), askPermission};
  // Both start before either is awaited. The second meets the mark already set, yet joins the open
  // question and so gets its `true`.
  const both = [isPermitted(db, phone, deps), isPermitted(db, phone, deps)];
  expect(await Promise.all(both)).toEqual([true, true]);
  expect(askPermission).toHaveBeenCalledTimes(1);
});

test.each([
  ['given', permission(true), true],
  ['refused for good', permission(false, false), false],
  ['unknown to a browser', null, false],
])('a permission that is %s is no question', async (_, held, permitted) => {
  const askPermission = vi.fn();
  const phone = {readPermission: () => Promise.resolve(held), askPermission};
  expect(await isPermitted(memoryDb(), phone, fixedDeps())).toBe(permitted);
  expect(askPermission).not.toHaveBeenCalled();
});
