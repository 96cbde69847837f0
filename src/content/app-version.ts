import {z} from 'zod';
import {VersionSchema} from './preset-format';

const release = z.object({
  latest: z.string().min(1).max(20),
  code: VersionSchema,
  url: z
    .string()
    .max(300)
    .regex(/^https:\/\/\S+$/, 'только https'),
  notes: z.string().max(2000).default(''),
  min_code: VersionSchema,
  /** Of the package; without it the app installs none itself. */
  sha256: z
    .string()
    .regex(/^[0-9a-f]{64}$/)
    .optional(),
});

const minCodeIsOffered = (version: {code: number; min_code: number}) =>
  version.min_code <= version.code;
const minCodeProblem = {message: 'min_code больше code', path: ['min_code']};

/** The build that the RuStore channel offers. */
export const RuStoreVersionSchema = release.refine(minCodeIsOffered, minCodeProblem);

/** The newest build, and the oldest that may still be used. */
export const AppVersionSchema = release
  .extend({rustore: RuStoreVersionSchema.optional()})
  .refine(minCodeIsOffered, minCodeProblem);
export type AppVersion = z.infer<typeof AppVersionSchema>;
