/*
 * Checks how a norm is read from the form, opened, shown and saved, against books made anew for
 * each case. The first table covers the typed quantity alone. The next group follows one stored
 * norm through edits, including a change of material. The last table couples normOfAlike with
 * saveNorm: what the first returns is handed to the second as the norm to replace.
 */
import {describe, expect, it, test} from 'vitest';
import type {Norm} from '#/ledger/prices/norms';
import {listNorms, normOfAlike, upsertNorm} from '#/ledger/prices/norms';
import {openWorkBooks} from '../../../tests/books/work-books';
import {normText, openNorm, readNorm, saveNorm} from './norm-form';

test.each([
  ['1,05', 1.05],
  ['1.05', 1.05],
  ['1 000,5', 1000.5],
  ['0,0004', 0.0004],
  ['0', null],
  ['-1', null],
  ['метр', null],
  ['', null],
])('a norm of «%s» is %s', (qty, read) => {
  // A refused form is null as a whole, so the optional chain gives undefined; the fallback turns
  // it into the null that the table expects.
  expect(readNorm({workId: 'w', materialId: 'm', qty})?.qty_per_unit ?? null).toBe(read);
});

describe('an edited norm', () => {
  function openNorms() {
    const books = openWorkBooks();
    const {db, deps, workType, material} = books;
    const work = workType();
    const [cable, pipe] = [material(), material({name: 'Труба'})];
    const norm = (material_id: string, qty_per_unit: number): Norm => ({
      work_type_id: work,
      material_id,
      qty_per_unit,
    });
    upsertNorm(db, norm(cable, 0.0125), deps);
    const {id} = listNorms(db)[0]!;
    const quantities = () => listNorms(db).map(own => [own.material_name, own.qty_per_unit]);
    return {...books, id, work, cable, pipe, norm, quantities};
  }

  it('opens with its own quantity, however fine', () => {
    const {db, id, work, cable} = openNorms();
    expect(openNorm(db, {id}).start).toEqual({workId: work, materialId: cable, qty: '0,0125'});
    expect(normText(listNorms(db)[0]!)).toBe('0,0125\u00a0м/м');
    const fresh = {workId: work, materialId: null, qty: ''};
    // An id that is not in the books opens a new entry, yet the work id given beside it is kept.
    expect(openNorm(db, {id: 'gone', workId: work})).toEqual({stored: null, start: fresh});
  });

  it('keeps its row, and gives way to the norm of the pair that it is changed to', () => {
    const {db, deps, id, cable, pipe, norm, quantities} = openNorms();
    // Opens the norm by its id again on every save, so that the stored side is what the books hold
    // at that moment.
    const save = (changed: Norm) => saveNorm(db, openNorm(db, {id}).stored, changed, deps);
    save(norm(cable, 2));
    expect(listNorms(db)).toMatchObject([{id, qty_per_unit: 2}]);
    upsertNorm(db, norm(pipe, 5), deps);
    // The pair changes from cable to pipe, so the cable row is deleted and the pipe row is
    // overwritten: 5 becomes 3, and one row is left.
    save(norm(pipe, 3));
    expect(quantities()).toEqual([['Труба', 3]]);
  });
});

test.each<[string, name: string, qty: number, isAsked: boolean]>([
  ['another cable', 'Кабель 3×2,5', 1.05, true],
  ['a little of another cable besides', 'Кабель 3×2,5', 0.2, false],
  ['another cable, of which it takes less', 'Кабель 3×2,5', 0.8, true],
  ['its pipe', 'Гофра 20 мм', 1.05, false],
  ['a network cable besides', 'Кабель UTP cat.5e', 1.05, false],
])('a work that takes cable gets %s: in its place, asks %s %d %s', (_, name, qty, isAsked) => {
  const {db, deps, workType, material} = openWorkBooks();
  const [work_type_id, thin] = [workType(), material({name: 'Кабель ВВГнг-LS 3×1,5', unit: 'м'})];
  upsertNorm(db, {work_type_id, material_id: thin, qty_per_unit: 1.05}, deps);
  const norm = {work_type_id, material_id: material({name, unit: 'м'}), qty_per_unit: qty};
  const instead = normOfAlike(db, norm);
  expect(instead?.material_id).toBe(isAsked ? thin : undefined);
  // The same material under a work that has no norms yet finds nothing to replace.
  expect(normOfAlike(db, {...norm, work_type_id: workType()})).toBeUndefined();
  // The two materials differ, so a norm passed as stored is deleted before the new one is written,
  // which leaves one row. With null nothing is deleted and both stay.
  saveNorm(db, instead ?? null, norm, deps);
  expect(listNorms(db)).toHaveLength(isAsked ? 1 : 2);
});
