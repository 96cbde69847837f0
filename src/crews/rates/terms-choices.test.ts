/*
 * Terms that an object has set for itself stay selectable after the server stops offering them; an
 * object that follows its crew doesn't get them.
 */
import {expect, test} from 'vitest';
import {objectTermsChoice} from './terms-choices';

// The options keep the order of TERMS_OPTIONS, not that of the offered list.
test.each([
  [true, 'given_only', ['inherit', 'compensate', 'member', 'given_only']],
  [false, 'inherit', ['inherit', 'compensate', 'member']],
])('terms that are offered no longer (its own: %s) show on an object as %s', (own, value, all) => {
  const choice = objectTermsChoice(['member', 'compensate'], {
    object_id: 'house',
    object_name: 'Дом',
    mode: 'given_only',
    source: own ? 'object' : 'brigade',
    exception: own,
  });
  expect(choice.value).toBe(value);
  expect(choice.options.map(option => option.value)).toEqual(all);
});
