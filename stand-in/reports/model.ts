import {z} from 'zod';
import type {ReportModel} from '#/domain';
import {ReportModelSchema} from '#/server/formats/reports';

const {rows, customer_materials} = ReportModelSchema.shape;

/** A discount is a line with a negative price. */
export const SignedKopecks = z.int();

/** A report as phones send it: with discounts, and with the zones that tell equal rows apart. */
export const SentModelSchema: z.ZodType<ReportModel> = ReportModelSchema.omit({
  used_materials: true,
}).extend({
  rows: z.array(
    rows.element.extend({price: SignedKopecks, amount: SignedKopecks, zone: z.string().optional()}),
  ),
  total: SignedKopecks,
  customer_materials: customer_materials.unwrap().default([]),
});
