/*
 * Pins the wording of proposal cards and of the titles told to the model. The proposals are plain
 * objects built from a few shared pieces, with no database or screen behind them. Most checks go
 * through rowsOf, which flattens a card's rows into strings, and the notes and titles are compared
 * directly.
 */
import {expect, test} from 'vitest';
import type {AssistantProposal, MatchedLine} from '#/assistant/proposals/proposal';
import {cardTexts} from './card-texts';
import {proposalTitle} from './chat-texts';

/**
 * A null objectName selects the wording for the store or the default price list; atHouse selects
 * the wording that names an object.
 */
const nowhere = {id: 'p', reason: '', objectId: null, objectName: null};
const atHouse = {...nowhere, objectId: 'h', objectName: 'Дом'};
const cable: MatchedLine = {
  name: 'кабель',
  qty: 2.5,
  unit: 'м.',
  materialId: 'c',
  materialName: 'Кабель',
  materialUnit: 'м.',
  confidence: 1,
  price: null,
  priceSaid: false,
};
const unknown = {...cable, materialId: null, materialName: null, materialUnit: null};

/**
 * Joins the values in the order in which the row's literal sets them: text, sub, strong. No-break
 * spaces become plain ones, so the expected strings can be typed normally.
 */
const rowsOf = (proposal: AssistantProposal) =>
  cardTexts(proposal).rows.map(row => Object.values(row).join('|').replaceAll('\u00a0', ' '));

test('a long list of prices shows its first 25, and what is left out', () => {
  const work = {key: 'w', workTypeId: 'w', objectWorkId: null, name: 'Штроба', unit: 'м'};
  const change = {...work, base: null, from: 100, to: 250, on: true};
  const changes = Array.from({length: 30}, () => change);
  // Put first on purpose: if the rows were cut before the unticked ones are dropped, only 24 would
  // be left. Of 31 changes 30 are ticked, 25 are shown and 5 are counted in the note, while the
  // title counts all 31.
  const unticked = {...change, name: 'Лоток', on: false};
  const prices = {asked: [], changes: [unticked, ...changes], skipped: ['x', 'y']};
  const proposal = {...nowhere, kind: 'set_prices' as const, reason: 'дороже', ...prices};
  expect(rowsOf(proposal)).toEqual(Array(25).fill('Штроба|1 ₽ → |2,50 ₽ за м'));
  expect(cardTexts(proposal).notes).toEqual([
    'и ещё 5',
    'Не нашёл в прайсе работ: 2 - их не трогаю.',
    expect.stringMatching(/^Цены объектов сами не меняются/),
    'Почему: дороже',
  ]);
  expect(proposalTitle(proposal)).toBe('цены по умолчанию (31)');
});

test('a line says how sure its material is, and when to recount', () => {
  // A price of 0 was still given, so it is printed; only null leaves it out.
  const inCoils = {...cable, materialUnit: 'бухта', confidence: 0.6, price: 0};
  const receipt = {...atHouse, kind: 'receipt' as const, lines: [cable, inCoils, unknown]};
  expect(rowsOf(receipt)).toEqual([
    'кабель: 2,5 м.|склад: «Кабель»',
    'кабель: 2,5 м. × 0 ₽|похоже на «Кабель» (на складе в «бухта» - пересчитайте)',
    'кабель: 2,5 м.|новый материал',
  ]);
  expect(proposalTitle(receipt)).toBe('приход на «Дом» (3)');

  const writeoff = {...nowhere, kind: 'writeoff' as const, lines: [unknown]};
  expect(rowsOf(writeoff)).toEqual(['кабель: 2,5 м.|нет на складе - выберите материал']);
  expect(cardTexts(writeoff).title).toBe('Списание - корректировка склада');
  expect(proposalTitle(writeoff)).toBe('списание - корректировка склада (1)');
});

test('works that are joined say which price stays', () => {
  // Prices are in kopecks, so 3150_00 reads as 3 150 ₽. With equal prices nothing is lost, and the
  // row has no second line.
  const cleaning = {id: 'c', name: 'Чистка сплит-системы', unit: 'шт', default_price: 3150_00};
  const merge = (drop: typeof cleaning): AssistantProposal => {
    return {id: 'p', reason: '', kind: 'merge_works', keep: cleaning, drop};
  };
  const text = '«Чистка» → в «Чистка сплит-системы» (шт)';
  expect(rowsOf(merge({...cleaning, name: 'Чистка'}))).toEqual([text]);
  expect(rowsOf(merge({...cleaning, name: 'Чистка', default_price: 2500_00}))).toEqual([
    `${text}|Цена 2 500 ₽ пропадёт, останется |3 150 ₽`,
  ]);
});

test('an item to buy says who brings it', () => {
  const item = {key: 0, include: true, name: 'Гипс', unit: 'кг', due_date: null, note: null};
  // The empty qty of the second draft leaves the name alone, without a colon or a unit.
  const drafts = [
    {...item, qty: '5', who: 'customer', material_id: 'g'} as const,
    {...item, qty: '', who: 'self', material_id: null} as const,
  ];
  expect(rowsOf({...atHouse, kind: 'buy_add', drafts})).toEqual([
    'Гипс: 5 кг|привезёт заказчик · со склада',
    'Гипс|куплю сам',
  ]);
});
