/*
 * Checks that only newer, readable packs are stored, and that the next request starts from the
 * highest version kept.
 */
import {expect, test} from 'vitest';
import {DEFAULT_INSIGHTS, insightsConfig} from '#/content/insights-config';
import {writtenRows} from '#/db/kept-reading';
import {queueingPhone} from '../../../tests/server/queueing-phone';
import {cachedContentVersion, syncContent} from './content-sync';

const insights = (version: number, max_cards: number) => ({
  kind: 'insights',
  key: DEFAULT_INSIGHTS.key,
  version,
  payload: {...DEFAULT_INSIGHTS, version, max_cards},
});

test('the phone asks for what is newer than its packs, and keeps what it can read', async () => {
  const {db, client, deps, standIn} = await queueingPhone();
  standIn.publishPack(insights(900, 7));
  expect(await syncContent(db, client, deps)).toBeGreaterThan(1);
  expect(insightsConfig(db).max_cards).toBe(7);

  // Neither pack passes parsePack, so nothing is written and the version stays at 900. Both would
  // be offered again next time, since the request names the highest stored version and not the
  // highest one seen.
  standIn.publishPack(insights(901, 0));
  standIn.publishPack({kind: 'norms', key: 'norms', version: 902, payload: {}});
  const written = writtenRows(db);
  expect(await syncContent(db, client, deps)).toBe(0);
  expect(writtenRows(db)).toBe(written);
  expect(cachedContentVersion(db)).toBe(900);
  expect(standIn.requests('/content').map(({query}) => query)).toEqual(['?since=0', '?since=900']);
});
