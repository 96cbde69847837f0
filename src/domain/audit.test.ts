/*
 * Checks runAudit from the outside: each test feeds it a small set of books and compares the
 * findings that come back. The helpers fill in whatever a case leaves out, so a test spells out
 * just the data its rule looks at. Money is written in kopecks and shown in whole rubles, with
 * non-breaking spaces inside the figures. Many cases sit on both sides of a limit, so moving a
 * threshold by one kopeck fails here. Ids, titles, fixes and targets are compared literally.
 */
import {describe, expect, it, test} from 'vitest';
import type {AuditData} from './audit-records';
import {runAudit} from './audit';
import {usualPrices as usualOf} from './usual-price';

/**
 * The case's own data is spread last and so replaces the empty defaults. With every list empty the
 * other rules stay silent, and a finding can come just from what the test passed in.
 */
function audit(data: Partial<AuditData>) {
  return runAudit({
    materials: [],
    workTypes: [],
    objectPrices: [],
    objectTwins: [],
    usualPrices: new Map(),
    acceptedPrices: new Map(),
    purchases: [],
    unlikelyAmounts: [],
    outputs: [],
    manualWriteoffs: [],
    objects: [],
    zeroCost: [],
    repeated: [],
    refunds: [],
    elsewhere: null,
    overdrawn: [],
    ...data,
  });
}

type Material = AuditData['materials'][number];
/**
 * The defaults are chosen to cause no finding: zero stock isn't negative, and the id inside the
 * name keeps two materials from looking like duplicates.
 */
function material(id: string, more: Partial<Material> = {}): Material {
  return {
    id,
    name: `Кабель ${id}`,
    unit: 'м',
    stock_qty: 0,
    is_reusable: false,
    refs: 0,
    ...more,
  };
}

type Purchase = AuditData['purchases'][number];
function purchase(id: string, more: Partial<Purchase>): Purchase {
  return {
    id,
    object_id: null,
    supplier: null,
    total: 0,
    is_customer_supplied: false,
    items: [],
    ...more,
  };
}

it('finds nothing in empty books', () => {
  expect(audit({})).toEqual([]);
});

it('offers to merge a duplicate and puts the missing stock first', () => {
  // The twins differ in letter case, a hyphen, a decimal comma and the look-alike letters х and x.
  // The handed-over cable at -12 and the reusable drill at -1 must give no finding, although their
  // stock is negative too.
  const findings = audit({
    materials: [
      material('b', {name: 'Кабель ВВГ 3х2,5', stock_qty: -2.5}),
      material('cable', {stock_qty: -12, is_handed_over: true}),
      material('a', {name: 'кабель ВВГ-3x2.5', refs: 3}),
      material('drill', {stock_qty: -1, is_reusable: true}),
    ],
  });
  // The negative stock is an error and comes first, although runAudit collects the twins before
  // it. The merge keeps «a», which has 3 refs, although «b» stands earlier in the input.
  expect(findings).toEqual([
    {
      id: 'neg:b',
      amount: -2.5,
      kind: 'negative_stock',
      severity: 'error',
      title: 'Минус на складе: «Кабель ВВГ 3х2,5» \u22122,5\u00a0м',
      detail:
        'Списали больше, чем пришло. Заведите приход (чек или вручную) или поправьте списание. Если он уже внесён под другим названием, объедините карточки.',
      target: {screen: 'material', id: 'b'},
    },
    {
      id: 'dup-mat:a|b',
      kind: 'duplicate_material',
      severity: 'warn',
      title: 'Задвоен материал «кабель ВВГ-3x2.5»',
      detail:
        '«Кабель ВВГ 3х2,5» - то же самое. Объединю: остатки сложатся, средняя пересчитается, приходы и списания перейдут на «кабель ВВГ-3x2.5».',
      fix: {op: 'merge_materials', keep: 'a', drop: 'b'},
    },
  ]);
});

it('names both prices of a work entered twice', () => {
  const work = {unit: 'шт', refs: 0};
  // The names differ in case and a trailing space. The prices are in kopecks: 123_456_50 is 123
  // 456.50 ₽ and shows as 123 457 ₽, while 149 shows as 1 ₽.
  const [finding] = audit({
    workTypes: [
      {...work, id: 'a', name: 'Щит', default_price: 123_456_50},
      {...work, id: 'b', name: 'щит ', default_price: 149},
    ],
  });
  expect(finding).toMatchObject({
    id: 'dup-work:a|b',
    detail:
      'В прайсе две одинаковые работы (123\u00a0457 ₽ и 1 ₽ за шт). Объединю: объекты и нормы перейдут на «Щит».',
    fix: {op: 'merge_work_types', keep: 'a', drop: 'b'},
  });
});

describe('purchases', () => {
  const materials = [material('m')];
  const usualPrices = new Map([['m', [200]]]);

  // A receipt may differ from its lines by one ruble: 900 against 800 is exactly 100 kopecks and
  // passes, while 799 and 1001 are 101 off, below and above. Goods supplied by the customer aren't
  // checked for this.
  test.each([
    [800, false, []],
    [799, false, ['sum:p']],
    [1001, false, ['sum:p']],
    [799, true, []],
  ])('a receipt of 900 with lines of %d, supplied by the customer: %s', (price, customer, ids) => {
    // No usual price exists for this material, so the price rule stays out and the ids show the
    // sum rule alone.
    const items = [{material_id: 'unknown', qty: 1, price}];
    const receipt = purchase('p', {total: 900, items, is_customer_supplied: customer});
    expect(audit({purchases: [receipt]}).map(finding => finding.id)).toEqual(ids);
  });

  // The limit is half of the usual price, itself still allowed: 300 is exactly 50 % over 200 and
  // passes, 302 is 51 % over and 98 is 51 % under. A price of 0 isn't compared.
  test.each([
    [300, undefined],
    [302, 'Цена «Кабель m» в закупке отличается от обычной на 51 %'],
    [98, 'Цена «Кабель m» в закупке отличается от обычной на 51 %'],
    [0, undefined],
  ])('a price of %d against the usual 200', (price, title) => {
    const items = [{material_id: 'm', qty: 1, price}];
    // The total equals the one line, which keeps the sum rule quiet and leaves findings[0] to the
    // price rule.
    const findings = audit({
      materials,
      usualPrices,
      purchases: [purchase('p', {total: price, items})],
    });
    expect(findings[0]?.title).toBe(title);
  });

  // With two purchases neither price can serve as the usual one, so a large gap gives a single
  // finding that names both. 450 ₽ and 690 ₽ pass in either order, though the second is 53 % above
  // the first; 200 and 401 kopecks, more than double, don't.
  test.each([
    [[11_900_000, 1_230_000], ['119\u00a0000 ₽ и 12\u00a0300 ₽']],
    [[1_190_000, 1_230_000], []],
    [[450_00, 690_00], []],
    [[690_00, 450_00], []],
    [[200, 401], ['2 ₽ и 4 ₽']],
  ])('of the only two prices, %j, nobody knows which is right', (paid, named) => {
    const findings = audit({
      materials,
      usualPrices: new Map([['m', usualOf(paid)]]),
      purchases: paid.map((price, i) =>
        purchase(`p${i}`, {total: price, items: [{material_id: 'm', qty: 1, price}]}),
      ),
    });
    expect(findings.map(({title}) => title)).toEqual(
      named.map(price => `Цена «Кабель m» в двух закупках разная: ${price}`),
    );
  });

  it('doubts a price once, so that it stays hidden when it is paid again', () => {
    // Against the usual 200, the 420 is reported and the 450 after it isn't, being a doubt of the
    // same kind. The 60 is off in the other direction and gets its own finding.
    const paid = [200, 420, 450, 60].map((price, i) =>
      purchase(`p${i}`, {total: price, items: [{material_id: 'm', qty: 1, price}]}),
    );
    const findings = audit({materials, usualPrices, purchases: paid});
    expect(findings.map(finding => finding.id)).toEqual(['outlier:p1:m', 'outlier:p3:m']);
  });

  it('reports the receipt with its supplier, then its lines', () => {
    // The lines make 2 × 1000 + 1 × 1000 = 3000 kopecks, 30 ₽, against a total of 50 ₽. Both lines
    // are of one material in one purchase, so their findings carry the same id.
    const items = [
      {material_id: 'm', qty: 2, price: 1000},
      {material_id: 'm', qty: 1, price: 1000},
    ];
    const receipt = purchase('p', {object_id: 'o', supplier: 'Леруа', total: 5000, items});
    const findings = audit({materials, usualPrices, purchases: [receipt]});
    expect(findings.map(finding => finding.id)).toEqual(['sum:p', 'outlier:p:m', 'outlier:p:m']);
    expect(findings[0]).toMatchObject({
      title: 'Сумма чека не сходится · Леруа',
      detail: 'Итог 50 ₽, по позициям 30 ₽. Проверьте количество и цены в закупке.',
      target: {screen: 'purchase', id: 'p', object_id: 'o'},
    });
  });
});

it('misses write-offs of work with norms, and work on days of write-offs', () => {
  const output = {object_id: 'o', object_name: 'Дом', work_date: '2026-03-01'};
  const day = {object_id: 'o', object_name: 'Дом', date: '2026-03-02'};
  const findings = audit({
    outputs: [{...output, id: 'missing'}],
    manualWriteoffs: [day],
  });
  // Both findings are notes, so the sort leaves them in the order in which runAudit collects them.
  // The second has no record to open, and its target names the object and the day instead.
  expect(findings.map(({id, title, target}) => ({id, title, target}))).toEqual([
    {
      id: 'noWo:missing',
      title: 'Выработка без списания · Дом, 01.03.2026',
      target: {screen: 'output', id: 'missing', object_id: 'o'},
    },
    {
      id: 'woNoOut:o:2026-03-02',
      title: 'Списание без выработки · Дом, 02.03.2026',
      target: {screen: 'forgotten_output', object_id: 'o', date: '2026-03-02'},
    },
  ]);
});

// The limit is 20 % below the default price: 500 × 0.8 = 400 still passes and 399 is reported. A
// default price of 0 gives nothing to compare with.
test.each([
  [500, 400, 0],
  [500, 399, 1],
  [0, 0, 0],
])(
  'a default price of %d and an object price of %d: %d findings',
  (default_price, price, count) => {
    const row = {object_work_id: 'w', object_id: 'o', object_name: 'Дом', name: 'Щит', unit: 'шт'};
    const findings = audit({objectPrices: [{...row, price, default_price}]});
    expect(findings).toHaveLength(count);
    if (count > 0) {
      expect(findings[0]).toMatchObject({
        fix: {op: 'raise_object_price', object_work_id: 'w', price: default_price},
        target: {screen: 'object_price', id: 'o'},
      });
    }
  },
);

// An active object may hold an advance of any size. On a closed one a surplus of 10 000 kopecks,
// 100 ₽, is reported, and one kopeck less isn't.
test.each([
  ['active', 20_000, []],
  ['done', 19_999, []],
  ['done', 20_000, ['overpaid:o']],
  ['archived', 20_000, ['overpaid:o']],
] as const)('an object %s, billed 10 000, received %d', (status, received, ids) => {
  const object = {
    id: 'o',
    name: 'Дом',
    status,
    billed: 10_000,
    received,
    payments: [{id: 'p', amount: received}],
  };
  const findings = audit({objects: [object]});
  expect(findings.map(finding => finding.id)).toEqual(ids);
  for (const {target} of findings) expect(target).toEqual({screen: 'payment', id: 'p'});
});

// The three shapes of the advice. A surplus of 130 ₽ is smaller than the payment, which is
// reduced; one of 25 130 ₽ takes the whole 25 000 ₽ payment and 130 ₽ more; one of 5 000 ₽ equals
// the payment, which is deleted.
test.each([
  [16_870_00, 17_000_00, 17_000_00, 'уменьшите платёж на 130 ₽'],
  [16_870_00, 42_000_00, 25_000_00, 'удалите платёж на 25 000 ₽ и уберите ещё 130 ₽ из других'],
  [0, 5_000_00, 5_000_00, 'удалите платёж на 5 000 ₽'],
])('billed %d, received %d, the largest payment %d: %s', (billed, received, amount, advice) => {
  const object = {id: 'o', name: 'Дом', status: 'done', billed, received} as const;
  const [finding] = audit({objects: [{...object, payments: [{id: 'p', amount}]}]});
  const detail = finding!.detail.replaceAll('\u00a0', ' ');
  expect(detail).toContain(`Если вернули разницу, ${advice} - отдельный расход не нужен.`);
  // With nothing billed, the closing sentence about adding the difference to the report must be
  // left out.
  expect(detail.endsWith('добавьте её в отчёт своей строкой.')).toBe(billed > 0);
});

test('a surplus is taken off the latest payment that is larger', () => {
  // The surplus is 804 ₽. The 500 ₽ payment is too small to take it from and not close enough to
  // be the surplus itself, so the first larger one in the list, 12 000 ₽, is chosen.
  const sums = [500_00, 12_000_00, 24_238_00, 30_000_00];
  const payments = sums.map((amount, i) => ({id: String(i), amount}));
  const money = {billed: 65_934_00, received: 66_738_00, payments};
  const [finding] = audit({objects: [{id: 'o', name: 'Дом', status: 'done', ...money}]});
  expect(finding!.target).toEqual({screen: 'payment', id: '1'});
});

test.each([
  [
    'a payment of another object',
    32_850_00,
    'rest',
    /^Разница - это платёж на 32 850 ₽: он записан не на тот/,
  ],
  ['its like, rounded', 32_900_00, 'rest', /^Разница - это платёж на 32 900 ₽/],
  ['no such payment', 20_000_00, 'bill', /^Работы внесены не все/],
])('of the payments for 44 978 ₽ billed, %s stands for the surplus', (_, amount, id, question) => {
  // The surplus is 32 850 ₽ in each case. «bill» stands first and is larger, so the first two
  // cases also prove that a payment matching the surplus is looked for before a merely larger one.
  // 32 900 ₽ is 50 ₽ off and still matches.
  const payments = [
    {id: 'bill', amount: 44_978_00},
    {id: 'rest', amount},
    {id: 'part', amount: 10_00},
  ];
  const money = {billed: 44_978_00, received: 44_978_00 + 32_850_00, payments};
  const [finding] = audit({objects: [{id: 'o', name: 'Дом', status: 'done', ...money}]});
  expect(finding!.target).toEqual({screen: 'payment', id});
  const [, detail] = finding!.detail.replaceAll('\u00a0', ' ').split('выставлено 44 978 ₽. ');
  expect(detail).toMatch(question);
});

it('joins the write-offs without cost into one finding', () => {
  const findings = audit({
    zeroCost: [
      {material_id: 'b', name: 'Кабель', total: 100_000},
      {material_id: 'a', name: 'Гофра', total: 23_450},
    ],
  });
  // The id holds the material ids sorted, so it doesn't depend on the order of the groups, while
  // the title and the fix keep that order. 100 000 + 23 450 kopecks is 1 234.50 ₽, shown as 1 235
  // ₽.
  expect(findings).toEqual([
    {
      id: 'zero:a,b',
      amount: 123_450,
      kind: 'zero_cost_writeoffs',
      severity: 'warn',
      title: 'Списано по 0 ₽: Кабель, Гофра',
      detail:
        'Материал списали раньше прихода. Пересчитаю по средней - себестоимость вырастет на 1\u00a0235 ₽.',
      fix: {op: 'recost_zero', material_ids: ['b', 'a']},
    },
  ]);
});
