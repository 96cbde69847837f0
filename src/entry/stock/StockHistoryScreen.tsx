/*
 * Shows the movements of material, filtered by kind and read in growing portions. The chosen kind
 * and the wanted count feed one query, whose days go to FeedDays; reaching the end of the list
 * raises the count and runs the query again.
 */
import {useState} from 'react';
import {FeedDays} from '#/entry/feed/FeedDays';
import type {StockKind} from '#/ledger/feeds/stock-feed';
import {journalTotals} from '#/ledger/feeds/journal';
import {getStockFeed, STOCK_KINDS} from '#/ledger/feeds/stock-feed';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useScreenRefresh} from '#/ui/hooks/useScreenRefresh';
import {Card} from '#/ui/kit/Card';
import {Choice} from '#/ui/kit/Choice';
import {Muted} from '#/ui/kit/Text';
import {useToday, useWorkspaceDb} from '#/ui/workspace/context';

const STEP = 100;

/** `first` is the kind of movements that is looked for, if any. */
export function StockHistoryScreen({first}: {first?: string}) {
  const db = useWorkspaceDb();
  // An unknown or absent value in the route falls back to all kinds.
  const [kind, setKind] = useState<StockKind>(
    () => STOCK_KINDS.find(({value}) => value === first)?.value ?? 'all',
  );
  // Grows to what is shown plus STEP: 100 shown ask for 200. With only 40 in the books it settles
  // at 140, and further ends of the list change nothing.
  const [wanted, setWanted] = useState(STEP);
  const today = useToday();
  // The kind travels with its days, so the text for an empty list speaks of the kind that was
  // actually read.
  const [shown] = useDbQuery(
    () => ({kind, days: getStockFeed(db, kind, wanted, today)}),
    [db, kind, wanted],
  );
  const refresh = useScreenRefresh();
  return (
    <FeedDays
      days={shown.days}
      objectId={null}
      onRefresh={refresh}
      onEnd={() => setWanted(journalTotals(shown.days).count + STEP)}
      showPlace
    >
      <Choice options={STOCK_KINDS} value={kind} onChange={setKind} />
      <Muted>
        Все движения материала: приходы, списания (и по выработке), перемещения, передачи бригаде -
        по складу и всем объектам. Тап - править; списание по выработке правится в выработке.
      </Muted>
      {shown.days.length === 0 && (
        <Card>
          <Muted>
            {shown.kind === 'all'
              ? 'Движений по складу пока нет.'
              : 'Движений такого вида пока нет.'}
          </Muted>
        </Card>
      )}
    </FeedDays>
  );
}
