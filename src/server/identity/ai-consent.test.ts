/*
 * Checks which stored versions count as a consent and how the last decision reaches the server.
 * Every test writes to a database of its own and goes through the same few settings: the version
 * and time of the consent, and the one event still to be sent.
 */
import {expect, it, vi} from 'vitest';
import {getSetting, setSetting} from '#/db/settings';
import {fixedDeps, memoryDb} from '../../../tests/support';
import {
  giveAiConsent,
  hasAiConsent,
  pendingAiConsentEvent,
  revokeAiConsent,
  syncAiConsent,
} from './ai-consent';

const deps = fixedDeps();

// The text is compared as a number: '' becomes 0 and 'да' NaN, neither of which reaches 2, while a
// later version such as '3' still counts.
it.each([
  ['', false],
  ['1', false],
  ['да', false],
  ['2', true],
  ['3', true],
])('counts the stored version %j as a consent: %s', (version, expected) => {
  const db = memoryDb();
  setSetting(db, 'ai_consent_version', version, deps);
  expect(hasAiConsent(db)).toBe(expected);
});

it('tells the server the last decision, once', async () => {
  const db = memoryDb();
  giveAiConsent(db, deps);
  expect(hasAiConsent(db)).toBe(true);
  expect(getSetting(db, 'ai_consent_at')).toBe(deps.now());
  revokeAiConsent(db, deps);
  expect(hasAiConsent(db)).toBe(false);
  expect(getSetting(db, 'ai_consent_sync')).toBe('{"event":"revoked","version":2}');

  const send = vi.fn(() => Promise.resolve());
  await syncAiConsent(send, db, deps);
  await syncAiConsent(send, db, deps);
  expect(send.mock.calls).toEqual([['revoked', 2]]);
});

it('keeps an event that did not get through', async () => {
  const db = memoryDb();
  giveAiConsent(db, deps);
  await syncAiConsent(() => Promise.reject(new Error('offline')), db, deps);
  expect(pendingAiConsentEvent(db)).toEqual({event: 'given', version: 2});
});

// syncAiConsent reads and sends 'given' before its first await, so the revocation lands in
// between. The stored event then differs from the sent one and must not be cleared.
it('keeps a revocation made while the consent is on its way', async () => {
  const db = memoryDb();
  giveAiConsent(db, deps);
  const sending = syncAiConsent(() => Promise.resolve(), db, deps);
  revokeAiConsent(db, deps);
  await sending;
  expect(pendingAiConsentEvent(db)).toEqual({event: 'revoked', version: 2});
});

it.each(['{', '{"event":"asked","version":2}', '{"event":"given","version":"2"}'])(
  'sends nothing for the damaged event %s',
  stored => {
    const db = memoryDb();
    setSetting(db, 'ai_consent_sync', stored, deps);
    expect(pendingAiConsentEvent(db)).toBeNull();
  },
);
