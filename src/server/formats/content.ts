import {z} from 'zod';

export const ContentResponseSchema = z.object({
  version: z.int().min(0),
  /** A payload is checked by its kind, so that one bad pack doesn't cost the others. */
  packs: z.array(
    z.object({kind: z.string(), key: z.string(), version: z.int().min(1), payload: z.unknown()}),
  ),
});
