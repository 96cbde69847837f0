/*
 * Checks how an owner's correction goes from typed texts to the body that is sent. A request is
 * turned into texts, the texts are compared with it, and editBody reads them back into items, or
 * throws the message that the owner sees. The last cases follow a half-typed correction onto a
 * newer state of the same request. Quantities and prices are typed with a decimal comma, while the
 * items hold numbers, with prices in kopecks.
 */
import {describe, expect, it} from 'vitest';
import {TOO_MUCH} from '#/ledger/limits';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {DAY, uuid} from '../../../tests/server/team-replies';
import {ITEM_LINE, requestWith, WORK_LINE} from '../../../tests/team/owner-requests';
import {memoryDb} from '../../../tests/support';
import type {EditForm} from './edit-form';
import {editBody, followRequest, isChanged, startEdit, startTexts} from './edit-form';

const purchase = requestWith({
  kind: 'purchase',
  lines: [{...ITEM_LINE, qty: 1234.5, price: 12345}],
});
const db = memoryDb();
/**
 * The rest is spread last, so a case can replace the date or the note and keep the other defaults.
 * The default price '123,45' is the 12345 kopecks of the purchase above.
 */
const typed = (qty: string, price = '123,45', rest: Partial<EditForm> = {}): EditForm => ({
  date: DAY,
  note: '',
  lines: [{qty, price}],
  ...rest,
});

describe("the owner's edit", () => {
  it('starts from texts that read back as the same line', () => {
    const form = typed('1234,5');
    expect(startTexts(purchase)).toEqual(form.lines);
    expect(isChanged(purchase, form)).toBe(false);
    expect(editBody(db, purchase, form).items).toEqual([
      {name: 'Гофра', unit: 'м', qty: 1234.5, price: 12345},
    ]);
  });

  it.each([
    typed('1234'),
    typed('1234,5', '120'),
    typed('1234,5', '123,45', {note: 'без чека'}),
    typed('1234,5', '123,45', {date: null}),
  ])('is a change: %j', form => expect(isChanged(purchase, form)).toBe(true));

  const ref = uuid(7);
  // Each row lays fields over a request and gives the one item expected from the same texts:
  // '12+8' is a sum and makes 20, '9,9' makes 990 kopecks. The price is sent only for a purchase
  // that isn't the customer's.
  it.each<[Partial<OwnerRequest>, object]>([
    [{lines: [WORK_LINE]}, {ref: WORK_LINE.ref, qty: 20}],
    [
      {kind: 'purchase', lines: [{...ITEM_LINE, ref}]},
      {ref, qty: 20, price: 990},
    ],
    [
      {kind: 'purchase', customer: true, lines: [ITEM_LINE]},
      {name: 'Гофра', unit: 'м', qty: 20},
    ],
    [
      {kind: 'writeoff', lines: [{...ITEM_LINE, ref, given: true}]},
      {ref, given: true, qty: 20},
    ],
    [
      {kind: 'writeoff', lines: [{...ITEM_LINE, name: null, unit: null}]},
      {name: 'Материал', unit: 'шт', qty: 20},
    ],
  ])('sends of %j what its kind takes', (fields, item) => {
    expect(editBody(db, requestWith(fields), typed('12+8', '9,9')).items).toEqual([item]);
  });

  it('is no more than the books take', () => {
    expect(() => editBody(db, purchase, typed('500000', '250000'))).toThrow(TOO_MUCH);
  });

  it("keeps a work's materials, and names the revision that it starts from", () => {
    const cable = {name: 'Кабель', unit: 'м', qty: 3};
    const materials = [
      {...cable, ref: null},
      {...cable, ref},
    ];
    const work = requestWith({lines: [WORK_LINE], materials, owner_rev: 2});
    // A strict comparison also fails on a key that is present but undefined, so the cable without
    // a card must lose its ref altogether.
    expect(editBody(db, work, typed('8', '', {note: ' по замеру '}))).toStrictEqual({
      owner_rev: 2,
      date: DAY,
      note: 'по замеру',
      items: [{ref: WORK_LINE.ref, qty: 8}],
      materials: [cable, {...cable, ref}],
    });
  });

  it('goes on when the request changes, and forgets what was saved', () => {
    const chase = {...WORK_LINE, name: 'Ниша', ref: uuid(8), qty: 2};
    const before = requestWith({lines: [WORK_LINE]});
    const now = requestWith({lines: [chase, WORK_LINE], note: 'с нишей', owner_rev: 1});
    const {fields} = startEdit(before);
    // The text '4+5' belongs to the first line, which becomes the second once the new line stands
    // before it. The text has to move with its work and not stay at its index.
    const typed = {req: before, fields: {...fields, lines: [{qty: '4+5', price: ''}]}};
    const texts = (...qtys: string[]) => qtys.map(qty => ({qty, price: ''}));
    expect(followRequest(typed, now)).toMatchObject({
      req: now,
      fields: {note: 'с нишей', lines: texts('2', '4+5')},
    });
    expect(followRequest({...typed, isSaved: true}, now).fields.lines).toEqual(texts('2', '10'));
  });

  // A date is asked for before any line is read. '0,0001' is refused like an empty quantity, and
  // '1,234' is no price because of its third decimal.
  it.each<readonly [EditForm, string]>([
    [typed('1', '1', {date: null}), 'Укажите дату'],
    ...['', '0', '-2', '0,0001', 'много'].map(
      qty => [typed(qty), 'Укажите количество: Гофра'] as const,
    ),
    ...['', '-5', '1,234'].map(price => [typed('1', price), 'Укажите цену: Гофра'] as const),
  ])('refuses %j', (form, message) => expect(() => editBody(db, purchase, form)).toThrow(message));
});
