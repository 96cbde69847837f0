/*
 * Checks the pure part of report commands on one fixed report: the context sent along with a
 * command, the plan with its wording and skips, and the lines after applying. STATE holds one line
 * of each kind that is treated differently, and the tests refer to them as L1 to L6 by position.
 * Nothing here needs a database.
 */
import {describe, expect, it} from 'vitest';
import {extraLine, factLines} from '#/domain';
import type {ReportEditState} from '#/reports/lines/edited-lines';
import type {ReportCommand} from '#/server/formats/reports';
import {command} from '../../../tests/books/report-commands';
import {applyCommands, commandContext, planCommands, plannedText} from './commands';

/**
 * Work and material lines come from the same domain function as real ones; it takes a list, hence
 * the [0].
 */
const fact = (kind: 'work' | 'material', name: string, qty: number, price: number) =>
  factLines([{name, unit: 'шт', qty, price}], kind)[0]!;

/**
 * In order: plain work, plain material, material written off from stock, a reusable tool with its
 * own price, an extra, and work in a room. Materials are switched off, so Кабель is hidden from
 * the bill. Prices are in kopecks.
 */
const STATE: ReportEditState = {
  lines: [
    fact('work', 'Розетка', 10, 350_00),
    fact('material', 'Кабель', 20, 50_00),
    {...fact('material', 'Щит', 1, 1_000_05), stock: true, writeoff_ids: ['sold']},
    {...fact('material', 'Дрель', 1, 0), stock: true, reusable: true, price_overridden: true},
    extraLine('Выезд', 'усл', 1, 500_00),
    {...fact('work', 'Плитка', 2, 1_500_00), zone: 'Туалет'},
  ].map((line, index) => ({...line, uid: index + 1})),
  markup: {work: 0, material: 0},
  includeMaterials: false,
};

/**
 * Plans and applies in one go. The only new line a test adds gets uid 7, the next after the six in
 * STATE.
 */
const apply = (...commands: ReportCommand[]) =>
  applyCommands(STATE, planCommands(STATE, commands), () => 7, ['Туалет']);

describe('the context of a command', () => {
  it('holds hidden lines too, and no more than the server takes', () => {
    // Each is one character over its limit, as are the 101 extras; the 506 lines are over theirs
    // too.
    const long = {name: 'я'.repeat(301), unit: 'м'.repeat(21)};
    const lines = [...STATE.lines, ...Array.from({length: 500}, () => STATE.lines[0]!)];
    const extra = {...long, mode: 'fixed', price: null, percent: 5, mine: false} as const;
    const context = commandContext(
      {...STATE, lines},
      Array.from({length: 101}, () => extra),
    );
    expect([context.lines.length, context.extras.length]).toEqual([500, 100]);
    // Кабель is there although materials are off, so a command can name a line that the bill
    // doesn't show.
    expect(context.lines[1]).toEqual({
      ref: 'L2',
      kind: 'material',
      name: 'Кабель',
      unit: 'шт',
      qty: 20,
      price: 50_00,
    });
    // The room is put before the name, so that equal work in two rooms can be told apart.
    expect(context.lines[5]!.name).toBe('Туалет · Плитка');
    expect(context.extras[0]).toEqual({
      name: 'я'.repeat(300),
      unit: 'м'.repeat(20),
      price: null,
      percent_of_materials: 5,
    });
  });
});

describe('a plan', () => {
  // Zero is a valid markup, while a missing section or percent is not. A quantity of 0.0004 is
  // nothing at three decimals and becomes 1, and a blank unit becomes усл. The delivery takes its
  // 10 % from Щит alone, 1 000,05 ₽, as Кабель isn't billed: 100,005, shown as 100,01.
  it.each<[ReportCommand['op'], Partial<ReportCommand>, string]>([
    ['set_markup', {section: 'work', pct: 0}, 'Наценка на работы: 0 %'],
    [
      'set_markup',
      {section: 'material', pct: 10},
      'Наценка на материалы: +10 % (строки со своей ценой - 1 - не изменятся)',
    ],
    ['set_markup', {pct: 10}, 'Наценка - не понял раздел или процент'],
    ['set_markup', {section: 'work'}, 'Наценка - не понял раздел или процент'],
    [
      'add_extra',
      {name: ' Разгрузка ', unit: ' ', qty: 0.0004, price: 3_000_00},
      'Добавить «Разгрузка»: 1 усл × 3 000 ₽',
    ],
    [
      'add_extra',
      {name: 'Доставка', percent_of_materials: 10},
      'Добавить «Доставка»: 10 % от материалов ≈ 100,01 ₽',
    ],
    ['add_extra', {name: ' ', price: 1}, 'Добавить строку - нет названия'],
    ['set_line', {ref: 'L1', qty: 8, price: 600_00}, '«Розетка»: 8 шт, по 600 ₽'],
    ['set_line', {ref: 'L1', qty: -2}, '«Розетка»: −2 шт - количество меньше нуля'],
    ['set_line', {ref: 'L6', price: 1_700_00}, '«Туалет · Плитка»: по 1 700 ₽'],
    ['set_line', {ref: 'L9', qty: 2}, 'Строка не найдена - нет такой строки'],
    ['remove_line', {}, 'Строка не найдена - нет такой строки'],
    ['remove_line', {ref: 'L1'}, 'Убрать «Розетка» из отчёта (факт останется)'],
    [
      'remove_line',
      {ref: 'L3'},
      'Убрать «Щит» - материал списан со склада - уберите кнопкой на строке, он вернётся на склад',
    ],
    ['remove_line', {ref: 'L5'}, 'Убрать «Выезд»'],
    ['include_materials', {on: true}, 'Включить материалы по факту'],
    ['include_materials', {}, 'Выключить материалы по факту'],
  ])('tells %s with %o as %s', (op, said, text) => {
    const [planned] = planCommands(STATE, [command(op, said)]);
    // Amounts are printed with no-break spaces; plain ones keep the table readable.
    expect(plannedText(planned!).replaceAll('\u00a0', ' ')).toBe(text);
    // A skipped command must leave the report exactly as it was.
    if (planned!.skip) expect(apply(planned!.command)).toEqual(STATE);
  });
});

describe('applied commands', () => {
  it('see what the earlier ones did', () => {
    // The order matters. Щит gets its own price first, so the later markup passes it by; Кабель
    // goes from 50 to 55 ₽. The delivery then sees 20 × 55 + 1 000 = 2 100 ₽ of materials and
    // costs 210 ₽.
    const {lines, markup, includeMaterials} = apply(
      command('set_line', {ref: 'L3', price: 1_000_00}),
      command('include_materials', {on: true}),
      command('set_markup', {section: 'material', pct: 10}),
      command('add_extra', {name: 'Доставка', qty: 3, percent_of_materials: 10}),
    );
    expect([markup, includeMaterials]).toEqual([{work: 0, material: 10}, true]);
    expect(lines.map(line => line.price_billed / 100)).toEqual([350, 55, 1000, 0, 500, 1500, 210]);
    // The spoken quantity of 3 is dropped: a line priced as a percent of materials is billed once.
    expect(lines[6]).toEqual({...extraLine('Доставка', 'усл', 1, 210_00, 10), uid: 7});
  });

  it('bill quantities as they are printed, and discounts', () => {
    const {lines} = apply(
      command('set_line', {ref: 'L1', qty: 1.2346}),
      command('add_extra', {name: 'Скидка', price: -300_00}),
    );
    // 1.2346 is rounded to three decimals before billing, so that quantity times price agrees with
    // the printed figures.
    expect(lines[0]).toMatchObject({qty_billed: 1.235, is_adjusted: true});
    expect(lines[6]).toMatchObject({qty_billed: 1, price_billed: -300_00});
  });

  it('add a price for a room that they name to that room', () => {
    const added = ['Туалет под ключ', 'Вывоз мусора'].map(
      name => apply(command('add_extra', {name, price: 20_000_00})).lines[6]!.zone,
    );
    // Only the name that contains a known room gets a zone; the other line belongs to none.
    expect(added).toEqual(['Туалет', undefined]);
  });

  it('keep what the books have as lines that bill nothing', () => {
    const removals = ['L1', 'L4', 'L5'].map(ref => command('remove_line', {ref}));
    // L5 is already removed when this one is applied. It has to pass quietly, without bringing the
    // line back.
    const {lines} = apply(...removals, command('set_line', {ref: 'L5', qty: 2}));
    const billed = lines.map(line => `${line.name} ${line.qty_billed}`);
    // Facts stay with a quantity of 0, while the extra Выезд, which only the report had, is gone.
    expect(billed).toEqual(['Розетка 0', 'Кабель 20', 'Щит 1', 'Дрель 0', 'Плитка 2']);
  });
});
