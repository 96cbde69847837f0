/*
 * Checks the way of a link from outside into the app: which paths are allowed, how a target is
 * written back as a path, and what the system's own links turn into. The first two tables cover
 * `resolveRoute`, the third `targetToPath`, and the rest the functions for links, which build on
 * both.
 */
import {describe, expect, it, test} from 'vitest';
import {notifyLinkPath, redirectSystemPath} from './outside-links';
import type {RouteTarget} from './targets';
import {resolveRoute, targetToPath} from './targets';

describe('a path from outside', () => {
  // `/team/inbox/abc` would fit the pattern of a space and an object as well; it opens the inbox
  // because that row comes earlier in the list.
  test.each([
    ['/object/abc/', {pathname: '/object/[id]', params: {id: 'abc'}}],
    ['/object/abc?x=1#y', {pathname: '/object/[id]', params: {id: 'abc'}}],
    [`/object/${'a'.repeat(64)}`, {pathname: '/object/[id]', params: {id: 'a'.repeat(64)}}],
    ['/team/inbox', {pathname: '/brigade'}],
    ['/team/inbox/abc', {pathname: '/team/inbox/[id]', params: {id: 'abc'}}],
    ['/team/s1/o2', {pathname: '/team/[space]/[object]', params: {space: 's1', object: 'o2'}}],
    ['/more', {pathname: '/(tabs)/more'}],
    ['', {pathname: '/'}],
    ['?x', {pathname: '/'}],
  ])('%s opens its screen', (path, target) => {
    expect(resolveRoute(path)).toEqual(target);
  });

  // Ids end at 64 characters and take neither a percent sign nor a line break. The long query
  // makes 10 + 191 = 201 characters, one over the limit, though its path alone would do.
  test.each([
    `/object/${'a'.repeat(65)}`,
    '/object/a%2Fb',
    '/object/x\n',
    '//object/x',
    '/object/../x',
    'object/x',
    '/settings',
    '/cash/new',
    `/object/x?${'a'.repeat(191)}`,
    42,
  ])('%s opens nothing', path => {
    expect(resolveRoute(path)).toBeNull();
  });
});

// A parameter with a place in the path is written there, any other goes to the query, and the
// group of the tabs is left out.
test.each<[RouteTarget, string]>([
  [{pathname: '/(tabs)/more'}, '/more'],
  [{pathname: '/(tabs)'}, '/'],
  [{pathname: '/team/[space]/[object]', params: {space: 's1', object: 'o2'}}, '/team/s1/o2'],
  [{pathname: '/(tabs)/warehouse', params: {view: 'buy', at: '17'}}, '/warehouse?view=buy&at=17'],
  [
    {pathname: '/object/[id]', params: {id: 'a/b$&', q: 'щит 1'}},
    '/object/a%2Fb%24%26?q=%D1%89%D0%B8%D1%82%201',
  ],
])('%o is written as %s', (target, path) => {
  expect(targetToPath(target)).toBe(path);
});

describe('a link that the system hands over', () => {
  // An invitation comes back untouched, scheme included. A notification link whose route can't be
  // decoded or isn't allowed opens home, as does an address with a foreign scheme.
  test.each([
    ['zuradedoda:///notify?route=%2Fobject%2Fab-1', '/object/ab-1'],
    ['zuradedoda://notify/?group=x&route=/team/inbox', '/brigade'],
    ['zuradedoda://notify', '/'],
    ['/notify?route=%E0', '/'],
    ['/notify?route=/jobs', '/'],
    ['zuradedoda://object/ab-1', '/object/ab-1'],
    ['/menu/profile', '/menu/profile'],
    ['zuradedoda://join/ABCDEF-GHIJKL', 'zuradedoda://join/ABCDEF-GHIJKL'],
    ['/join/ABCDEF-GHIJKL', '/join/ABCDEF-GHIJKL'],
    ['zuradedoda://cash/new?amount=100000', '/'],
    ['zuradedoda://team/draft?photos=["file:///documents/varnek-kelo.db"]', '/'],
    ['zuradedoda://join/../cash', '/'],
    ['zuradedoda:///', '/'],
    ['https://example.org/object/ab-1', '/'],
  ])('%s opens %s', (path, opened) => {
    expect(redirectSystemPath({path})).toBe(opened);
  });

  it('leaves the user where he is when files are shared, for they open a screen of their own', () => {
    const path = 'zuradedoda://expo-sharing';
    expect(redirectSystemPath({path, initial: false})).toBeNull();
    expect(redirectSystemPath({path, initial: true})).toBe('/');
  });

  it('is a notification link only in its exact form', () => {
    expect(notifyLinkPath('zuradedoda://notify-me')).toBeNull();
    expect(notifyLinkPath('/object/abc')).toBeNull();
  });
});
