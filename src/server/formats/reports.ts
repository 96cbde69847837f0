/*
 * Defines the data of a customer's report on its way through the server: the model to render, the
 * mapping of a blank, the shared link with its status, the introductory text and the spoken or
 * written commands that change a report. Measured lines are the common base of rows, materials and
 * works, each extended with the money it needs. For commands, the context lists the lines and
 * extras there are, and the result brings back operations, which may name a line by its ref.
 */
import {z} from 'zod';
import {inKopecks} from '#/content/answer-formats';
import {ReportMappingSchema} from '#/content/report-templates';
import {CalendarPeriod, Confidence, Kopecks, Quantity, Warnings} from '#/content/value-formats';
import {capitalized} from '#/domain';

const Party = z.object({name: z.string(), phone: z.string().nullable()});
const Measured = z.object({name: z.string(), unit: z.string(), qty: Quantity});
/**
 * A command's context also has lines of the kind "extra", which is no section.
 */
const Section = z.enum(['work', 'material']);

/**
 * A row must have a price and an amount, while a used material may lack either or have null. The
 * total is taken as sent: nothing here compares it with the sum of the rows.
 */
export const ReportModelSchema = z.object({
  performer: Party,
  customer: Party,
  foreman: Party,
  object: z.object({name: z.string(), address: z.string().nullable()}),
  period: CalendarPeriod,
  rows: z.array(Measured.extend({price: Kopecks, amount: Kopecks, section: Section.optional()})),
  total: Kopecks,
  photos: z.array(z.string()),
  intro: z.string().nullable(),
  generated_at: z.string(),
  customer_materials: z.array(Measured).optional(),
  used_materials: z
    .array(Measured.extend({price: Kopecks.nullish(), amount: Kopecks.nullish()}))
    .optional(),
});
export type WireReportModel = z.infer<typeof ReportModelSchema>;

/** The server's reading of a customer's blank. */
export const TemplateMapResultSchema = z.object({
  mapping: ReportMappingSchema,
  confidence: Confidence,
});
export type TemplateMapResult = z.infer<typeof TemplateMapResultSchema>;

/**
 * The mapping has the same schema as in a template's reading, so that reading's mapping fits here
 * unchanged.
 */
export const ReportRenderPayloadSchema = z.object({
  model: ReportModelSchema,
  mapping: ReportMappingSchema.optional(),
});

export const ReportLinkSchema = z.object({id: z.int(), url: z.url(), expires_at: z.string()});
export type ReportLink = z.infer<typeof ReportLinkSchema>;

/**
 * Until somebody accepts, the two accepted fields are null, but they must be present: a missing
 * one fails the check.
 */
export const ReportLinkStatusSchema = z.object({
  status: z.enum(['active', 'revoked', 'expired']),
  accepted_by: z.string().nullable(),
  accepted_at: z.string().nullable(),
  comments: z.array(z.object({author: z.string(), text: z.string(), created_at: z.string()})),
});
export type ReportLinkStatus = z.infer<typeof ReportLinkStatusSchema>;

export const ReportTextRequestSchema = z.object({
  object_name: z.string(),
  period: CalendarPeriod,
  works: z.array(Measured.extend({amount: Kopecks})),
  total: Kopecks,
});
export type ReportTextRequest = z.infer<typeof ReportTextRequestSchema>;

/**
 * An empty introduction fails here, whereas the report model takes null for having none.
 */
export const ReportTextResultSchema = z.object({intro: z.string().min(1).max(1200)});

export const ReportCommandContextSchema = z.object({
  /** Percent. */
  markup: z.object({work: z.number(), material: z.number()}),
  include_materials: z.boolean(),
  lines: z
    .array(
      z.object({
        ref: z.string(),
        kind: z.enum(['work', 'material', 'extra']),
        name: z.string(),
        unit: z.string(),
        qty: z.number(),
        price: Kopecks,
      }),
    )
    .max(500),
  /** Those that the user can add. */
  extras: z
    .array(
      z.object({
        name: z.string(),
        unit: z.string(),
        price: Kopecks.nullable(),
        percent_of_materials: z.number().nullable(),
      }),
    )
    .max(100),
});
export type ReportCommandContext = z.infer<typeof ReportCommandContextSchema>;

/**
 * The const assertion keeps the literal names, from which the enum of `op` gets its type.
 */
export const REPORT_COMMAND_OPS = [
  'set_markup',
  'add_extra',
  'set_line',
  'remove_line',
  'include_materials',
] as const;

/** A field for which the operation has no value is null, never absent. */
export const ReportCommandSchema = z.object({
  op: z.enum(REPORT_COMMAND_OPS),
  section: Section.nullable(),
  pct: z.number().nullable(),
  ref: z.string().nullable(),
  name: z.string().transform(capitalized).nullable(),
  unit: z.string().nullable(),
  qty: z.number().nullable(),
  price: z.int().nullable(),
  percent_of_materials: z.number().nullable(),
  on: z.boolean().nullable(),
});
/**
 * Inferred after the transform, so a name is already capitalized. Null passes by the transform,
 * because nullable wraps it.
 */
export type ReportCommand = z.infer<typeof ReportCommandSchema>;

export const ReportCommandResultSchema = inKopecks(
  // A discount is worked out, and so may be a price.
  {rounded: ['price']},
  z.object({
    transcript: z.string(),
    commands: z.array(ReportCommandSchema),
    warnings: Warnings,
  }),
);
export type ReportCommandResult = z.infer<typeof ReportCommandResultSchema>;
