/*
 * Checks what `editorView` shows and adds up for a handful of lines. `viewOf` gives plain lines
 * their uids, runs the view and flattens the cards and totals into short strings, so that an
 * expectation reads like the screen.
 */
import {expect, it} from 'vitest';
import type {ReportLine} from '#/domain';
import {extraLine, factLines, overrideLinePrice} from '#/domain';
import type {ReportEditState} from '#/reports/lines/edited-lines';
import {withUid} from '#/reports/lines/edited-lines';
import {editorView} from './editor-view';

const [socket] = factLines([{name: 'Розетка', unit: 'шт', qty: 2, price: 100_00}]) as [ReportLine];
/**
 * Keeps the quantity and price of the socket, so it too comes to 2 × 100 ₽ = 200 ₽, by fact and in
 * the report.
 */
const cable: ReportLine = {...socket, kind: 'material', name: 'Кабель'};
/**
 * Nothing by fact, yet 200 ₽ in the report: this is where the +200 ₽ of the materials comes from.
 */
const box: ReportLine = {...cable, name: 'Щит', stock: true, qty_fact: 0, price_fact: 0};

function viewOf(lines: ReportLine[], includeMaterials = false) {
  const markup = {work: 0, material: 0};
  const state: ReportEditState = {lines: lines.map(withUid), markup, includeMaterials};
  const {works, materials, extras, totals, ...view} = editorView(state);
  return {
    ...view,
    cards: [works, materials, extras].map(part => part.map(line => line.name).join()),
    totals: totals.map(({label, sums}) =>
      `${label}: ${sums.join(' · ')}`.replaceAll('\u00a0', ' '),
    ),
  };
}

it('shows and adds up what the customer is billed for', () => {
  // The box stands before the cable on purpose: the view has to move used material to the front.
  // At 90 ₽ the work is billed at 180 ₽ against 200 ₽ by fact.
  const lines = [box, cable, overrideLinePrice(socket, 90_00)];
  // With materials left out the cable vanishes from card and totals, but the hint still counts it,
  // because it is taken from all lines and not from the billed ones.
  expect(viewOf(lines)).toEqual({
    cards: ['Розетка', 'Щит', ''],
    materialHint: 'списано на объект за период: 1 поз.',
    hasUsedMaterial: true,
    materialsBilled: 200_00,
    totals: [
      'Работы: 200 ₽ · 180 ₽ · −20 ₽',
      'Материалы: 0 ₽ · 200 ₽ · +200 ₽',
      'Итого: 200 ₽ · 380 ₽ · +180 ₽',
    ],
  });
  expect(viewOf([...lines, extraLine('Выезд', 'усл', 1, 20_00)], true)).toMatchObject({
    cards: ['Розетка', 'Кабель,Щит', 'Выезд'],
    materialsBilled: 400_00,
    totals: [
      'Работы: 200 ₽ · 180 ₽ · −20 ₽',
      'Материалы: 200 ₽ · 400 ₽ · +200 ₽',
      'Сверх учёта: нет в учёте · 20 ₽',
      'Итого: 400 ₽ · 600 ₽ · +200 ₽',
    ],
  });
});

it('names no difference where there is none', () => {
  const {materialHint, hasUsedMaterial, totals} = viewOf([socket]);
  expect([materialHint, hasUsedMaterial]).toEqual([
    'за период материал на объект не списывали',
    false,
  ]);
  // Equal sums give two strings, not a third one of zero.
  expect(totals).toEqual(['Работы: 200 ₽ · 200 ₽', 'Материалы: 0 ₽ · 0 ₽', 'Итого: 200 ₽ · 200 ₽']);
});
