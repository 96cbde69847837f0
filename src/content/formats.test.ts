/*
 * Checks the formats of content from outside: single packs, whole bundles, the app version record,
 * recognition tasks and spreadsheet blanks. Each group starts from a valid sample and breaks one
 * thing or several in it. Most expectations compare the full list of problems, so a problem too
 * many fails a test just as a missing one does.
 */
import {describe, expect, it, test} from 'vitest';
import {AppVersionSchema} from './app-version';
import {parseContentBundle} from './bundle-format';
import {ContentValidationError} from './content-validation-error';
import {parseLlmTasks} from './llm-tasks';
import {parsePack} from './pack-formats';
import {checkReportTemplates} from './report-templates';

const socket = {key: 'socket', name: 'Монтаж розетки', unit: 'шт', default_price: 50_000};
/**
 * Shares its key with the work above on purpose: works and materials have separate sets of keys.
 */
const box = {key: 'socket', name: 'Розетка', unit: 'шт', is_consumable: false};
const norm = {work_key: 'socket', material_key: 'socket', qty_per_unit: 1};
const trade = {
  key: 'trade',
  version: 3,
  title: 'Розетки',
  description: 'Только розетки.',
  work_types: [socket],
  materials: [box],
  consumption_norms: [norm],
};
const extra = {key: 'trip', name: 'Выезд', unit: 'выезд', mode: 'fixed'};
const extras = {key: 'standard', version: 1, items: [extra]};

/**
 * Gives only the issues. The key and version passed here are those of the sample trade.
 */
const issuesOf = (kind: string, payload: unknown) => parsePack(kind, 'trade', 3, payload).issues;

describe('a pack from outside', () => {
  test.each<[string, object]>([
    ['one key for a work and a material', trade],
    ['no materials and no norms', {...trade, materials: [], consumption_norms: []}],
    ['the highest price', {...trade, work_types: [{...socket, default_price: 100_000_000}]}],
    ['a material in kilograms', {...trade, materials: [{...box, unit: 'кг'}]}],
  ])('passes with %s', (_, preset) => {
    expect(issuesOf('preset', preset)).toEqual([]);
  });

  // Each case must break one rule only. That is why the norms go together with the works: a norm
  // left behind would add an issue about its missing work. Prices are whole and end at 100 000
  // 000, and kilograms, fine for a material, are no unit of work.
  test.each<[string, object]>([
    ['work_types', {...trade, work_types: [], consumption_norms: []}],
    ['work_types.0.default_price', {...trade, work_types: [{...socket, default_price: 0.5}]}],
    [
      'work_types.0.default_price',
      {...trade, work_types: [{...socket, default_price: 100_000_001}]},
    ],
    ['work_types.0.unit', {...trade, work_types: [{...socket, unit: 'кг'}]}],
    ['materials.0.low_stock_threshold', {...trade, materials: [{...box, low_stock_threshold: 0}]}],
    [
      'materials.0.low_stock_threshold',
      {...trade, materials: [{...box, low_stock_threshold: null}]},
    ],
    ['version', {...trade, version: undefined}],
  ])('is refused for its %s', (path, preset) => {
    // A list of exactly one issue. Only its path is fixed, not the wording after it.
    expect(issuesOf('preset', preset)).toEqual([expect.stringMatching(`^${path}: `)]);
  });

  it('names every broken link between works, materials and norms', () => {
    const broken = {
      ...trade,
      key: 'Trade',
      work_types: [socket, socket],
      materials: [box, box],
      consumption_norms: [norm, norm, {...norm, work_key: 'lamp', material_key: 'bulb'}],
    };
    // The key is mended here so that only the links are wrong. A duplicate is reported at its
    // second place, and the last norm gives two issues, one for each missing end.
    expect(issuesOf('preset', {...broken, key: 'trade'})).toEqual([
      'work_types.1.key: дубль ключа socket',
      'materials.1.key: дубль ключа socket',
      'consumption_norms.1: дубль нормы socket/socket',
      'consumption_norms.2.work_key: нет работы lamp',
      'consumption_norms.2.material_key: нет материала bulb',
    ]);
    expect(issuesOf('preset', broken)).toContain('key: ключ: латиница, цифры, _');
  });

  it('checks the lines for customer reports', () => {
    // The payload's key is 'standard' while 'trade' was asked for, and that is no issue here: the
    // two are compared when a bundle is read.
    expect(issuesOf('report_extras', extras)).toEqual([]);
    expect(
      issuesOf('report_extras', {...extras, items: [extra, {...extra, mode: 'percent_materials'}]}),
    ).toEqual([
      'items.1.key: дубль ключа trip',
      'items.1.percent: для percent_materials нужен percent',
    ]);
    // The keys differ, so the one issue is about the number of lines and not about duplicates.
    const many = Array.from({length: 31}, (_, i) => ({...extra, key: `trip_${i}`}));
    expect(issuesOf('report_extras', {...extras, items: many})).toHaveLength(1);
  });

  // 'constructor' is a name that plain objects inherit, so a careless lookup by kind would find
  // something that is no schema.
  it.each(['norms', 'constructor'])('has no payload of kind %s', kind => {
    expect(parsePack(kind, 'trade', 3, trade)).toEqual({
      pack: null,
      issues: [`для вида ${kind} ещё нет схемы`],
    });
  });

  it('comes back without fields that no schema names', () => {
    const {pack} = parsePack('preset', 'trade', 3, {...trade, tracking: 1});
    expect(pack).toEqual({kind: 'preset', key: 'trade', version: 3, payload: trade});
  });
});

describe('a bundle', () => {
  const entry = {kind: 'preset', key: 'trade', file: 'trade.json'};
  const manifest = {version: 3, default_preset: 'trade', packs: [entry]};

  const problemsOf = (changes: object, files: Record<string, unknown>) => {
    try {
      parseContentBundle({...manifest, ...changes}, files);
      return [];
    } catch (error) {
      if (error instanceof ContentValidationError) return error.problems;
      // Any other error is a failure of the code and must not pass for a list of problems.
      throw error;
    }
  };

  // A missing file gives two problems, as the default preset is then missing too. A pack under
  // another key gives one, since the default is looked up by the key in the manifest. In the last
  // case llm.json and the spreadsheet aren't among the files, and that isn't reported here.
  test.each<[string, object, Record<string, unknown>, string[]]>([
    ['a pack as new as the manifest', {}, {'trade.json': trade}, []],
    [
      'a pack newer than the manifest',
      {version: 2},
      {'trade.json': trade},
      ['trade.json: версия пакета 3 больше версии манифеста 2'],
    ],
    [
      'one pack named twice',
      {packs: [entry, entry]},
      {'trade.json': trade},
      ['preset/trade: дубль в манифесте'],
    ],
    [
      'a missing file',
      {},
      {},
      ['preset/trade: нет файла trade.json', 'default_preset trade не найден среди пресетов'],
    ],
    [
      'a pack under another key',
      {},
      {'trade.json': {...trade, key: 'other'}},
      ['trade.json: key other ≠ trade в манифесте'],
    ],
    [
      'a file that nobody names',
      {},
      {'trade.json': trade, 'app_version.json': {}},
      ['app_version.json: файл не указан в манифесте'],
    ],
    [
      'files named for other uses',
      {
        app_version: 'app_version.json',
        llm_tasks: 'llm.json',
        report_templates: [
          {key: 'a', mapping: 'report_templates/a.json', xlsx: 'report_templates/a.xlsx'},
        ],
      },
      {'trade.json': trade, 'app_version.json': {}, 'report_templates/a.json': {}},
      [],
    ],
  ])('with %s', (_, changes, files, problems) => {
    expect(problemsOf(changes, files)).toEqual(problems);
  });

  it('reports a broken pack file, and a broken manifest alone', () => {
    expect(problemsOf({}, {'trade.json': {...trade, title: ''}})).toEqual([
      expect.stringMatching(/^trade\.json title: /),
      'default_preset trade не найден среди пресетов',
    ]);
    // The missing pack files aren't mentioned: nothing else is checked once the manifest itself
    // fails.
    expect(problemsOf({packs: []}, {})).toEqual([expect.stringMatching(/^manifest packs: /)]);
  });

  it('tells all problems in one message', () => {
    expect(new ContentValidationError(['одно', 'другое']).message).toBe(
      'Контент невалиден:\n- одно\n- другое',
    );
  });
});

describe('the app version record', () => {
  // The oldest usable build equals the newest one, which is the highest that min_code may go.
  const version = {latest: '1.4', code: 14, url: 'https://example.com/app.apk', min_code: 14};
  const issues = (record: object) =>
    AppVersionSchema.safeParse(record).error?.issues.map(({path, message}) => [
      path.join('.'),
      message,
    ]) ?? [];

  it('fills in missing notes', () => {
    // The notes are filled in at both levels, for the build itself and for the one in rustore.
    expect(AppVersionSchema.parse({...version, rustore: version})).toEqual({
      ...version,
      notes: '',
      rustore: {...version, notes: ''},
    });
  });

  // The second record is sound outside, but its rustore part offers 13 and demands 14, so the path
  // starts with rustore.
  test.each([
    [{...version, min_code: 15}, ['min_code', 'min_code больше code']],
    [{...version, rustore: {...version, code: 13}}, ['rustore.min_code', 'min_code больше code']],
    [{...version, url: 'http://example.com/app.apk'}, ['url', 'только https']],
  ])('refuses %j', (record, issue) => {
    expect(issues(record)).toEqual([issue]);
  });
});

it('names the recognition tasks whose prompt is missing', () => {
  const task = (prompt: string) => ({model: 'vendor/model-1', prompt: `prompts/${prompt}.md`});
  const names = [
    'price_import',
    'voice_output',
    'voice_prices',
    'voice_receipt',
    'receipt',
    'receipt_match',
    'report_text',
    'template_map',
  ];
  const config = {version: 1, tasks: Object.fromEntries(names.map(name => [name, task(name)]))};
  expect(parseLlmTasks(config, () => true)).toEqual(config);
  // The two problems don't follow the order of the names above, where price_import comes first.
  // The order counts, since the message joins the problems as they stand.
  expect(() => parseLlmTasks(config, path => !/voice_output|price_import/.test(path))).toThrow(
    new ContentValidationError([
      'llm_tasks voice_output: нет файла prompts/voice_output.md',
      'llm_tasks price_import: нет файла prompts/price_import.md',
    ]),
  );
});

it('finds what is wrong with the spreadsheet blanks of a bundle', () => {
  // The bundle is read only to get a checked manifest. The template's files aren't passed, which
  // is no problem at this step.
  const {manifest} = parseContentBundle(
    {
      version: 3,
      default_preset: 'trade',
      packs: [{kind: 'preset', key: 'trade', file: 'trade.json'}],
      report_templates: [
        {key: 'act', mapping: 'report_templates/act.json', xlsx: 'report_templates/act.xlsx'},
      ],
    },
    {'trade.json': trade},
  );
  const mapping = (cell: string) => ({
    sheet: 'Акт',
    header: [{field: 'period', cell}],
    table: {
      first_row: 5,
      columns: {index: null, name: 'B', unit: null, qty: 'C', price: null, amount: null},
      max_rows: null,
    },
    total: null,
    notes: [],
  });
  // Three letters and six digits still make a cell address.
  expect(
    checkReportTemplates(
      manifest,
      () => mapping('ABC999999'),
      () => true,
    ),
  ).toEqual([]);
  // Rows count from 1, so B0 is no cell. The missing spreadsheet doesn't stop the check of the
  // mapping, and both problems come back together.
  expect(
    checkReportTemplates(
      manifest,
      () => mapping('B0'),
      () => false,
    ),
  ).toEqual([
    'report_templates act: нет файла report_templates/act.xlsx',
    'report_templates act header.0.cell: адрес ячейки вида B3',
  ]);
});
