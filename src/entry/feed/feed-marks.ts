/*
 * Chooses the icon and colour number of a feed line. eventMark sends cash events to the table of
 * categories and the others to the table of kinds.
 */
import type {CashCategory} from '#/domain';
import type {FeedEvent, FeedKind} from '#/ledger/feeds/events';
import type {IconName} from '#/ui/kit/Icon';

/** A picture and its place among the category colours. */
export interface Mark {
  icon: IconName;
  cat: number;
}

/**
 * The Record type demands an entry for each FeedKind, so a new kind does not compile until it has
 * a mark.
 */
export const FEED_MARK: Record<FeedKind, Mark> = {
  output: {icon: 'hammer', cat: 1},
  purchase: {icon: 'camera', cat: 0},
  writeoff: {icon: 'boxes', cat: 7},
  move: {icon: 'arrow-left-right', cat: 6},
  use: {icon: 'wrench', cat: 4},
  cash: {icon: 'banknote', cat: 5},
  report: {icon: 'file-text', cat: 2},
  brigade: {icon: 'users', cat: 4},
  handover: {icon: 'arrow-left-right', cat: 6},
};

export const CASH_MARK: Record<CashCategory, Mark> = {
  customer_payment: {icon: 'banknote', cat: 5},
  material: {icon: 'warehouse', cat: 0},
  consumables: {icon: 'boxes', cat: 7},
  fuel: {icon: 'fuel', cat: 3},
  tools: {icon: 'wrench', cat: 4},
  other: {icon: 'tag', cat: 6},
  brigade_payout: {icon: 'users', cat: 4},
};

/** A newer version of the app may have written categories that this one doesn't know. */
export function cashMark(category: string): Mark {
  // hasOwn looks at the table's own keys, so a category named like an inherited property, such as
  // "constructor", also gets the mark of "other", just as "taxi" does.
  return Object.hasOwn(CASH_MARK, category) ? CASH_MARK[category as CashCategory] : CASH_MARK.other;
}

export function eventMark(event: FeedEvent): Mark {
  return event.kind === 'cash' ? cashMark(event.category) : FEED_MARK[event.kind];
}
