/*
 * Turns payments into the rows of one card: a title, a block for each payment shown and, when the
 * list is cut, a button for the rest. A payment can have several parts with states of their own,
 * so its tone, messages and buttons are decided from all its parts together.
 */
import type {ReactElement} from 'react';
import {formatRub} from '#/domain';
import type {Payment} from '#/team/owner/payouts/payments';
import {isStanding} from '#/team/owner/payouts/payout-rows';
import {isEditable} from '#/team/owner/payouts/payouts';
import {Button} from '#/ui/kit/Button';
import {ButtonRow} from '#/ui/kit/ButtonRow';
import {cardSlices, Gap} from '#/ui/kit/Card';
import {Row} from '#/ui/kit/Row';
import {Body, Muted, Title} from '#/ui/kit/Text';
import type {ObjectNames} from './debts';
import {partStanding, paymentLabel} from './desk-texts';

const FIRST_SHOWN = 10;

type PayoutActions = {
  names: ObjectNames;
  busy: boolean;
  onCancel: (payment: Payment) => void;
  onRetry: (payment: Payment) => void;
  /**
   * Left out while a form is open; the payments then offer no editing.
   */
  onEdit?: (payment: Payment) => void;
};

type ListProps = PayoutActions & {rows: readonly Payment[]; all: boolean; onAll: () => void};

/** The card of the payouts, as rows of a `LongScreen`. */
export function payoutsList({rows, all, onAll, ...actions}: ListProps): ReactElement[] {
  // Without payments there are no rows at all, not even the title.
  if (rows.length === 0) return [];
  // Of 14 payments, 10 are shown and the button names all 14; with 10 or fewer there is no button.
  const shown = all ? rows : rows.slice(0, FIRST_SHOWN);
  const more = (
    <Button key="all" title={`Все выплаты: ${rows.length}`} kind="secondary" onPress={onAll} />
  );
  return cardSlices([
    <Title key="payouts">Выплаты</Title>,
    ...shown.map(row => <Payout key={row.id} payment={row} {...actions} />),
    ...(shown.length < rows.length ? [more] : []),
  ]);
}

type PayoutProps = PayoutActions & {payment: Payment};

function Payout({payment, names, busy, onCancel, onRetry, onEdit}: PayoutProps) {
  const {parts, amount} = payment;
  const standing = parts.filter(isStanding);
  // The distinct texts of one field over all parts. An empty value becomes `[]`, which `flatMap`
  // drops, and the set merges repeats: errors `'a'`, `'a'` and null give `['a']`. This also keeps
  // the texts unique as keys.
  const said = (field: 'error' | 'note') => [...new Set(parts.flatMap(part => part[field] || []))];
  const cancel = (
    <Button title="Отменить" kind="secondary" disabled={busy} onPress={() => onCancel(payment)} />
  );
  // The amount turns neutral only when each part is cancelled. Editing needs every standing part
  // to be editable, otherwise only cancelling is left, and with no standing part there are no such
  // buttons. The length is checked first because `every` is true for an empty list.
  return (
    <>
      <Gap size={0} />
      <Row
        label={paymentLabel(payment, names)}
        value={formatRub(amount)}
        tone={parts.every(({status}) => status === 'cancelled') ? 'neutral' : 'minus'}
      />
      {parts.map(part => (
        <Muted key={part.id}>{partStanding(part, payment, names)}</Muted>
      ))}
      {said('error').map(error => (
        <Body key={error} danger>{`Не принято сервером: ${error}`}</Body>
      ))}
      {said('error').length > 0 && (
        <Button
          title="Повторить"
          kind="secondary"
          disabled={busy}
          onPress={() => onRetry(payment)}
        />
      )}
      {said('note').map(note => (
        <Muted key={note}>{`заметка: ${note}`}</Muted>
      ))}
      {parts.some(part => part.edit_pending === 1) && <Muted>правка ждёт связи</Muted>}
      {onEdit && standing.length > 0 && standing.every(isEditable) ? (
        <ButtonRow>
          <Button title="Изменить" kind="secondary" onPress={() => onEdit(payment)} />
          {cancel}
        </ButtonRow>
      ) : (
        standing.length > 0 && cancel
      )}
    </>
  );
}
