/*
 * Checks which account TeamIdentity shows while the server is silent, after it has answered or
 * failed, and when operations overlap. The fake phone holds a sign-in stamp and a cached value
 * that tests can change at will. Answers are given by hand, so their order can differ from that of
 * the questions.
 */
import {expect, test, vi} from 'vitest';
import type {IdentityOperations} from './team-identity';
import {TeamIdentity} from './team-identity';

/**
 * Both must be 64 hex digits, or the schema would reject the cache for its form and not for a
 * stamp that differs.
 */
const NOW = 'a'.repeat(64);
const EARLIER = 'b'.repeat(64);

type Status = Awaited<ReturnType<IdentityOperations['status']>>;

/** The server answers only when it is told to. */
function identityWith(cached: unknown) {
  const phone = {stamp: NOW, cached};
  const answers: ((status: Status | Promise<Status>) => void)[] = [];
  const identity = new TeamIdentity({
    stamp: () => Promise.resolve(phone.stamp),
    read: () => phone.cached,
    write: value => (phone.cached = value),
    status: () => new Promise(resolve => answers.push(resolve)),
  });
  async function asking() {
    const before = answers.length;
    const refreshed = identity.refresh();
    // By the time status is called, the cache has been applied, so the snapshot can be checked
    // before the answer.
    await vi.waitUntil(() => answers.length > before, {interval: 1});
    // Returning the refresh itself from this async function would make the caller wait for an
    // answer it has yet to give, so it comes back wrapped in a function.
    return (status: Status | Promise<Status>) => {
      answers[before]!(status);
      return refreshed;
    };
  }
  return {phone, identity, asking};
}

// A cached account counts only under the present stamp, with a positive number and no extra key.
test.each([
  [{account: 5, stamp: NOW}, 5],
  [{account: 5, stamp: EARLIER}, null],
  [{account: 0, stamp: NOW}, null],
  [{account: 5, stamp: NOW, more: 1}, null],
  [null, null],
])(
  'the cache %j gives %s while the server is silent, and after it failed',
  async (cached, account) => {
    const {identity, asking} = identityWith(cached);
    const answer = await asking();
    expect(identity.getSnapshot()).toBe(account);
    await expect(answer(Promise.reject(new Error('нет сети')))).rejects.toThrow();
    expect(identity.getSnapshot()).toBe(account);
  },
);

test.each([
  [5, {account: 5, stamp: NOW}, 0],
  [7, {account: 7, stamp: NOW}, 1],
  [null, null, 1],
])('the answer %s takes the place of the cache', async (account_id, cached, changes) => {
  const {phone, identity, asking} = identityWith({account: 5, stamp: NOW});
  const answer = await asking();
  const listener = vi.fn();
  // Subscribed after the cache was applied, so the listener hears only what the answer changes:
  // nothing when it is 5 again.
  identity.subscribe(listener);
  await answer({account_id});
  expect([identity.getSnapshot(), phone.cached]).toEqual([account_id, cached]);
  expect(listener).toHaveBeenCalledTimes(changes);
});

test('an answer is dropped after a later question, another sign-in or an invalidation', async () => {
  const {phone, identity, asking} = identityWith(null);
  const [first, second] = [await asking(), await asking()];
  await second({account_id: 2});
  await first({account_id: 1});
  expect(identity.getSnapshot()).toBe(2);

  const third = await asking();
  phone.stamp = EARLIER;
  await third({account_id: 3});
  const fourth = await asking();
  identity.invalidate();
  await fourth({account_id: 4});
  // The fourth refresh found a cache with another stamp and showed null. Dropped answers write
  // nothing, so account 2 is still stored.
  expect([identity.getSnapshot(), phone.cached]).toEqual([null, {account: 2, stamp: NOW}]);
});
