/*
 * Checks the page that renderReportHtml makes, with most cases reading the HTML back through
 * regular expressions. modelOf builds a full report from a few work and material names, tableOf
 * turns the main table into one plain string per row, and headings lists the section titles. The
 * cases go from the table's layout and numbering to the block of parties and the object's name,
 * and end with a count of escaped texts. Expected rows are written as a reader sees them, so a
 * change of wording, rounding or column order shows up here.
 */
import {describe, expect, it, test} from 'vitest';
import type {FactRow, ReportModel} from '#/domain';
import {applyReportLines, buildReportModel, extraLine, factLines} from '#/domain';
import {renderReportHtml} from './report-page';

const nobody = {name: '', phone: null};

/**
 * Facts go through buildReportModel first; then applyReportLines takes its rows back as lines
 * together with the materials. `values` is spread last and replaces finished fields as they are,
 * so totals are not worked out again for anything passed there.
 */
function modelOf(
  works: (Partial<FactRow> & {name: string})[],
  materials: string[] = [],
  values: Partial<ReportModel> = {},
): ReportModel {
  // Prices are in kopecks: 100_00 prints as 100 ₽, and two pieces give the 200 ₽ seen in the
  // expected rows. A work can override any of these fields.
  const row = {unit: 'шт', qty: 2, price: 100_00};
  const model = buildReportModel({
    performer: nobody,
    customer: nobody,
    foreman: nobody,
    object: {name: '', address: null},
    period: {from: '2026-03-01', to: '2026-03-31'},
    lines: works.map(work => ({...row, ...work})),
    photos: [],
    generatedAt: '',
  });
  const used = factLines(
    materials.map(name => ({...row, name})),
    'material',
  );
  return {...applyReportLines(model, [...factLines(model.rows), ...used]), ...values};
}

/** The text of each row of the table, cells apart, as it is read. */
function tableOf(page: string): string[] {
  // The match takes the first tbody of the page, which is the main table: the block of details has
  // none, and the customer's materials come later.
  const body = /<tbody>([\s\S]*?)<\/tbody>/.exec(page)![1]!;
  // The dot does not match a line break, so a row is found only while its markup stays on a single
  // line.
  return [...body.matchAll(/<tr[^>]*>(.*?)<\/tr>/g)].map(([, cells]) =>
    [...cells!.matchAll(/<td[^>]*>(.*?)<\/td>/g)]
      .map(([, text]) => text!.replaceAll('\u00a0', ' '))
      .join(' | '),
  );
}

const headings = (page: string) => [...page.matchAll(/<h2>(.*?)<\/h2>/g)].map(([, text]) => text);

describe('the table', () => {
  it('says that there was no work', () => {
    const page = renderReportHtml(modelOf([]));
    expect(tableOf(page)).toEqual(['За период работ нет', 'Итого | 0 ₽']);
    expect(headings(page)).toEqual(['Выполненные работы']);
  });

  // Rows of one zone are brought together before numbering: the lamp is third in the input but
  // gets number 2, and the panel, entered second, comes last as 4 under «Без зоны». With a
  // material added the count goes on to 5, and section headings and sums appear around the same
  // zones.
  it('numbers its rows through zones and sections', () => {
    const kitchen = {zone: 'Кухня & зал'};
    const works = [
      {name: 'Розетка', ...kitchen},
      {name: 'Щит'},
      {name: 'Лампа', ...kitchen},
      {name: 'Кабель', zone: 'Двор'},
    ];
    const zones = [
      'Кухня &amp; зал',
      '1 | Розетка | шт | 2 | 100 ₽ | 200 ₽',
      '2 | Лампа | шт | 2 | 100 ₽ | 200 ₽',
      'Итого: Кухня &amp; зал | 400 ₽',
      'Двор',
      '3 | Кабель | шт | 2 | 100 ₽ | 200 ₽',
      'Итого: Двор | 200 ₽',
      'Без зоны',
      '4 | Щит | шт | 2 | 100 ₽ | 200 ₽',
      'Итого: Без зоны | 200 ₽',
    ];
    const bare = renderReportHtml(modelOf(works));
    expect(tableOf(bare)).toEqual([...zones, 'Итого | 800 ₽']);
    expect(headings(bare)).toEqual(['Выполненные работы']);

    const withMaterial = renderReportHtml(modelOf(works, ['Гофра']));
    expect(tableOf(withMaterial)).toEqual([
      'Работы',
      ...zones,
      'Итого по работам | 800 ₽',
      'Материалы',
      '5 | Гофра | шт | 2 | 100 ₽ | 200 ₽',
      'Итого по материалам | 200 ₽',
      'Итого | 1 000 ₽',
    ]);
    expect(headings(withMaterial)).toEqual(['Работы и материалы']);
  });

  it('sets a discount below the rooms, under no heading', () => {
    // The lines are given straight to applyReportLines here, because modelOf has no way to add an
    // extra line. A price of -50_00 brings the total to 200 − 50 = 150 ₽, while the room's own sum
    // stays 200 ₽.
    const model = modelOf([]);
    const sockets = factLines([{name: 'Розетка', unit: 'шт', qty: 2, price: 100_00, zone: 'Зал'}]);
    const lines = [...sockets, extraLine('Скидка', 'усл', 1, -50_00)];
    expect(tableOf(renderReportHtml(applyReportLines(model, lines)))).toEqual([
      'Зал',
      '1 | Розетка | шт | 2 | 100 ₽ | 200 ₽',
      'Итого: Зал | 200 ₽',
      '2 | Скидка | усл | 1 | −50 ₽ | −50 ₽',
      'Итого | 150 ₽',
    ]);
  });

  it('has no section for work when there was none', () => {
    expect(tableOf(renderReportHtml(modelOf([], ['Гофра'])))).toEqual([
      'Материалы',
      '1 | Гофра | шт | 2 | 100 ₽ | 200 ₽',
      'Итого по материалам | 200 ₽',
      'Итого | 200 ₽',
    ]);
  });
});

// One of the two fields is enough to keep a party: the customer has only a name, the foreman only
// a phone. The performer has neither and gets no row, while the object keeps its row even with an
// empty name.
test('parties without name and phone are left out, the object never is', () => {
  const page = renderReportHtml(
    modelOf([], [], {customer: {name: 'Анна', phone: null}, foreman: {name: '', phone: '+7 900'}}),
  );
  const labels = [...page.matchAll(/<th class="label">(.*?)<\/th>/g)].map(([, text]) => text);
  expect(labels).toEqual(['Объект', 'Заказчик', 'Прораб']);
});

// The second case differs in capitals and in the space after «кв.», yet the address counts as
// already contained in the name, so it is not printed twice.
test.each([
  ['Квартира', 'Лесная 5, кв. 12', 'Квартира, Лесная 5, кв. 12'],
  ['Лесная 5, кв. 12', 'лесная 5, кв.12', 'Лесная 5, кв. 12'],
  ['Дача', null, 'Дача'],
])('«%s» at %s stands as «%s»', (name, address, shown) => {
  const page = renderReportHtml(modelOf([], [], {object: {name, address}}));
  expect(page).toContain(`<th class="label">Объект</th><td>${shown}</td>`);
});

test('no text can break out of the page', () => {
  // Put in raw, this would close an attribute and open a tag. It also holds a ready entity, which
  // must come out as &amp;amp; to be read as typed.
  const hostile = `"><script>alert('&amp;')</script>`;
  const party = {name: hostile, phone: hostile};
  // These replace the fields after the model is built, so buildReportModel still gets real dates
  // for its period.
  const values: Partial<ReportModel> = {
    performer: party,
    customer: party,
    foreman: party,
    object: {name: hostile, address: `${hostile}, 5`},
    period: {from: hostile, to: hostile},
    intro: hostile,
    photos: [hostile],
    customer_materials: [{name: hostile, unit: hostile, qty: 1}],
  };
  // The suffixes make two different zones, so two headings and two sums are drawn as well as two
  // rows.
  const works = ['a', 'b'].map(zone => ({name: hostile, unit: hostile, zone: hostile + zone}));
  const page = renderReportHtml(modelOf(works, [hostile], values));
  expect(page).not.toContain('<script');
  const safe = '&quot;&gt;&lt;script&gt;alert(&#39;&amp;amp;&#39;)&lt;/script&gt;';
  // Twenty-four pieces mean 23 escaped texts: six from the parties, two each from the object, the
  // period and the customer's material, one each from the intro and the photo, eight from the
  // works with their zones, and one from the material's name.
  expect(page.split(safe)).toHaveLength(24);
});
