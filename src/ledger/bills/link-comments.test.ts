/*
 * Checks how comments under a report are parsed from stored JSON, hidden by key and quoted in a
 * complaint. The hiding tests write through an in-memory database and read the keys back, so they
 * cover the stored setting as well as the filter.
 */
import {describe, expect, it} from 'vitest';
import {setSetting} from '#/db/settings';
import {fixedDeps, memoryDb} from '../../../tests/support';
import {
  complaintText,
  hiddenCommentKeys,
  hideComment,
  parseComments,
  visibleComments,
} from './link-comments';

const comment = {author: 'Анна', text: 'Спасибо', created_at: '2026-03-10T09:00:00Z'};

describe('comments', () => {
  // Unusable JSON, or JSON that is no list, gives an empty list; in a list, only entries whose
  // three fields are all strings survive, here one of four.
  it.each([
    [null, 0],
    ['', 0],
    ['[{"author"', 0],
    ['{"author": "Анна"}', 0],
    [JSON.stringify([comment, null, 'text', {author: 'Анна'}]), 1],
  ])('%s holds %i', (stored, count) => {
    expect(parseComments(stored)).toHaveLength(count);
  });

  it('are hidden on their own report only', () => {
    const db = memoryDb();
    hideComment(db, 'march', comment, fixedDeps());
    const hidden = hiddenCommentKeys(db);
    expect(visibleComments(hidden, 'march', [comment, {...comment, author: 'Пётр'}])).toEqual([
      {...comment, author: 'Пётр'},
    ]);
    expect(visibleComments(hidden, 'april', [comment])).toEqual([comment]);
  });

  // Hiding `old|0` again moves it to the end without growing the list; the march key then makes
  // 501, so `old|1` drops out and `old|2` leads.
  it('show again once 500 newer ones are hidden', () => {
    const db = memoryDb();
    const deps = fixedDeps();
    const keys = Array.from({length: 500}, (_, i) => `old|${i}|Анна`);
    setSetting(db, 'link_comments_hidden', JSON.stringify(keys), deps);
    hideComment(db, 'old', {...comment, created_at: '0'}, deps);
    hideComment(db, 'march', comment, deps);
    const hidden = [...hiddenCommentKeys(db)];
    expect(hidden).toHaveLength(500);
    expect(hidden[0]).toBe('old|2|Анна');
    expect(hidden.slice(-2)).toEqual(['old|0|Анна', 'march|2026-03-10T09:00:00Z|Анна']);
  });

  it('are quoted in a complaint, long ones in part', () => {
    expect(complaintText({...comment, text: 'я'.repeat(600)}).split('\n')).toEqual([
      'Жалоба на комментарий к отчёту по ссылке.',
      'Автор: Анна',
      'Время: 2026-03-10T09:00:00Z',
      `Текст: «${'я'.repeat(500)}…»`,
      'Причина: ',
    ]);
  });
});
