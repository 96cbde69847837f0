/*
 * Shows a form's stock warnings in one card and, beneath them, a button to the screen of
 * handed-over stock when the ledger has handovers pending for the place. Pending handovers alone
 * never bring the card up: without warnings nothing is rendered.
 */
import {router} from 'expo-router';
import {pendingHandovers} from '#/ledger/crews/member-handovers';
import type {PlaceId} from '#/ledger/stock/places';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Button} from '#/ui/kit/Button';
import {Body} from '#/ui/kit/Text';
import {WarnCard} from '#/ui/kit/WarnCard';
import {useWorkspaceDb} from '#/ui/workspace/context';

type StockWarningsProps = {warnings: readonly string[]; place: PlaceId};

/** What the stock says against the write-offs of a form, and the way to what the owner has handed over. */
export function StockWarnings({warnings, place}: StockWarningsProps) {
  const db = useWorkspaceDb();
  // Stays above the early return, since hooks must run in the same order on every render.
  const [isAwaited] = useDbQuery(
    () => Boolean(place) && pendingHandovers(db, place).length > 0,
    [db, place],
  );
  if (warnings.length === 0) return null;
  return (
    <WarnCard>
      {warnings.map(text => (
        <Body key={text}>{text}</Body>
      ))}
      {place && isAwaited && (
        <Button
          title="Отметить «Получил»"
          onPress={() => router.push({pathname: '/object/[id]/given', params: {id: place}})}
        />
      )}
    </WarnCard>
  );
}
