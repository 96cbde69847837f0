/*
 * Checks how a draft is turned into a summary, which drafts make the list, and when the list is
 * sent. The conversion is tested on one base draft with small overrides; the other tests run on an
 * in-memory database. The sending test feeds each returned state into the next call, so its steps
 * build on one another and their order matters.
 */
import {expect, test, vi} from 'vitest';
import {createObject} from '#/ledger/objects/objects';
import {saveManualDraft} from '#/ledger/output/output-drafts';
import {fixedDeps, memoryDb} from '../../../tests/support';
import {
  freshSendState,
  outputDraftSummaries,
  summaryOf,
  syncOutputDrafts,
} from './output-draft-summaries';

const NOW = Date.parse('2026-03-10T09:00:00.000Z');
const MINUTE = 60_000;

const DRAFT = {
  kind: 'voice',
  objectId: 'o',
  at: '2026-03-10T08:00:00Z',
  works: 2,
  total: 500,
} as const;
const SUMMARY = {
  kind: 'voice',
  object_id: 'o',
  at: '2026-03-10T08:00:00.000Z',
  works: 2,
  total: 500,
  started: false,
};

// Each row gives the override of DRAFT and the resulting change to SUMMARY, or null for a dropped
// draft. NOW is 09:00Z and twelve hours ahead are allowed, so 20:00Z passes and 22:00Z does not.
test.each([
  [{at: '2026-03-10T23:00:00+03:00'}, {at: '2026-03-10T20:00:00.000Z'}],
  [{at: '2026-03-10T22:00:00Z'}, null],
  [{at: 'вчера'}, null],
  [{works: NaN}, null],
  [{works: 1500}, {works: 1000}],
  [{works: 2.7}, {works: 2}],
  [{total: -5}, {total: null}],
  [{total: 12.5}, {total: null}],
  [{total: 10_000_000_000_001}, {total: null}],
  [{started: true}, {started: true}],
  [{kind: 'manual', started: true} as const, {kind: 'manual'}],
])('a draft with %o is told as %o', (given, told) => {
  expect(summaryOf({...DRAFT, ...given}, NOW)).toEqual(told && {...SUMMARY, ...told});
});

function books() {
  const db = memoryDb();
  const deps = fixedDeps();
  let count = 0;
  function addDraft(): string {
    // Each draft gets its own millisecond, which leaves no ties in the order by age.
    deps.at(new Date(NOW + count++).toISOString());
    const id = createObject(db, {name: `Дом ${count}`}, deps);
    const nothing = {date: null, qty: {}, wo: {}, woOff: {}, woSwap: {}, extraWo: [], photos: []};
    saveManualDraft(db, id, {...nothing, note: 'кухня'}, deps);
    return id;
  }
  return {db, addDraft};
}

test('of too many drafts the newest are told', () => {
  const {db, addDraft} = books();
  // One more than the limit of 200, so the first and oldest must drop out.
  const objects = Array.from({length: 201}, addDraft);
  const told = outputDraftSummaries(db, NOW).map(summary => summary.object_id);
  expect(told).toEqual(objects.slice(1).reverse());
});

test('the list leaves when it has changed or grown old, but not soon after a failure', async () => {
  const {db, addDraft} = books();
  const putOutputDrafts = vi.fn(() => Promise.resolve({saved: 0, skipped: 0}));
  let state = freshSendState();
  async function sendsAt(minute: number, space = 'first'): Promise<boolean> {
    // Forgets the recorded calls only; a rejection queued beforehand still takes effect.
    putOutputDrafts.mockClear();
    state = await syncOutputDrafts(db, {putOutputDrafts}, space, state, NOW + minute * MINUTE);
    return putOutputDrafts.mock.calls.length > 0;
  }
  // The first call sends even with no draft added. At exactly 360 minutes the refresh time is
  // over.
  expect([await sendsAt(0), await sendsAt(359), await sendsAt(360)]).toEqual([true, false, true]);

  addDraft();
  putOutputDrafts.mockRejectedValueOnce(new Error('нет сети'));
  expect(await sendsAt(361)).toBe(true);
  addDraft();
  // The failure at 361 silences the next 30 minutes, new draft or not, so 391 is the first minute
  // that sends.
  expect([await sendsAt(390), await sendsAt(391), await sendsAt(392)]).toEqual([
    false,
    true,
    false,
  ]);

  putOutputDrafts.mockRejectedValueOnce(new Error('нет сети'));
  // The failure belongs to the second space and does not hold up the third.
  expect([await sendsAt(393, 'second'), await sendsAt(394, 'third')]).toEqual([true, true]);
});
