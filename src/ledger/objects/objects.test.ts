/*
 * Runs the object service against books opened anew in each test: a call writes, then a read or an
 * expected refusal shows what came of it. Moments come from the clock in `deps`, which `deps.at`
 * sets, so a test can tell an untouched row from a rewritten one by `updated_at` and can order
 * rows by `created_at`. Refusals are matched by their Russian text, so rewording a message in the
 * service breaks tests here. The later groups add what crews, recorded work and payments change
 * about an object.
 */
import {describe, expect, it, test} from 'vitest';
import {DomainError} from '#/db/domain-error';
import type {ObjectStatus} from '#/domain';
import {setObjectOpener} from '#/ledger/crews/sharing';
import {createCashOp} from '#/ledger/money/cash';
import {createOutput} from '#/ledger/output/outputs';
import {listObjectPrice} from '#/ledger/prices/object-price-list';
import {createWorkType} from '#/ledger/prices/work-types';
import {hideWorkType} from '#/ledger/trash/deletion';
import {expectRefused, openBooks} from '../../../tests/books/books';
import {openWorkBooks} from '../../../tests/books/work-books';
import type {ObjectInput} from './objects';
import {
  createObject,
  editObjectFields,
  getObject,
  isBeforeLastWork,
  isBeforeObject,
  listObjects,
  OBJECT_CHANGED,
  OBJECT_TEXT_FIELDS,
  objectPeriod,
  renameObject,
  setObjectStatus,
  updateObject,
} from './objects';

/**
 * Typed out again because objects.ts keeps its own constant private; the two texts have to change
 * together.
 */
const GONE = 'Объект не найден: удалён или ещё не на этом телефоне';

describe('a new object', () => {
  it('is under way and has the default price list', () => {
    const {db, deps} = openBooks();
    const work = (name: string) =>
      createWorkType(db, {name, unit: 'шт', default_price: 1000}, deps);
    work('Розетка');
    // A hidden work type must stay out of a new price list: the array match below also compares
    // length, so a second line would fail it.
    hideWorkType(db, work('Скрытая'), deps);
    // Texts are trimmed only at the ends, so the double space inside the name survives, while a
    // note of one space becomes null.
    const id = createObject(db, {name: ' Дом  на горе ', note: ' ', address: ' Лесная, 1 '}, deps);
    expect(getObject(db, id)).toMatchObject({
      name: 'Дом  на горе',
      address: 'Лесная, 1',
      note: null,
      start_date: null,
      status: 'active',
    });
    expect(listObjectPrice(db, id)).toMatchObject([{name: 'Розетка', price: 1000}]);
  });

  // Each row overrides a valid input. An empty date is refused rather than taken as missing, 30
  // February is no day, and dates are not trimmed as texts are. In the third row both dates are
  // wrong, and the start is reported because it is checked first.
  it.each<[Partial<ObjectInput>, string]>([
    [{name: ' '}, 'Укажите название объекта'],
    [{start_date: ''}, 'Проверьте дату начала: ДД.ММ.ГГГГ'],
    [{start_date: '2024-02-30', end_date: ''}, 'Проверьте дату начала: ДД.ММ.ГГГГ'],
    [{end_date: ' 2024-05-09'}, 'Проверьте дату окончания: ДД.ММ.ГГГГ'],
    [
      {start_date: '2024-05-10', end_date: '2024-05-09'},
      'Окончание раньше начала - проверьте сроки',
    ],
  ])('with %j is refused', (fields, message) => {
    const {db, deps} = openBooks();
    expectRefused(db, () => createObject(db, {name: 'Дом', ...fields}, deps), message);
  });

  it('is not there when crews can not be let in', () => {
    const {db, deps} = openBooks();
    // Gives the price list a line to write, so the refusal comes after both the object and its
    // prices were added in the transaction, and both have to be rolled back.
    createWorkType(db, {name: 'Розетка', unit: 'шт', default_price: 1000}, deps);
    setObjectOpener(() => {
      throw new DomainError('Нельзя открыть');
    });
    try {
      expectRefused(db, () => createObject(db, {name: 'Дом'}, deps), 'Нельзя открыть');
    } finally {
      // The opener is shared by the whole module; left in place, it would make `createObject`
      // throw in the tests that follow.
      setObjectOpener(null);
    }
  });
});

test('what is saved again unchanged keeps every text', () => {
  const {db, deps} = openBooks();
  // Built from the list itself, so a text field added there is covered at once. It includes
  // `name`, which replaces the empty one below.
  const texts = Object.fromEntries(OBJECT_TEXT_FIELDS.map(field => [field, `${field} 1`]));
  const id = createObject(db, {name: '', ...texts}, deps);
  updateObject(db, id, getObject(db, id)!, deps);
  expect(getObject(db, id)).toMatchObject(texts);
});

test('an edit on the phone rewrites everything', () => {
  const {db, deps} = openBooks();
  // Both dates are the same day on purpose: only an end earlier than the start is refused.
  const days = {start_date: '2024-05-10', end_date: '2024-05-10'};
  const id = createObject(db, {name: 'Дом', note: 'Ключ у соседа', ...days}, deps);
  // The form's save takes a left-out field as an empty one, so the note and both dates are erased,
  // unlike in an edit from the cabinet.
  updateObject(db, id, {name: 'Дача', foreman_name: 'Пётр'}, deps);
  expect(getObject(db, id)).toMatchObject({
    name: 'Дача',
    foreman_name: 'Пётр',
    note: null,
    start_date: null,
    end_date: null,
  });
});

test('a new name is written only when it is new', () => {
  const {db, deps} = openBooks();
  const id = createObject(db, {name: 'Дом'}, deps);
  const created = getObject(db, id);
  // The clock moves before the rename, so even a write of the same name would show in
  // `updated_at`.
  deps.at('2026-03-11T09:00:00.000Z');
  renameObject(db, id, ' Дом ', deps);
  expect(getObject(db, id)).toEqual(created);
  renameObject(db, id, 'Дача', deps);
  expect(getObject(db, id)).toMatchObject({name: 'Дача', updated_at: '2026-03-11T09:00:00.000Z'});
  expectRefused(db, () => renameObject(db, 'gone', 'Дом', deps), GONE);
});

describe('an edit from the web cabinet', () => {
  function openObject() {
    const {db, deps} = openBooks();
    const id = createObject(db, {name: 'Дом', address: 'Лесная, 1'}, deps);
    deps.at('2026-03-11T09:00:00.000Z');
    return {db, deps, id};
  }

  it('changes only what it names', () => {
    const {db, deps, id} = openObject();
    // The page showed an empty note where null is stored; both count as empty, so this is no
    // conflict. The name is not among the changes and stays.
    editObjectFields(
      db,
      id,
      {address: null, note: ' Домофон '},
      {address: 'Лесная, 1', note: ''},
      deps,
    );
    expect(getObject(db, id)).toMatchObject({name: 'Дом', address: null, note: 'Домофон'});
  });

  // The note alone would pass, but the page showed another address than the stored one. All fields
  // are compared before the single write, so the note is not saved either.
  it('is refused whole when the phone has changed a field meanwhile', () => {
    const {db, deps, id} = openObject();
    const changes = {note: 'Домофон', address: 'Полевая, 2'};
    const stale = {note: null, address: 'Луговая, 3'};
    expectRefused(db, () => editObjectFields(db, id, changes, stale, deps), OBJECT_CHANGED);
  });

  it('that brings nothing new writes nothing, whatever its page showed', () => {
    const {db, deps, id} = openObject();
    const before = getObject(db, id);
    // Trimmed, the address equals the stored one and drops out of the changed fields. What the
    // page showed is compared for changed fields only, so the stale value does not matter.
    editObjectFields(db, id, {address: 'Лесная, 1 '}, {address: 'Луговая, 3'}, deps);
    expect(getObject(db, id)).toEqual(before);
  });

  it('is checked as any other', () => {
    const {db, deps, id} = openObject();
    // Nothing is passed as seen, yet a wrong value gets its own message: values are checked before
    // the comparison. In the other order an empty name would be reported as a change made on the
    // phone.
    const edit = (changes: Partial<ObjectInput>) => () =>
      editObjectFields(db, id, changes, {}, deps);
    expectRefused(db, edit({name: ''}), 'Укажите название объекта');
    expectRefused(db, edit({end_date: ''}), 'Проверьте дату окончания: ДД.ММ.ГГГГ');
    expectRefused(db, () => editObjectFields(db, 'gone', {}, {}, deps), GONE);
  });
});

describe('on an object of a crew', () => {
  it('the owner decides the name, the address and the customer', () => {
    const {db, deps, object, crewObject} = openBooks();
    const id = object('Школа', {address: 'Лесная, 1', customer_name: 'Иван'});
    crewObject({object_id: id});
    // The full save drops the owner's fields silently instead of refusing. That also keeps the
    // customer, whose name is left out here and would otherwise become null.
    updateObject(db, id, {name: 'Своя', address: 'Иная', note: 'Вход со двора'}, deps);
    editObjectFields(db, id, {foreman_phone: '+7 900 000-00-00'}, {}, deps);
    expect(getObject(db, id)).toMatchObject({
      name: 'Школа',
      address: 'Лесная, 1',
      customer_name: 'Иван',
      note: 'Вход со двора',
      foreman_phone: '+7 900 000-00-00',
    });
    // The name is checked before the owner's fields are dropped, so an empty one is refused even
    // though it would not be written.
    expectRefused(db, () => updateObject(db, id, {name: ''}, deps), 'Укажите название объекта');
    expectRefused(
      db,
      () => renameObject(db, id, 'Своя', deps),
      'Название объекта бригады задаёт заказчик',
    );
    // The address is the stored one, but naming an owner's field is enough: this check goes by the
    // fields given, not by those that differ.
    expectRefused(
      db,
      () => editObjectFields(db, id, {address: 'Лесная, 1'}, {}, deps),
      'Название, адрес и заказчика объекта бригады задаёт заказчик',
    );
  });

  it.each(['revoked_at', 'disabled_at'] as const)(
    'without access (%s) work does not go on',
    field => {
      const {db, deps, crewObject} = openBooks();
      const id = crewObject({[field]: deps.now()});
      // Only a return to `active` asks for access, so a closed object can still be archived.
      setObjectStatus(db, id, 'archived', deps);
      expectRefused(
        db,
        () => setObjectStatus(db, id, 'active', deps),
        'Объект бригады сейчас недоступен - он вернётся сам, когда заказчик откроет доступ',
      );
    },
  );
});

test('objects are listed by status, the newest first', () => {
  const {db, deps, object} = openBooks();
  const names = (statuses?: ObjectStatus[]) => listObjects(db, statuses).map(({name}) => name);
  object('Первый');
  deps.at('2026-03-11T09:00:00.000Z');
  const second = object('Второй');
  // It is active by status, so only its deletion mark keeps it out of the lists below.
  object('Удалён', {deleted_at: deps.now()});
  deps.at('2026-03-12T09:00:00.000Z');
  setObjectStatus(db, object('Третий'), 'done', deps);
  expect(names()).toEqual(['Второй', 'Первый']);
  expect(names(['done', 'active'])).toEqual(['Третий', 'Второй', 'Первый']);
  setObjectStatus(db, second, 'archived', deps);
  expect(names()).toEqual(['Первый']);
});

test('the work of an object spans its recorded days', () => {
  const {db, deps} = openBooks();
  createWorkType(db, {name: 'Розетка', unit: 'шт', default_price: 1000}, deps);
  const object_id = createObject(db, {name: 'Дом'}, deps);
  // Without any work the aggregate still returns one row, with nulls in it.
  expect(objectPeriod(db, object_id)).toEqual({factFrom: null, factTo: null});
  const items = listObjectPrice(db, object_id).map(line => ({...line, qty: 1}));
  // Entered out of order, so neither the first nor the last entry could pass for the right bounds.
  for (const work_date of ['2026-03-05', '2026-02-28', '2026-03-01']) {
    createOutput(db, {object_id, work_date, items, writeoffs: []}, deps);
  }
  expect(objectPeriod(db, object_id)).toEqual({factFrom: '2026-02-28', factTo: '2026-03-05'});
});

describe('the month of a day may be wrong', () => {
  // The object is created on 10 April 2026, and that day counts as a beginning of its own, beside
  // the start date, the first work and the first payment.
  const openLongJob = (fields: Partial<ObjectInput> = {}) => {
    const {db, deps, priced, work} = openWorkBooks('2026-04-10T09:00:00.000Z');
    const site = createObject(db, {name: 'Дом', ...fields}, deps);
    const line = priced(site);
    const enter = (work_date: string) => {
      // A minute passes before each entry: the work entered last is found by `created_at`, and
      // equal times would leave it to chance.
      deps.at(new Date(Date.parse(deps.now()) + 60_000).toISOString());
      work(site, line, {work_date});
    };
    const doubts = (isDoubtful: typeof isBeforeObject, ...days: string[]) =>
      days.filter(day => isDoubtful(db, site, day));
    return {db, deps, site, enter, doubts};
  };

  // The limit is 21 days back, and the limit day itself is not doubted: 10 April gives 20 March,
  // and a start on 20 March gives 27 February. With no work recorded yet, `isBeforeLastWork` falls
  // back on `isBeforeObject`, so both agree.
  it.each<[string, Partial<ObjectInput>, early: string, late: string]>([
    ['the object', {}, '2026-03-19', '2026-03-20'],
    ['its start', {start_date: '2026-03-20'}, '2026-02-26', '2026-02-27'],
  ])('three weeks before %s', (_, fields, early, late) => {
    const {doubts} = openLongJob(fields);
    expect(doubts(isBeforeObject, early, late)).toEqual([early]);
    expect(doubts(isBeforeLastWork, early, late)).toEqual([early]);
  });

  // A day is doubted only if it is long before every known beginning, so the earliest one decides.
  // Work on 2 February puts the limit at 12 January; the payment of 10 January moves it to 20
  // December, and 11 January is no longer doubted.
  it('three weeks before all that was done and paid there', () => {
    const {db, deps, site, enter, doubts} = openLongJob();
    enter('2026-02-02');
    expect(doubts(isBeforeObject, '2026-01-11', '2026-01-12')).toEqual(['2026-01-11']);
    const fuel = {kind: 'out', category: 'fuel', amount: 500_00, op_date: '2026-01-10'} as const;
    createCashOp(db, {...fuel, object_id: site}, deps);
    expect(doubts(isBeforeObject, '2025-12-19', '2026-01-11')).toEqual(['2025-12-19']);
  });

  // The day of the latest entry counts, not the latest day. After 9 April the limit is 19 March,
  // so 10 March is doubted. Once 10 March is entered all the same, the limit falls to 17 February,
  // and its neighbours pass without another question.
  it('in the midst of a long job, where work of these weeks is not just being made up for', () => {
    const {enter, doubts} = openLongJob();
    for (const day of ['2026-03-10', '2026-04-09']) enter(day);
    expect(doubts(isBeforeLastWork, '2026-03-10', '2026-03-26')).toEqual(['2026-03-10']);
    enter('2026-03-10');
    expect(doubts(isBeforeLastWork, '2026-03-09', '2026-04-09')).toEqual([]);
  });
});
