/*
 * Checks which addresses `checkOpenable` lets through and which make it throw a `LinkError`.
 */
import {expect, test} from 'vitest';
import {checkOpenable, LinkError} from './link-address';

test.each(['https://max.example/login', 'HTTP://a.example', 'mailto:a@b.example'])(
  '%s may be opened',
  address => {
    expect(() => checkOpenable(address)).not.toThrow();
  },
);

test.each([
  'javascript:alert(1)//https://',
  ' javascript:1',
  'intent://a#Intent;end',
  'file:///a',
  '/account',
])('%s may not', address => {
  expect(() => checkOpenable(address)).toThrow(LinkError);
});
