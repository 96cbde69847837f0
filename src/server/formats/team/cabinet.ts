import {z} from 'zod';
import {AnyUuid, Timestamp} from './values';

/** Tells the server which commands of the web cabinet this version can apply. */
export const CABINET_LEVEL = 5;

export const CabinetCommand = z.object({
  id: AnyUuid,
  kind: z.string().min(1).max(40),
  /** Checked by whoever applies that kind. */
  payload: z.unknown().optional(),
  created_at: Timestamp.optional(),
});
export type CabinetCommand = z.infer<typeof CabinetCommand>;

export const CommandStatus = z.object({id: AnyUuid, status: z.string().min(1).max(20)});

export const PortalClient = z.object({
  user_agent: z.string().nullable(),
  ip_net: z.string().nullable(),
});
export type PortalClient = z.infer<typeof PortalClient>;

export const InspectedPortal = PortalClient.extend({expires_at: Timestamp});
export const ApprovedPortal = PortalClient.extend({approved: z.literal(true)});

/** A number that the computer may show while it waits to be let in. */
export const PortalChoice = z.int().min(10).max(99);

export const PortalRequest = InspectedPortal.extend({
  id: AnyUuid,
  choices: z.array(PortalChoice).length(3),
});
export type PortalRequest = z.infer<typeof PortalRequest>;

export const PortalComputer = InspectedPortal.extend({
  id: AnyUuid,
  created_at: Timestamp,
  last_used_at: Timestamp.nullish(),
});
export type PortalComputer = z.infer<typeof PortalComputer>;
