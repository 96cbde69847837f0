import type {ReactElement} from 'react';
import {formatRub} from '#/domain';
import type {PayoutRow} from '#/team/owner/payouts/payout-rows';
import {isStanding} from '#/team/owner/payouts/payout-rows';
import {isEditable} from '#/team/owner/payouts/payouts';
import {Button} from '#/ui/kit/Button';
import {ButtonRow} from '#/ui/kit/ButtonRow';
import {cardSlices, Gap} from '#/ui/kit/Card';
import {Row} from '#/ui/kit/Row';
import {Body, Muted, Title} from '#/ui/kit/Text';
import type {ObjectNames} from './debts';
import {payoutLabel, payoutStanding} from './desk-texts';

const FIRST_SHOWN = 10;

type PayoutActions = {
  names: ObjectNames;
  busy: boolean;
  onCancel: (row: PayoutRow) => void;
  onRetry: (row: PayoutRow) => void;
  onEdit?: (row: PayoutRow) => void;
};

type ListProps = PayoutActions & {rows: readonly PayoutRow[]; all: boolean; onAll: () => void};

/** The card of the payouts, as rows of a `LongScreen`. */
export function payoutsList({rows, all, onAll, ...actions}: ListProps): ReactElement[] {
  if (rows.length === 0) return [];
  const shown = all ? rows : rows.slice(0, FIRST_SHOWN);
  const more = (
    <Button key="all" title={`Все выплаты: ${rows.length}`} kind="secondary" onPress={onAll} />
  );
  return cardSlices([
    <Title key="payouts">Выплаты</Title>,
    ...shown.map(row => <Payout key={row.id} row={row} {...actions} />),
    ...(shown.length < rows.length ? [more] : []),
  ]);
}

function Payout({row, names, busy, onCancel, onRetry, onEdit}: PayoutActions & {row: PayoutRow}) {
  const cancel = (
    <Button title="Отменить" kind="secondary" disabled={busy} onPress={() => onCancel(row)} />
  );
  return (
    <>
      <Gap size={0} />
      <Row
        label={payoutLabel(row, names)}
        value={formatRub(row.amount)}
        tone={row.status === 'cancelled' ? 'neutral' : 'minus'}
      />
      <Muted>{payoutStanding(row)}</Muted>
      {row.error ? (
        <>
          <Body danger>{`Не принято сервером: ${row.error}`}</Body>
          <Button title="Повторить" kind="secondary" disabled={busy} onPress={() => onRetry(row)} />
        </>
      ) : null}
      {row.note ? <Muted>{`заметка: ${row.note}`}</Muted> : null}
      {row.edit_pending === 1 && <Muted>правка ждёт связи</Muted>}
      {onEdit && isEditable(row) ? (
        <ButtonRow>
          <Button title="Изменить" kind="secondary" onPress={() => onEdit(row)} />
          {cancel}
        </ButtonRow>
      ) : (
        isStanding(row) && cancel
      )}
    </>
  );
}
