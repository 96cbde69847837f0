/*
 * Checks the title and content texts of drafts against a table of cases. Each case spreads one of
 * two base drafts and changes only the fields that it is about.
 */
import {expect, test} from 'vitest';
import type {OutputDraftEntry} from '#/ledger/output/draft-pool';
import {draftContent, draftTitle} from './draft-texts';

/**
 * With no works and a null total the content falls back to a status text. `day` matches `at`, so
 * no day is put in front.
 */
const saved = {
  key: 'manual:o1',
  objectId: 'o1',
  objectName: 'Дом',
  at: '2026-03-10T09:00:00.000Z',
  label: '10.03 12:00',
  day: '2026-03-10',
  works: 0,
  total: null,
};
const byHand: OutputDraftEntry = {...saved, kind: 'manual'};
const dictated: OutputDraftEntry = {...saved, kind: 'voice', jobId: 'j1', started: false};

// The total is in kopecks: 120_000 reads as 1 200 ₽.
test.each<[OutputDraftEntry, title: string, content: string]>([
  [byHand, 'Дом · вручную · 10.03 12:00', 'Не проведён'],
  [{...byHand, works: 2, total: 120_000}, 'Дом · вручную · 10.03 12:00', '2 работы · 1 200 ₽'],
  [dictated, 'Дом · голос · 10.03 12:00', 'Голос разобран, ждёт проверки'],
  [{...dictated, started: true}, 'Дом · голос · 10.03 12:00', 'Не проведён'],
  [{...dictated, works: 1}, 'Дом · голос · 10.03 12:00', '1 работа'],
  [{...dictated, day: '2026-03-09', works: 1}, 'Дом · голос · 10.03 12:00', '9 марта: 1 работа'],
])('describes a draft %#', (draft, title, content) => {
  expect(draftTitle(draft)).toBe(title);
  // Non-breaking spaces become plain ones, so the table can be typed with ordinary spaces.
  expect(draftContent(draft).replaceAll('\u00a0', ' ')).toBe(content);
});
