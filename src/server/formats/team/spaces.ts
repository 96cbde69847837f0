/*
 * Zod shapes for a team space, its stored files and the counts of saved drafts, with a plain
 * interface for a draft's summary, which has no runtime check here.
 */
import {z} from 'zod';
import {AccountId, AnyUuid, Count} from './values';

/**
 * 10 485 760 bytes. StoredFile doesn't apply this limit: its size only has to be positive.
 */
export const MAX_TEAM_FILE_BYTES = 10 * 1024 * 1024;

/**
 * Lowercase only: the same digest in capitals is refused.
 */
export const Sha256 = z.string().regex(/^[0-9a-f]{64}$/);

export const SpaceStatus = z.object({
  available: z.boolean(),
  stage: z.string(),
  account_id: AccountId.nullable(),
});
export type SpaceStatus = z.infer<typeof SpaceStatus>;

export const Space = z.object({id: AnyUuid, name: z.string(), revision: Count});
export type Space = z.infer<typeof Space>;

export const StoredFile = z.object({
  id: AnyUuid,
  sha256: Sha256,
  size: z.int().positive(),
  mime: z.string(),
});
export type StoredFile = z.infer<typeof StoredFile>;

/** What the cabinet shows of an output that is still being entered on the phone. */
export interface OutputDraftSummary {
  kind: 'manual' | 'voice';
  object_id: string;
  at: string;
  works: number;
  total: number | null;
  started: boolean;
}

export const SavedDrafts = z.object({saved: Count, skipped: Count});
