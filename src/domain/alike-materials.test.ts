/*
 * Pins down by examples how material names are matched, at three degrees of strictness. One
 * function lists the cards a name can mean, the best first; a stricter one keeps only those that
 * may be the very same material; the third puts the likely ones in front of a full list. The
 * examples are the specification here, so a change to the matching should be weighed against all
 * the tables.
 */
import {expect, test} from 'vitest';
import {alikeMaterials, likeFirst, similarMaterials} from './alike-materials';

const stock = [
  'Кабель ВВГнг 3х1,5',
  'Коронка алмазная 68 мм',
  'Кабель UTP',
  'Гофра 25',
  'Клей',
  'Кабель АВВГ',
].map(name => ({name}));

// Case and a trailing space don't matter. The shared first word is enough to list "Кабель UTP" for
// "кабель ввг", but it comes last, and a name of mere numbers finds nothing.
test.each([
  ['Коронка 68', ['Коронка алмазная 68 мм']],
  ['кабель ввг', ['Кабель ВВГнг 3х1,5', 'Кабель АВВГ', 'Кабель UTP']],
  ['гофра 25 ', ['Гофра 25']],
  ['гофра', ['Гофра 25']],
  ['3 на 2', []],
  ['', []],
])('«%s» is like %j', (name, found) => {
  expect(alikeMaterials(name, stock).map(material => material.name)).toEqual(found);
});

// A fitting size outweighs a fitting mark: for 3х2,5 the unmarked cable of that size precedes the
// ВВГнг of 3х1,5. A card without a size also precedes one with another size, as the boxes show.
test.each([
  ['Кабель ВВГ 3х2,5', ['Кабель 3×2,5', 'Кабель ВВГнг 3х1,5']],
  ['Труба ППР 20 мм', ['Труба PPR 20 PN20', 'Труба PPR армированная 20', 'Труба PPR 25']],
  ['Гофротруба ПВХ 20 мм', ['Гофра 20']],
  ['Коробка 100х100', ['Коробка распаячная', 'Коробка Tyco 80х80']],
])('of what is like «%s», another size comes last: %j', (name, found) => {
  // "Труба PPR 25" stands before the other pipes here but is expected after them, so keeping the
  // input order would not pass.
  const sized = [
    ...['Кабель ВВГнг 3х1,5', 'Кабель 3×2,5', 'Труба PPR 25', 'Труба PPR армированная 20'],
    ...['Труба PPR 20 PN20', 'Плинтус ПВХ 20', 'Гофра 20', 'Коробка Tyco 80х80'],
    'Коробка распаячная',
  ].map(name => ({name}));
  expect(alikeMaterials(name, sized).map(material => material.name)).toEqual(found);
});

// A shared property such as "ПВХ" or "малярный" doesn't make two names alike, and neither does the
// thing a screw is meant for.
test.each([
  ['Скотч малярный', 'Валик малярный', false],
  ['Изолента ПВХ', 'Гофротруба ПВХ', false],
  ['Краска Tikkurila Euro 7', 'Смеситель Grohe Eurosmart', false],
  ['Эмаль для радиаторов', 'Сифон для раковины', false],
  ['Гипсокартон Кнауф', 'Штукатурка гипсовая', false],
  ['Саморезы по ГКЛ', 'Лист ГКЛ 12,5 мм', false],
  ['Саморез по гипсокартону', 'Гипсокартон 12,5 мм', false],
  ['Tikkurila Euro 7', 'Краска Tikkurila Euro 7', true],
  ['Маяк штукат. 6мм 3м', 'Штукатурка гипсовая', false],
  ['Распаячная', 'Коробка распаячная', true],
  ['Коробка распаяч. 100х100', 'Распаячная', true],
  ['Алмазная коронка', 'Коронка 68 мм', true],
  ['Плинтус МДФ белый 2,5 м', 'Плинтус', true],
  ['Гофротруба ПВХ 20 мм', 'Гофра 20', true],
  ['Провод ПВС 3х1,5', 'Кабель ПВС 3х1,5', true],
])('«%s» can mean «%s»: %s', (name, card, can) => {
  expect(alikeMaterials(name, [{name: card}])).toHaveLength(can ? 1 : 0);
  // The same pair is tried the other way round, so the relation must be symmetric.
  expect(alikeMaterials(card, [{name}])).toHaveLength(can ? 1 : 0);
});

// Here a contradiction rules a pair out, while a missing detail does not: C16 against B16 fails,
// but a paint without a brand may be a branded one. Numbers compare by value, so 3х1,5 matches
// 3х1,50 and not 5х1,5. "Гипрок" counts as another word for ГКЛ, though not when it only describes
// a plaster.
test.each([
  ['Краска Dulux Bindo 7', 'Краска Tikkurila Euro 7', false],
  ['Краска фасадная', 'Краска интерьерная', false],
  ['Смеситель для раковины Grohe', 'Смеситель Hansgrohe Logis 70', false],
  ['Смеситель для раковины Grohe', 'Смеситель Grohe', true],
  ['Краска интерьерная', 'Краска Tikkurila Euro 7 9л', true],
  ['Краска интерьерная', 'Краска Dulux Bindo 7 белая 9л', true],
  ['Плинтус напольный', 'Плинтус МДФ белый 80мм 2,4м', true],
  ['Затирка белая', 'Затирка серая', false],
  ['Шпаклёвка черновая', 'Шпаклёвка финишная', false],
  ['Кисть синтетическая', 'Кисть плоская', false],
  ['Клей плиточный', 'Клей для обоев', false],
  ['Клей плиточный', 'Клей для плитки Ceresit CM11 25 кг', true],
  ['Автомат модульный 16 А', 'Автомат IEK ВА47-29 1P 16А C', true],
  ['Автомат ABB C16', 'Автомат ABB B16', false],
  ['Автомат ABB C16', 'Автомат B16', false],
  ['Муфта 20 НР', 'Муфта 20 ВР', false],
  ['Угол ППР 20', 'Муфта ППР 20', false],
  ['Кабель UTP', 'Кабель ВВГ 3х1,5', false],
  ['Кабель КГ 3х1,5', 'КГ 3х1,5', true],
  ['Кабель ВВГнг 3х1,5', 'Кабель ВВГнг-LS 3х1,50', true],
  ['Кабель ВВГнг 3х1,5', 'Кабель ВВГнг 5х1,5', false],
  ['Труба ППР 20 мм', 'Труба PPR 20 PN20', true],
  ['Гофротруба ПВХ 20 мм', 'Гофра 20', true],
  ['Гофротруба ПВХ 20 мм', 'Гофра 25', false],
  ['Шпаклёвка финишная 20 кг', 'Шпаклёвка стартовая 20 кг', false],
  ['Саморез по гипсокартону', 'Гипсокартон 12,5 мм', false],
  ['ГКЛ Кнауф 1200х2500х12,5', 'Лист ГКЛ 12,5 мм', true],
  ['Гипрок', 'Лист ГКЛ 12,5 мм', true],
  ['Гипсокартон Кнауф 12,5 мм', 'Лист ГКЛ 12,5 мм', true],
  ['Саморез по гипсокартону', 'Лист ГКЛ 12,5 мм', false],
  ['Штукатурка Гипрок', 'Гипсокартон', false],
])('«%s» may be the very «%s»: %s', (name, card, may) => {
  expect(similarMaterials(name, [{name: card}])).toHaveLength(may ? 1 : 0);
  expect(similarMaterials(card, [{name}])).toHaveLength(may ? 1 : 0);
});

test('what a name can mean comes before the others', () => {
  const ordered = likeFirst('Кабель UTP', stock).map(material => material.name);
  // Only the first three places are fixed; the order of the rest is left open.
  expect(ordered.slice(0, 3)).toEqual(['Кабель UTP', 'Кабель АВВГ', 'Кабель ВВГнг 3х1,5']);
  // The full length shows that the unlike materials are moved back, not dropped.
  expect(ordered).toHaveLength(stock.length);
});
