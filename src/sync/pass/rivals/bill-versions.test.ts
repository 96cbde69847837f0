/*
 * Runs one rivalry on three devices: the desk ties a report's line to its work while the phone, an
 * hour later, changes the report itself, and after a round of syncs every device must still show
 * that line.
 */
import {expect, test} from 'vitest';
import {identifyLines} from '#/ledger/bills/line-sources';
import {setReportSplitZones} from '#/reports/records/records';
import {column} from '../../../../tests/sync/syncing-books';
import type {Device} from '../../../../tests/sync/three-devices';
import {DONE, openDevices} from '../../../../tests/sync/three-devices';

test('a line that has but learned which work it means stays in a bill that was changed here', async () => {
  const {devices, story, expectSameEverywhere} = await openDevices();
  const {phone, desk, tablet} = devices as Record<'phone' | 'desk' | 'tablet', Device>;
  const [id, bill] = [
    "SELECT id FROM work_types WHERE name = 'Щит'",
    "SELECT report_id FROM report_lines WHERE name = 'Щит'",
  ].map(query => column(phone.db, query)[0]!) as [string, string];
  desk.deps.at('2026-04-06T09:00:00.000Z');
  identifyLines(desk.db, 'work', {id, name: 'Щит', unit: 'шт'}, desk.deps);
  phone.deps.at('2026-04-06T10:00:00.000Z');
  setReportSplitZones(phone.db, bill, false, phone.deps);
  // The desk goes first, so its changed line meets the phone's newer version of the report; its
  // second turn fetches that version.
  for (const device of [desk, phone, tablet, desk]) {
    expect(await device.sync(true)).toMatchObject(DONE);
  }
  expect(story(phone.db)).toMatchObject({report: ['Щит']});
  expectSameEverywhere();
});
