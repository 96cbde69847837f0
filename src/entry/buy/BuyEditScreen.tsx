/*
 * Shows the proposed draft when its text is not empty, otherwise the item the remaining parameters
 * describe.
 */
import {BuyEdit} from './BuyEdit';
import {DraftBuy} from './DraftBuy';
import type {BuyItemParams} from './open-buy';

export interface BuyParams extends BuyItemParams {
  /** What the assistant proposes. */
  draft?: string;
}

export function BuyEditScreen({draft, ...item}: BuyParams) {
  return draft ? <DraftBuy draft={draft} /> : <BuyEdit {...item} />;
}
