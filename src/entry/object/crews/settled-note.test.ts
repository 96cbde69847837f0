import {expect, test} from 'vitest';
import {putAwaySettled} from '#/sync/pass/rivals/settled-clashes';
import type {Act} from '../../../../tests/sync/three-devices';
import {DONE, openDevices} from '../../../../tests/sync/three-devices';
import {settledNote} from './settled-note';

test.each<[Act, Act, name: string, text: string, pathname: string | undefined]>([
  [
    'corrects the output to 2 m',
    'corrects the output to 4 m',
    'Выработка · 10.03.2026 · Дом',
    'Разница: сумма: здесь 12 ₽, на другом устройстве 6 ₽; количество: здесь 4, на другом устройстве 2; материал: здесь Труба 4 м, на другом устройстве Труба 2 м. Осталась последняя правка.',
    '/output/new',
  ],
  [
    'corrects the output to 2 m',
    'deletes the output',
    'Выработка · 10.03.2026 · Дом',
    'Разница: запись: здесь убрана, на другом устройстве исправлена. Осталась последняя правка.',
    undefined,
  ],
  [
    'asks 350',
    'asks 400',
    'Цена · Розетка · Дом',
    'Разница: цена: здесь 4 ₽, на другом устройстве 3,50 ₽. Осталась последняя правка.',
    '/object/[id]/price',
  ],
])(
  'the phone %s, an hour later the desk %s: «%s»',
  async (onPhone, onDesk, name, text, pathname) => {
    const {devices, act} = await openDevices();
    act('phone', [onPhone], 0);
    act('desk', [onDesk], 1);
    for (const device of ['phone', 'desk']) await devices[device]!.sync();
    const {db} = devices.desk!;
    const note = settledNote(db)!;
    expect({name: note.name, text: note.text.replaceAll('\u00a0', ' ')}).toEqual({name, text});
    expect(note.opening?.pathname).toBe(pathname);
    putAwaySettled(db, note.id);
    expect(settledNote(db)).toBeNull();
  },
);

test('two equal versions of a bill are nothing to tell', async () => {
  const {devices, act} = await openDevices();
  act('phone', ['rewrites the report'], 0);
  act('desk', ['rewrites the report'], 1);
  for (const name of ['phone', 'desk', 'phone']) {
    expect(await devices[name]!.sync()).toMatchObject(DONE);
    expect(settledNote(devices[name]!.db)).toBeNull();
  }
});
