/*
 * Drives `executeTool` as the chat does, with a tool name and a JSON text, and looks at what goes
 * back to the model. The table covers calls that must end in an error and no proposal; the other
 * tests cover an unforeseen failure and the summary of each kind of proposal built here. Contents
 * are compared as whole strings, so the order of keys matters too.
 */
import {sql} from 'drizzle-orm';
import {expect, test, vi} from 'vitest';
import {openWorkBooks} from '../../../tests/books/work-books';
import {executeTool} from './executor';

function setUp() {
  const books = openWorkBooks();
  // A string goes through untouched, which lets a case send broken JSON or blanks; an object is
  // serialized first. The id and the date are fixed to keep the results the same on each run.
  const run = (name: string, args: object | string) => {
    const call = {id: 'a', name, arguments: typeof args === 'string' ? args : JSON.stringify(args)};
    return executeTool(books.db, call, {today: '2026-03-10', newId: () => 'p'});
  };
  return {...books, run};
}

const raise = {object_id: null, percent: 10, reason: ''};
const lines = [{name: 'Гипс', qty: 1, unit: ''}];

// Names match exactly, and `constructor` must not be found through the prototype of an object.
// Blank arguments count as `{}`, so `get_object` complains of the missing field, not of JSON. An
// issue with the whole value has no path and shows a dash. With two bad fields both are named,
// joined by a semicolon. The unknown key `more` raises no complaint: that call gets as far as the
// empty price list.
test.each([
  ['Run_audit', '', 'Нет инструмента Run_audit'],
  ['constructor', '', 'Нет инструмента constructor'],
  ['run_audit', '{', 'Аргументы — не JSON'],
  ['run_audit', '[]', 'Неверные аргументы: —: '],
  ['get_object', '   ', 'Неверные аргументы: object_id: '],
  ['get_object', {object_id: 'x'}, 'Объекта x нет — возьмите id из list_objects'],
  ['propose_writeoff', {lines}, 'Неверные аргументы: object_id: '],
  ['propose_receipt', {object_id: null, lines: [{...lines[0], qty: 0}]}, ': lines.0.qty: '],
  ['propose_raise_prices', {...raise, percent: 200.5, round_to: 2.5}, '; round_to: '],
  ['propose_raise_prices', {...raise, more: 1}, 'В прайсе нет работ'],
])('%s with %j is answered with an error', (name, args, error) => {
  const {content, proposal} = setUp().run(name, args);
  expect(JSON.parse(content)).toEqual({error: expect.stringContaining(error) as string});
  expect(proposal).toBeUndefined();
});

test('a failure that nobody foresaw goes to the console, not to the model', () => {
  const {db, run} = setUp();
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  // Renaming the table makes the query itself fail, with an error that is no `DomainError`.
  db.run(sql`alter table materials rename to gone`);
  expect(run('get_stock', '').content).toBe('{"error":"Внутренняя ошибка инструмента"}');
  expect(warn).toHaveBeenCalledWith('assistant tool', 'get_stock', expect.any(Error));
  warn.mockRestore();
});

test('the model is told what a proposal holds, and that nothing is changed yet', () => {
  const {run, workType, material, object} = setUp();
  const changes = [workType(), 'x'].map(work_id => ({work_id, price_rub: 10_000_000}));
  material({name: 'Кабель ВВГ'});
  const shown = (note: string, more: object) =>
    JSON.stringify({proposal_id: 'p', shown_to_user: true, note, ...more});
  const inForm = (more: object) =>
    shown(
      'Человек откроет форму кнопкой «Проверить», поправит и сохранит сам. Не пиши, что уже записано.',
      more,
    );

  expect(run('propose_set_prices', {object_id: null, changes, reason: ''}).content).toBe(
    shown(
      'Предложение показано человеку, применит он сам кнопкой. Не пиши, что изменения уже внесены.',
      {
        lines: 1,
        skipped_unknown_ids: ['x'],
        skipped_note: 'Этих id нет в прайсе — в предложение не вошли',
      },
    ),
  );
  const cable = {name: 'кабель ввг', qty: 1, unit: 'м'};
  // The first line matches but for case and is certain. The last has another unit, so it is
  // matched with less confidence and lands in `to_check`; the plaster is unknown.
  const said = [cable, {...lines[0], price_rub: 5}, {...cable, unit: 'бухта'}];
  expect(run('propose_receipt', {object_id: null, lines: said}).content).toBe(
    inForm({
      lines: 3,
      not_in_stock: ['Гипс'],
      not_in_stock_note: 'станут новыми материалами',
      to_check: ['Кабель ввг → Кабель ВВГ'],
    }),
  );
  expect(run('propose_writeoff', {object_id: null, lines: [cable]}).content).toBe(
    inForm({lines: 1}),
  );
  expect(run('propose_buy_add', {lines}).content).toBe(inForm({lines: 1}));
  expect(run('propose_price_pull', {object_id: object()}).content).toBe(inForm({works_to_add: 1}));
});
