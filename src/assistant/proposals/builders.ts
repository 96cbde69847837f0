/*
 * Maps each tool name that starts with propose_ to the function that turns its arguments into a
 * proposal. The mapped type ties each builder to its own tool's arguments, and a new propose_ name
 * won't compile until it has an entry here.
 */
import type {Database} from '#/db/database';
import type {AssistantToolName, ToolArgs} from '#/server/formats/assistant';
import {proposeBuyAdd, proposePricePull, proposeReceipt, proposeWriteoff} from './form-proposals';
import {proposeAuditFix, proposeMergeMaterials, proposeMergeWorks} from './mending-proposals';
import {proposeRaisePrices, proposeSetPrices} from './price-proposals';
import type {AssistantProposal} from './proposal';

export type ProposeToolName = Extract<AssistantToolName, `propose_${string}`>;

/**
 * A builder may leave out trailing parameters: of those listed, only proposeBuyAdd takes today.
 */
type Builder<Name extends ProposeToolName> = (
  db: Database,
  args: ToolArgs<Name>,
  id: string,
  today: string,
) => AssistantProposal;

/** What the model may propose. They only read; a refusal tells the model what to do otherwise. */
export const PROPOSE_TOOLS: {[Name in ProposeToolName]: Builder<Name>} = {
  propose_merge_materials: proposeMergeMaterials,
  propose_merge_works: proposeMergeWorks,
  propose_set_prices: proposeSetPrices,
  propose_raise_prices: proposeRaisePrices,
  propose_price_pull: proposePricePull,
  propose_receipt: proposeReceipt,
  propose_writeoff: proposeWriteoff,
  propose_buy_add: proposeBuyAdd,
  propose_audit_fix: proposeAuditFix,
};
