/*
 * Lists the crews with the debt to each and explains below them how it is reckoned. The rows bring
 * their sums ready as text, while their raw numbers choose the tone and the notes. Without `onPay`
 * the card is only for reading.
 */
import {Fragment} from 'react';
import {formatRub} from '#/domain';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Row} from '#/ui/kit/Row';
import {Muted, Title} from '#/ui/kit/Text';
import type {DebtRow} from './debts';
import {crewName} from './people';

type DebtsCardProps = {
  /** Whose work it is, where the rows are of one. */
  object?: string;
  rows: readonly DebtRow[];
  payoutsOn: boolean;
  onPay?: (row: DebtRow) => void;
};

const NO_REPORT_TO_COME =
  'Доступ к объекту закрыт - отчёта по этой работе не будет. Чтобы бригада его прислала, откройте ей объект в её карточке, а если доступ отозван, пригласите её заново.';

export function DebtsCard({object, rows, payoutsOn, onPay}: DebtsCardProps) {
  // One row with work that has no report is enough to change the wording, since the explanation at
  // the foot covers all rows.
  const basis = rows.some(row => row.unbilled.length > 0)
    ? 'Долг - по принятым отчётам и принятой работе, отчёта по которой не будет'
    : 'Долг - по принятым отчётам';
  // A debt of 0 or less is drawn neutral and leaves out the note on work without a report, even
  // where the row has such work.
  return (
    <Card>
      <Title>Долг бригадам</Title>
      {rows.map(row => (
        <Fragment key={row.member_id}>
          <Row
            strong
            label={crewName(row)}
            value={row.value}
            tone={row.debt > 0 ? 'minus' : 'neutral'}
          />
          <Muted>{row.figures}</Muted>
          {row.inAll && (
            <Muted>{`по всем объектам: ${row.inAll.value} · ${row.inAll.figures}`}</Muted>
          )}
          {row.debt > 0 && row.unbilled.length > 0 && <Muted>{NO_REPORT_TO_COME}</Muted>}
          {row.unsent > 0 && <Muted>{`ещё не дошло: ${formatRub(row.unsent)}`}</Muted>}
          {onPay && <Button title="Выплатить" kind="secondary" onPress={() => onPay(row)} />}
        </Fragment>
      ))}
      {object && <Muted>{`Это за работу на объекте «${object}».`}</Muted>}
      <Muted>
        {payoutsOn ? `${basis}, минус выплаты. Выплата сверх долга - аванс бригаде.` : `${basis}.`}
      </Muted>
    </Card>
  );
}
