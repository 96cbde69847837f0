/*
 * Runs a rename onto an existing name twice: refused while the units differ, then merged once they
 * agree and the dialog is confirmed.
 */
import {expect, test} from 'vitest';
import {listWorkTypes} from '#/ledger/prices/work-types';
import {setWorkTypeUnit} from '#/ledger/trash/deletion';
import {closeDialog, currentDialog} from '#/ui/dialogs/app-alert';
import {expectRefused} from '../../../tests/books/books';
import {openWorkBooks} from '../../../tests/books/work-books';
import {renameWork} from './rename-work';

test('a work that gets the name of another one is joined with it, unless that is counted otherwise', () => {
  const {db, deps, workType} = openWorkBooks();
  const [kept, twin] = [workType('Монтаж смесителя'), workType('Установка смесителя')];
  // The name differs in case only, yet must match. `attempt` just runs the write, so a refusal is
  // thrown straight to `expectRefused`.
  const rename = () => renameWork(db, twin, 'монтаж смесителя', write => write(), deps);
  setWorkTypeUnit(db, kept, 'шт', deps);
  expectRefused(db, rename, 'Работа «Монтаж смесителя» уже есть в прайсе');
  setWorkTypeUnit(db, kept, 'м', deps);
  rename();
  const dialog = currentDialog()!;
  // The last button is the confirming one.
  closeDialog(dialog.id, dialog.buttons.at(-1));
  expect(listWorkTypes(db).map(({id}) => id)).toEqual([kept]);
});
