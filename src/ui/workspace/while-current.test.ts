/*
 * Checks that the guard is asked at each call, not once at wrapping, and that plain values pass
 * through.
 */
import {expect, it, vi} from 'vitest';
import {whileCurrent} from './while-current';

it('does nothing for a screen the user has left', () => {
  let open = true;
  const push = vi.fn(() => 'pushed');
  const router = whileCurrent({push, name: 'router'}, () => open);
  expect(router.push()).toBe('pushed');
  open = false;
  expect(router.push()).toBeUndefined();
  expect(push).toHaveBeenCalledOnce();
  expect(router.name).toBe('router');
});
