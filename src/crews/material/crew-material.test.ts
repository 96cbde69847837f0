/*
 * Checks the texts that tell the owner what can be taken back from a crew and why sometimes
 * nothing can. Server rows are built by hand with just the fields these functions read, so no
 * database or server takes part.
 */
import {expect, it} from 'vitest';
import type {GivenSummaryLine} from '#/ledger/crews/reserve';
import type {GivenRow} from '#/server/formats/team/handovers';
import {nothingToTake, takeBackText} from './crew-material';

/**
 * The cast is needed because fields such as received are left out; neither tested function reads
 * them.
 */
const row = (object_id: string, written_pending: number, in_transit = 0) =>
  ({
    object_id,
    material_id: 'glue',
    written_pending,
    in_transit,
    returned_pending: 0,
    balance: 0,
  }) as GivenRow;

// The garage case proves that rows of other objects are ignored: its 2 waiting there must not
// change the answer for the house.
it.each([
  ['no balances', null, 'нет полученного остатка'],
  [
    'a write-off that waits on another object',
    [row('house', 0), row('garage', 2)],
    'нет полученного остатка',
  ],
  ['a write-off that waits', [row('house', 2)], 'примите или отклоните'],
  ['what is on its way', [row('house', 0, 50)], 'Отменить передачу'],
  ['what comes back already', [{...row('house', 0), returned_pending: 8}], 'Принять возврат'],
])('tells why nothing can be taken back: %s', (_, rows, reason) => {
  expect(nothingToTake(rows, 'house')).toContain(reason);
});

it('names what comes back, and what the crew has yet to receive', () => {
  const held = (name: string, material_id: string, balance: number) =>
    ({name, material_id, balance, object_id: 'house', unit: 'кг'}) as GivenSummaryLine;
  const lines = [held('Клей', 'glue', 53), held('Грунт', 'primer', 3), held('Затирка', 'grout', 2)];
  // Glue: 53 held less 50 in transit and 1 coming back leaves 2. Primer has no row, so all 3
  // remain. Grout: 2 less 2 leaves 0, so it gets no line of its own.
  const rows = [
    {...row('house', 0, 50), returned_pending: 1},
    {...row('house', 0, 2), material_id: 'grout'},
  ];
  expect(takeBackText(lines, rows).replaceAll('\u00a0', ' ').split('\n')).toEqual([
    'Клей: 2 кг',
    'Грунт: 3 кг',
    'Что бригаде ещё нужно, передайте ей снова.',
    'Бригада ещё не приняла: Клей: 50 кг, Затирка: 2 кг. Это вернёт «Отменить передачу» внизу.',
    'Бригада уже возвращает: Клей: 1 кг. Нажмите «Принять возврат» внизу.',
  ]);
});
