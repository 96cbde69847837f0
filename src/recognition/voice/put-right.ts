import {sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import type {Quantity} from '#/domain';
import {standing} from '#/ledger/trash/versions';
import {readQty} from '#/ui/numbers/typed-numbers';
import type {VoiceConfirmDraft, VoiceLine} from './draft';
import {withWorks} from './followed-writeoffs';

/** The works and the material of the records, by their line in the price list or their card. */
export const bookedIn = (
  db: Database,
  records: readonly string[],
): {card: string; qty: Quantity}[] =>
  db.all(sql`
    SELECT object_work_id AS card, qty FROM output_items WHERE ${isOneOf(sql`output_id`, records)}
    UNION ALL
    SELECT material_id, qty FROM writeoffs WHERE ${isOneOf(sql`output_id`, records)}`);

/** «Не обои, а покраска»: who has put that right in the record has the painting there, and none to book any more. */
export function withoutPutRight(db: Database, draft: VoiceConfirmDraft): VoiceConfirmDraft {
  const told = [...draft.items, ...draft.writeoffs];
  const records = told.flatMap(({corrects}) => corrects?.record ?? []);
  if (records.length === 0) return draft;
  const before = new Set(bookedIn(db, records).map(({card}) => card));
  const added = bookedIn(db, standing(db, 'output', records)).filter(({card}) => !before.has(card));
  const asBooked = <Line extends VoiceLine>(line: Line, meant: string | null): Line => {
    const isThere = added.some(({card, qty}) => card === meant && qty === readQty(line.qty).value);
    return line.include && isThere ? {...line, include: false, isRecorded: true} : line;
  };
  const items = draft.items.map(line => asBooked(line, line.work_match));
  const writeoffs = draft.writeoffs.map(line => asBooked(line, line.material_id));
  return withWorks(db, {...draft, writeoffs}, items);
}
