/*
 * Pins down which group a warehouse name falls into, how a name is normalised before the rules see
 * it, and how a list is split into groups. The table gives materialGroup one name per row; many
 * rows are near misses that hang on the order of the rules or on where a preposition stands. The
 * other two tests fix the blanks the rules rely on and the order of groups and items.
 */
import {expect, it, test} from 'vitest';
import {
  groupMaterials,
  materialGroup,
  materialGroupLabel,
  normalizeMaterialName,
} from './material-groups';

test.each([
  ['Гофра ПВХ 20 мм с зондом', 'conduit'],
  ['Кабель-канал 16х16', 'conduit'],
  ['Короб 40х40', 'conduit'],
  ['Коробка распаечная', 'electrical'],
  ['Коробка для кабеля', 'cable'],
  ['Дюбель-хомут для круглого кабеля', 'fasteners'],
  ['Кабель ВВГнг 3х2,5 в бухте', 'cable'],
  ['Муфта кабельная', 'conduit'],
  ['Шнур питания', 'cable'],
  ['Вилка на шнур питания', 'electrical'],
  ['Хладагент R410A', 'hvac'],
  ['Баллон R-32', 'hvac'],
  ['Теплоизоляция для медной трубы', 'hvac'],
  ['Теплоизоляция 18 мм', 'plumbing'],
  ['Розетка RJ-45', 'lowcurrent'],
  ['Розетка двойная', 'electrical'],
  ['Светильник IP 65', 'lowcurrent'],
  ['Шина N', 'electrical'],
  ['Счётчик воды', 'plumbing'],
  ['Кранец', 'other'],
  ['Для кабеля', 'cable'],
  ['Профиль ПП 60х27', 'finishing'],
  ['Лента малярная', 'finishing'],
  ['--- !', 'other'],
  ['', 'other'],
])('«%s» belongs to %s', (name, group) => {
  expect(materialGroup(name)).toBe(group);
});

it('keeps letters and digits of a name as words between blanks', () => {
  // The Cyrillic «х» is a letter and keeps 3х2 together, while the comma splits off the 5.
  expect(normalizeMaterialName('  Щёточка, 3х2,5 (Ø20)')).toBe(' щеточка 3х2 5 20 ');
});

it('groups in display order, leaves out empty groups and keeps the order of the list', () => {
  const materials = ['Саморез', 'Кабель ВВГ', 'Нечто', 'Дюбель'].map(name => ({name}));
  const [screw, cable, thing, plug] = materials;
  // The list opens with a screw, yet cable comes first.
  expect(groupMaterials(materials, material => material.name)).toEqual([
    {key: 'cable', label: 'Кабель и провод', items: [cable]},
    {key: 'fasteners', label: 'Крепёж и расходники', items: [screw, plug]},
    {key: 'other', label: 'Прочее', items: [thing]},
  ]);
  expect(materialGroupLabel('hvac')).toBe('Климат и вентиляция');
  expect(materialGroupLabel('unknown')).toBe('Прочее');
});
