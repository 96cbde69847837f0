/*
 * Checks how unfinished work typed by hand is kept between visits, one draft per object inside a
 * single JSON setting. Drafts are saved through the service and read back, or raw values are put
 * into the setting to see what reading makes of them. The clock of the books is moved by hand,
 * since the time of saving decides which draft is the latest.
 */
import {describe, expect, it} from 'vitest';
import {getSetting, setSetting} from '#/db/settings';
import {typedWork} from '#/ledger/prices/typed-work';
import {openBooks} from '../../../tests/books/books';
import type {ManualOutputDraft} from './output-drafts';
import {
  clearManualDraft,
  EMPTY_DRAFT,
  latestManualDraft,
  manualDraftObjects,
  readManualDraft,
  saveManualDraft,
} from './output-drafts';

function openDrafts() {
  const books = openBooks();
  const {db, deps, object} = books;
  return {
    ...books,
    site: object(),
    // Fills the fields a case leaves out with empty ones, so a case names just what matters to it.
    save: (objectId: string, draft: Partial<ManualOutputDraft>) =>
      saveManualDraft(db, objectId, {...EMPTY_DRAFT, ...draft}, deps),
    // Writes the setting directly, past the check for content, to plant values that saving would
    // not produce.
    store: (value: unknown) => setSetting(db, 'output_drafts', JSON.stringify(value), deps),
  };
}

describe('work begun by hand', () => {
  it('is kept for each object until it has no content', () => {
    const {db, deps, site, object, save} = openDrafts();
    const other = object('Дача');
    save(site, {qty: {line: ' 2,5'}, date: '2026-03-09'});
    deps.at('2026-03-10T10:00:00.000Z');
    save(other, {photos: ['file:///1.jpg'], qty: {line: ' '}});
    // Quantities come back exactly as typed, leading blank and decimal comma included. The time is
    // that of the first save, an hour before the clock was moved.
    expect(readManualDraft(db, site)).toEqual({
      ...EMPTY_DRAFT,
      qty: {line: ' 2,5'},
      date: '2026-03-09',
      saved_at: '2026-03-10T09:00:00.000Z',
    });
    expect(manualDraftObjects(db)).toEqual(new Set([site, other]));
    expect(latestManualDraft(db, new Set([site, other]))?.objectId).toBe(other);
    expect(latestManualDraft(db, new Set([site]))?.objectId).toBe(site);
    expect(latestManualDraft(db, new Set())).toBeNull();

    // A date, a quantity typed over a proposed write-off, a switch and a swap do not count as
    // content, so this save removes the draft that the photo had kept.
    save(other, {date: '2026-03-10', wo: {m: '3'}, woOff: {m: true}, woSwap: {m: 'n'}});
    expect(manualDraftObjects(db)).toEqual(new Set([site]));
    clearManualDraft(db, site, deps);
    // Removing the last draft leaves an empty text, not an empty JSON object.
    expect(getSetting(db, 'output_drafts')).toBe('');
  });

  it('is no later for having been looked at', () => {
    const {db, deps, site, save} = openDrafts();
    const begun = {newWork: typedWork(), qty: {line: '2'}, date: '2026-03-10'};
    // Reads the setting anew at each call, so it shows what was really stored.
    const savedAt = () => readManualDraft(db, site)?.saved_at;
    save(site, begun);
    const first = savedAt();
    deps.at('2026-03-11T10:00:00.000Z');
    // A day later but with the same content, so the old time must stay. Adding a note below makes
    // it a change and brings the new time.
    save(site, begun);
    expect(savedAt()).toBe(first);
    save(site, {...begun, note: 'Кухня'});
    expect(savedAt()).toBe('2026-03-11T10:00:00.000Z');
  });

  it.each<[string, Partial<ManualOutputDraft>, boolean]>([
    ['a note', {note: 'Кухня'}, true],
    ['blanks', {note: ' ', qty: {line: ' '}, extraWo: [{material_id: null, qty: ' '}]}, false],
    ['a material', {extraWo: [{material_id: 'm', qty: ''}]}, true],
    ['a quantity of material', {extraWo: [{material_id: null, qty: '1'}]}, true],
    ['a work not added yet', {newWork: {...typedWork(), name: 'Штроба'}}, true],
    ['an open form', {newWork: {...typedWork(), unit: 'м', alsoDefault: false}}, false],
  ])('of nothing but %s: %j', (_, draft, kept) => {
    const {db, site, save} = openDrafts();
    save(site, draft);
    expect(readManualDraft(db, site) !== null).toBe(kept);
  });

  it('is read as far as it is readable', () => {
    const {db, deps, site, store} = openDrafts();
    // An empty text, broken JSON and JSON that is no object must all read as no drafts instead of
    // throwing.
    for (const value of ['', '{', '[]', 'null', '3']) {
      setSetting(db, 'output_drafts', value, deps);
      expect(manualDraftObjects(db)).toEqual(new Set());
    }
    store({
      [site]: {
        date: 3,
        note: 'Кухня',
        qty: {a: 2, b: '3'},
        wo: [],
        woOff: {a: true, b: 'да'},
        extraWo: [{qty: 1}, {qty: '1', material_id: 5, more: 1}, null],
        photos: ['file:///1.jpg', 2],
        newWork: {name: 'Штроба', unit: 'верста', price: 5},
        more: 1,
      },
      text: 'текст',
      list: [],
    });
    expect(manualDraftObjects(db)).toEqual(new Set([site]));
    // Members of the wrong type fall away one by one while their neighbours stay: of the
    // quantities only b survives, and an extra line with a numeric quantity is dropped whole,
    // while one with a bad material keeps its quantity. A missing time becomes an empty text,
    // which sorts before any real one.
    expect(readManualDraft(db, site)).toEqual({
      ...EMPTY_DRAFT,
      note: 'Кухня',
      qty: {b: '3'},
      woOff: {a: true},
      extraWo: [{material_id: null, qty: '1'}],
      photos: ['file:///1.jpg'],
      newWork: {...typedWork(), name: 'Штроба'},
      saved_at: '',
    });
  });
});
