/*
 * Checks the names under which spreadsheets are shared and that a missing blank is noticed early.
 * The server, the file check and the sharing are mocks, so only the code between them runs.
 */
import {beforeEach, expect, test, vi} from 'vitest';
import {SAMPLE_REPORT} from '../../../tests/books/sample-report';
import {ACT_MAPPING} from '../../../tests/workbooks/act';
import {shareInBlank, shareXlsx} from './report-workbooks';

const {render, share} = vi.hoisted(() => ({render: vi.fn(), share: vi.fn()}));

vi.mock('#/server/clients', () => ({
  // Both ways of rendering share one mock, so a single check covers any request to the server.
  keloClient: () => ({renderStandardXlsx: render, renderTemplate: render}),
}));
vi.mock('#/platform/kept-files', () => ({fileExists: (uri: string) => uri === 'kept.xlsx'}));
vi.mock('#/reports/documents/workbook/share-workbook', () => ({shareXlsxBytes: share}));

const BYTES = Uint8Array.of(1);
const BASE = 'Отчёт_Квартира_01.03.2025-31.03.2025';
const name = 'Акт / ООО «Строительные решения и системы»';
const blank = {id: 'act', name, source_file_uri: 'kept.xlsx', mapping: ACT_MAPPING};

beforeEach(() => {
  // mockReset also drops the prepared answer, so it has to be set again before each test.
  render.mockReset().mockResolvedValue(BYTES);
  share.mockReset();
});

test('a spreadsheet is named after its report and its blank', async () => {
  await shareXlsx(SAMPLE_REPORT);
  await shareInBlank(blank, SAMPLE_REPORT);
  // The blank's name is cleaned and cut to 30 characters for the file, which ends it at «_и»,
  // while the title keeps it whole.
  expect(share.mock.calls).toEqual([
    [BYTES, BASE, 'Отчёт Excel'],
    [BYTES, `${BASE}_Акт_ООО_Строительные_решения_и`, name],
  ]);
});

test('a blank whose file is gone says so before the server is asked', async () => {
  const lost = {...blank, source_file_uri: 'lost.xlsx'};
  await expect(shareInBlank(lost, SAMPLE_REPORT)).rejects.toThrow('Файл бланка не найден');
  expect(render).not.toHaveBeenCalled();
});
