/*
 * Checks the stored blanks on an in-memory database: how they are named and ordered, which rows
 * the list leaves out, what is refused, and how a file is replaced. Most tests write through the
 * module's own functions and read back through listTemplates. The last one checks the demo report
 * instead.
 */
import {eq} from 'drizzle-orm';
import {describe, expect, it} from 'vitest';
import {reportTemplates} from '#/db/schema/records';
import {fixedDeps, memoryDb} from '../../../tests/support';
import {ACT_MAPPING} from '../../../tests/workbooks/act';
import {demoReportModel} from './demo-report';
import {
  deleteTemplate,
  listTemplates,
  renameTemplate,
  replaceTemplate,
  saveTemplate,
} from './templates';

function open() {
  const db = memoryDb();
  const deps = fixedDeps('2026-04-05T09:00:00.000Z');
  // Returns the new id, so a test can save a blank and act on it in one expression.
  const save = (name: string, mapping = ACT_MAPPING) =>
    saveTemplate(db, {name, source_file_uri: 'first.xlsx', mapping}, deps);
  return {db, deps, save, names: () => listTemplates(db).map(({name}) => name)};
}

describe('the blanks of customers', () => {
  it('are listed under their trimmed names, capitals first', () => {
    const {db, deps, save, names} = open();
    for (const name of ['акт', ' Бланк ', 'Акт']) save(name);
    renameTemplate(db, save('Смета'), ' КС-2 ', deps);
    deleteTemplate(db, save('Старый'), deps);
    // Names compare by character code rather than by alphabet, and Cyrillic capitals come before
    // small letters, so акт lands after КС-2.
    expect(names()).toEqual(['Акт', 'Бланк', 'КС-2', 'акт']);
  });

  // In turn: JSON cut short, JSON without the required parts, no file, and a render mode that the
  // query filters out.
  it.each([
    {mapping_json: '{"sheet":'},
    {mapping_json: '{"sheet":"Акт"}'},
    {source_file_uri: null},
    {render_mode: 'device' as const},
  ])('leave out a row with %o', damage => {
    const {db, save, names} = open();
    save('Целый');
    const id = save('Акт');
    // Written past the module, because saveTemplate would refuse such mappings. The sound blank
    // shows that one damaged row doesn't spoil the whole list.
    db.update(reportTemplates).set(damage).where(eq(reportTemplates.id, id)).run();
    expect(names()).toEqual(['Целый']);
  });

  it('need a name and a sound mapping', () => {
    const {db, deps, save, names} = open();
    const id = save('Акт');
    expect(() => save('  ')).toThrow('Назовите шаблон, например по заказчику');
    expect(() => renameTemplate(db, id, ' ', deps)).toThrow('Назовите шаблон');
    // B0 names no cell, as rows count from 1. The mapping is parsed before the insert, so no row
    // is left behind.
    expect(() => save('Смета', {...ACT_MAPPING, total: {cell: 'B0'}})).toThrow('вида B3');
    expect(names()).toEqual(['Акт']);
  });

  it('keep name and id with another file, unless they are deleted', () => {
    const {db, deps, save} = open();
    const id = save('Акт');
    const file = {source_file_uri: 'second.xlsx', mapping: {...ACT_MAPPING, sheet: 'Лист1'}};
    // Gives back the old file's name, which the caller needs in order to delete it.
    expect(replaceTemplate(db, id, file, deps)).toBe('first.xlsx');
    expect(listTemplates(db)).toEqual([{id, name: 'Акт', ...file}]);
    deleteTemplate(db, id, deps);
    // Deleting only sets deleted_at, so the row is still found and has to be refused by that mark.
    expect(() => replaceTemplate(db, id, file, deps)).toThrow('Бланк уже удалён');
  });

  it('are tried out with a report of the month whose text names its total', () => {
    // Month 1 is February in a JavaScript Date, and 2024 is a leap year, hence the 29th. The total
    // is computed from the lines while the intro is fixed text, so this keeps the two in step.
    expect(demoReportModel(new Date(2024, 1, 10))).toMatchObject({
      period: {from: '2024-02-01', to: '2024-02-29'},
      total: 14_300_00,
      intro: expect.stringContaining('Итого: 14 300 ₽') as string,
    });
  });
});
