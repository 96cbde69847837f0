/*
 * Checks the way from a written name to a known work: normalising, stemming, scoring and then the
 * choice among candidates. Most expectations rest on the steps before them, so a changed ending,
 * abbreviation or separator can shift scores and choices further down. `matchWork` builds a new
 * index for each call, while one test keeps a `WorkIndex` to see it grow. The order of the known
 * works matters wherever scores are equal.
 */
import {describe, expect, it, test} from 'vitest';
import {isContainedIn, matchWork, nameSimilarity, normalizeWorkName, WorkIndex} from './work-names';

function work(id: string, name: string, unit = 'шт') {
  return {id, name, unit};
}

describe('normalizeWorkName', () => {
  // A list number needs a dot or bracket and then a space behind it: «12) » goes, but «1.2 Щит»
  // keeps its number, which is split at the dot. «Диам.20-25» gives up its prefix first, and the
  // rest is split into 20 and 25. The word «constructor» would find an inherited member if the
  // abbreviations were a plain object and not a `Map`.
  test.each([
    ['1.2. Прокл. кабеля', 'прокладка кабеля'],
    ['12) Демонт. щитка', 'демонтаж щитка'],
    ['1.2 Щит', '1 2 щит'],
    ['Уст-ка розетки', 'установка розетки'],
    ['Шпатлёвка стен', 'шпаклевка стен'],
    ['Монт.-подкл. розет', 'монтаж подключение розетка'],
    ['Монтаж гофры ø20', 'монтаж гофры диаметр 20'],
    ['Труба Диам.20-25', 'труба диаметр 20 25'],
    ['Труба d 20', 'труба диаметр 20'],
    ['Кабель ВВГ 3х2,5', 'кабель ввг 3х2 5'],
    ['Щёт «Ёж» (два\u00a0модуля)', 'щет еж два модуля'],
    ['Кабель ВВГ 3 × 2.5', 'кабель ввг 3х2 5'],
    ['Щит навесной <5 кг', 'щит навесной < 5 кг'],
    ['Щит навесной > 5кг', 'щит навесной > 5кг'],
    ['Демонтаж+монтаж', 'демонтаж + монтаж'],
    ['Кабель‑канал — открыто', 'кабель канал открыто'],
    ['constructor', 'constructor'],
    ['--- !', ''],
  ])('%s → %s', (name, normal) => {
    expect(normalizeWorkName(name)).toBe(normal);
  });
});

test.each([
  ['Монтаж розетки', 'Монтаж розетки двойной', 0.9],
  ['Монтаж светильника точечного', 'Монтаж точечного светильника', 1],
  ['Покраска стен', 'Покраска (Стены)', 1],
  ['Стяжка пола', 'Стяжка полов', 1],
  ['Штробление в стенах', 'Штробление в стене', 1],
  ['Прокладка кабеля', 'Прокладка провода', 0.5],
  ['Установка розеток', 'Установить розетку', 1],
  ['Кабель 3х2', 'Кабель 3х4', 0.5],
  ['Щиток', 'Щитка', 0],
  ['Розетка', 'Розетка наружная белая', 0.75],
  ['---', 'Розетка', 0],
])('%s resembles %s by %d', (a, b, score) => {
  expect(nameSimilarity(a, b)).toBeCloseTo(score, 10);
  expect(nameSimilarity(b, a)).toBe(nameSimilarity(a, b));
});

describe('matchWork', () => {
  const cable = work('cable', 'Прокладка кабеля', 'м');
  const socket = work('socket', 'Монтаж розетки');
  const socketMetre = work('socket-metre', 'монтаж  розетки', 'м');
  const known = [cable, socket, socketMetre];

  it('takes the work of the given id, whatever it is called', () => {
    expect(matchWork({id: 'cable', name: 'Монтаж розетки', unit: 'шт'}, known)).toEqual({
      kind: 'same',
      ref: cable,
    });
    // An unknown id is no failure: the name and unit decide, and case and double spaces don't
    // count.
    expect(matchWork({id: 'gone', name: 'Монтаж розетки', unit: 'м'}, known)).toEqual({
      kind: 'same',
      ref: socketMetre,
    });
  });

  it('takes an equal name in another unit, or without one, for similar', () => {
    const similar = {kind: 'similar', ref: cable, score: 1, unitDiffers: true};
    expect(matchWork({name: 'Прокл. кабеля', unit: 'м'}, known)).toEqual({
      kind: 'same',
      ref: cable,
    });
    expect(matchWork({name: 'Прокл. кабеля', unit: 'шт'}, known)).toEqual(similar);
    // Without a unit there is no certain match, even where one work alone bears the name.
    expect(matchWork({name: 'Прокл. кабеля', unit: null}, known)).toEqual(similar);
  });

  it('prefers an equal name in another unit to a likeness in the right one', () => {
    const longer = work('longer', 'Прокладка кабеля открыто');
    // The longer name would score 0.9 in the right unit, but namesakes are looked up before any
    // scoring.
    expect(matchWork({name: 'Прокладка кабеля', unit: 'шт'}, [longer, cable])).toMatchObject({
      ref: cable,
      unitDiffers: true,
    });
  });

  it('finds the most similar work of the unit, the first of equals', () => {
    const twins = [
      work('metres', 'Монтаж розетки двойной', 'м'),
      work('far', 'Монтаж розетки двойной белой наружной накладной'),
      work('first', 'Монтаж розетки двойной'),
      work('second', 'Монтаж розетки тройной'),
    ];
    const item = {name: 'Монтаж розетки', unit: 'шт'};
    // The work in metres is passed over for its unit. The long name scores exactly 0.75 and leads
    // for a moment, then «first» beats it with 0.9, and «second» with the same 0.9 doesn't replace
    // it.
    expect(matchWork(item, twins)).toEqual({
      kind: 'similar',
      ref: twins[2],
      score: 0.9,
      unitDiffers: false,
    });
    // With no unit given none is filtered out, so the work in metres comes first among the equals.
    expect(matchWork({...item, unit: null}, twins)).toMatchObject({
      ref: twins[0],
      unitDiffers: true,
    });
  });

  it('prefers the same words in another order to a name that is contained', () => {
    const lamps = ['Монтаж светильника', 'Монтаж точечного светильника'].map(name =>
      work(name, name),
    );
    // The contained name stands first with 0.9 and is replaced by the score of 1. Stems are
    // compared as sets, so word order doesn't matter there, though it does for namesakes.
    expect(matchWork({name: 'Монтаж светильника точечного', unit: 'шт'}, lamps)).toMatchObject({
      ref: lamps[1],
    });
  });

  it('matches nothing to a name without words or to strangers', () => {
    const nameless = work('nameless', '--- !');
    expect(matchWork({name: '!!!', unit: 'шт'}, [nameless])).toEqual({kind: 'none'});
    expect(matchWork({name: ' ', unit: 'шт'}, [nameless])).toEqual({kind: 'none'});
    // Both names normalise to nothing, so the key falls back to the written text with its spaces
    // collapsed. That makes these two equal, while «!!!» above keeps a key of its own.
    expect(matchWork({name: '---  !', unit: 'шт'}, [nameless])).toMatchObject({ref: nameless});
    expect(matchWork({name: 'Прокладка провода', unit: 'м'}, known)).toEqual({kind: 'none'});
  });
});

test('a work added to the index matches later names', () => {
  const index = new WorkIndex([work('a', 'Монтаж розетки')]);
  const item = {name: 'Штробление', unit: 'м'};
  expect(index.match(item)).toEqual({kind: 'none'});
  const added = work('b', 'Штробление', 'м');
  index.add(added);
  expect(index.match(item)).toEqual({kind: 'same', ref: added});
});

test.each([
  ['Потолок', 'ceiling'],
  ['СТЕНЫ', 'walls'],
  ['Фасад', 'walls'],
])(
  'of works that are equally like it, one under «%s» is the one of that heading',
  (heading, id) => {
    // The item's four stems all stand in each name of six: 2 × 4 / 10 = 0.8, raised to 0.9 for all
    // three. Only the heading can then displace the first work, and «Фасад», which none bears,
    // leaves it in place.
    const refs = ['Стены', 'Потолок', 'Пол'].map((own, n) => ({
      ...{id: ['walls', 'ceiling', 'floor'][n]!, name: `Грунтовка глубокая в два слоя (${own})`},
      ...{unit: 'м²', price: 100},
    }));
    const item = {name: 'Грунтовка глубокая два слоя', unit: 'м²', heading};
    expect(matchWork(item, refs)).toMatchObject({kind: 'similar', ref: {id}});
  },
);

// Containment goes one way: the known name may have more words, but each stem of the given name
// must be in it. So «подвесного» rules out the plain «Установка унитаза», while «накладной» on the
// known side does no harm.
test.each([
  ['Прокладка кабеля в гофре', 'Прокладка кабеля в штробе', false],
  ['Штробление (бетон)', 'Штробление (кирпич)', false],
  ['Монтаж подрозетника в бетон', 'Монтаж подрозетника в ГКЛ', false],
  ['Установка унитаза подвесного', 'Установка унитаза', false],
  ['Установка унитазов', 'Установка унитаза', true],
  ['Точечный светильник', 'Светильник точечный накладной', true],
])('«%s» may be «%s»: %s', (name, known, isMeant) => {
  expect(isContainedIn(name, known)).toBe(isMeant);
});
