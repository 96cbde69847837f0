/*
 * Describes where the parts of a report go in a spreadsheet blank and checks the blanks listed in
 * a manifest. The check returns its findings as texts instead of throwing on a bad mapping, and
 * reaches files only through the two callbacks it is given.
 */
import {z} from 'zod';
import type {ContentManifest} from './bundle-format';
import {issueTexts} from './pack-formats';

/** Values of a report that a blank can take in single cells. */
export const REPORT_HEADER_FIELDS = [
  'object_name',
  'object_address',
  'period',
  'period_from',
  'period_to',
  'performer_name',
  'performer_phone',
  'customer_name',
  'foreman_name',
  'intro',
  'total',
  'report_date',
] as const;

/**
 * Upper-case letters and a row number from 1 without leading zeros: `B3` passes, while `b3`, `B0`
 * and `B03` fail.
 */
const CellSchema = z.string().regex(/^[A-Z]{1,3}[1-9]\d{0,5}$/, 'адрес ячейки вида B3');
const ColumnSchema = z.string().regex(/^[A-Z]{1,3}$/, 'буква колонки вида B');

/** Where a customer report goes in a spreadsheet blank. */
export const ReportMappingSchema = z.object({
  sheet: z.string().min(1),
  header: z.array(z.object({field: z.enum(REPORT_HEADER_FIELDS), cell: CellSchema})),
  table: z.object({
    first_row: z.int().min(1),
    columns: z.object({
      index: ColumnSchema.nullable(),
      name: ColumnSchema,
      unit: ColumnSchema.nullable(),
      qty: ColumnSchema,
      price: ColumnSchema.nullable(),
      amount: ColumnSchema.nullable(),
    }),
    max_rows: z.int().min(1).nullable(),
  }),
  total: z.object({cell: CellSchema}).nullable(),
  notes: z.array(z.string()),
});
/**
 * Nullable parts must still be written out: a blank with no unit column says `unit: null`, and
 * leaving the key out is an error.
 */
export type ReportMapping = z.infer<typeof ReportMappingSchema>;

/** What is wrong with the spreadsheet blanks that a manifest names. */
export function checkReportTemplates(
  manifest: ContentManifest,
  readJson: (path: string) => unknown,
  fileExists: (path: string) => boolean,
): string[] {
  // A manifest without templates yields no problems.
  return (manifest.report_templates ?? []).flatMap(({key, mapping, xlsx}) => {
    const missing = fileExists(xlsx) ? [] : [`report_templates ${key}: нет файла ${xlsx}`];
    // The mapping is read even when the spreadsheet is missing, so both kinds of problem show up
    // in one run. An exception from `readJson` is not caught here.
    const parsed = ReportMappingSchema.safeParse(readJson(mapping));
    const issues = parsed.success ? [] : issueTexts(parsed.error);
    return [...missing, ...issues.map(issue => `report_templates ${key} ${issue}`)];
  });
}
