import {eq, gt} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {hasLive} from '#/db/has-rows';
import {cashOps, purchases} from '#/db/schema/ledger';
import type {VoiceOutputResult} from '#/ledger/jobs/voice-output-result';
import type {ToldMoney, VoiceConfirmDraft} from './draft';

const BOOKS = {paid: cashOps, bought: purchases};

/**
 * What was told beside the work and isn't entered yet, in the user's words; null for nothing. What he buys has a
 * receipt, and mostly stands under that day already.
 */
export function toEnter(
  db: Database,
  {items, ...result}: Pick<VoiceOutputResult, 'items' | ToldMoney>,
  told: ToldMoney,
  day: string,
  {wentToEnter}: Pick<VoiceConfirmDraft, 'wentToEnter'>,
): readonly string[] | null {
  if (told === 'bought' && hasLive(db, purchases, eq(purchases.doc_date, day))) return null;
  const since = wentToEnter?.[told];
  const book = BOOKS[told];
  if (since && hasLive(db, book, gt(book.created_at, since))) return null;
  const said = result[told];
  if (said) return said.length > 0 ? said : null;
  // An answer without the field leaves it open what was meant where no work was heard.
  return told === 'paid' && items.length === 0 ? [] : null;
}
