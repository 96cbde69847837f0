import {BuyEdit} from '#/entry/buy/BuyEdit';
import {DraftBuy} from '#/entry/buy/DraftBuy';
import type {BuyItemParams} from '#/entry/buy/open-buy';

export interface BuyParams extends BuyItemParams {
  /** What the assistant proposes. */
  draft?: string;
}

export function BuyEditScreen({draft, ...item}: BuyParams) {
  return draft ? <DraftBuy draft={draft} /> : <BuyEdit {...item} />;
}
