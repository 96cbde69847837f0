/*
 * Shows one month of money operations with its totals, and leads from a line to the form that can
 * change it. The month is read from the database, then an operation about to be deleted is taken
 * out, and both the totals and the rows are made from what is left. That shared list keeps the
 * sums in step with the lines on screen. Turning the month only changes the chosen view, which
 * makes the query run again.
 */
import {router} from 'expo-router';
import type {ReactElement} from 'react';
import {useMemo, useState} from 'react';
import {StyleSheet, View} from 'react-native';
import {formatDate, formatRub, kopecks} from '#/domain';
import {purchaseRoute} from '#/widgets/forms/ask-about-bought';
import {CategoryDot} from '#/entry/feed/CategoryDot';
import {cashMark} from '#/entry/feed/feed-marks';
import type {CashOp} from '#/ledger/money/cash';
import type {MonthView} from '#/ui/dates/calendar-month';
import {monthOf} from '#/ui/dates/calendar-month';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useScreenRefresh} from '#/ui/hooks/useScreenRefresh';
import {Card, cardSlices} from '#/ui/kit/Card';
import {Fab} from '#/ui/kit/Fab';
import {ListItem} from '#/ui/kit/ListItem';
import {LongScreen} from '#/ui/kit/LongScreen';
import {Row} from '#/ui/kit/Row';
import {SquareButton} from '#/ui/kit/SquareButton';
import {Body, Muted} from '#/ui/kit/Text';
import {spacing, TAP_MIN} from '#/ui/theme';
import {useFlushOnBlur, usePendingDelete} from '#/ui/undo/usePendingDelete';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {OwnWarehouseNote} from '#/widgets/materials/OwnWarehouseNote';
import type {CashMonth} from './cash-days';
import {cashDays, cashLine, cashTotal, readCashMonth, withoutDeleted} from './cash-days';

/** A month of money in and out. */
export function CashScreen() {
  const db = useWorkspaceDb();
  // Until the user turns to another month, it is whichever is current.
  const [chosen, setChosen] = useState<MonthView | null>(null);
  // Worked out on each render while nothing is chosen, so a screen left open over the end of a
  // month moves on with its next render.
  const view = chosen ?? monthOf(new Date());
  // Depends on the year and month as numbers, since view may be a new object on each render and
  // would then cause needless reads.
  const [month] = useDbQuery(
    () => readCashMonth(db, view, new Date()),
    [db, view.year, view.month],
  );
  // next can be missing, and then there is no button forward; previous is always offered.
  const {previous, next} = month.around;
  const refresh = useScreenRefresh();
  // The key of the deletion that can still be undone. Its operation leaves the list at once and
  // comes back, totals included, if the key is cleared while the record still exists.
  const deleting = usePendingDelete()?.key;
  useFlushOnBlur();
  const ops = useMemo(() => withoutDeleted(month.ops, deleting), [month, deleting]);
  // Depends on month as well as ops, because the object names come from it.
  const rows = useMemo(() => monthRows(ops, month.names), [ops, month]);
  return (
    <>
      <LongScreen rows={rows} bottom="stackFab" onRefresh={refresh}>
        <Card>
          <View style={styles.head}>
            <SquareButton
              icon="chevron-left"
              label="Прошлый месяц"
              repeats
              onPress={() => setChosen(previous)}
            />
            <View style={styles.title}>
              <Body bold>{month.title}</Body>
            </View>
            {next && (
              <SquareButton
                icon="chevron-right"
                label="Следующий месяц"
                repeats
                onPress={() => setChosen(next)}
              />
            )}
          </View>
          <MonthTotals ops={ops} />
          <OwnWarehouseNote />
        </Card>
        {rows.length === 0 && (
          <Card>
            <Muted>В этом месяце операций нет.</Muted>
          </Card>
        )}
      </LongScreen>
      <Fab
        inStack
        main={{icon: 'plus', label: 'Новая операция', onPress: () => router.push('/cash/new')}}
      />
    </>
  );
}

function MonthTotals({ops}: {ops: readonly CashOp[]}) {
  // Both totals are positive amounts in kopecks, so the balance is a subtraction. With 1 500 000
  // in and 670 050 out it is 829 950, or 8 299,50 ₽.
  const [cashIn, cashOut] = [cashTotal(ops, 'in'), cashTotal(ops, 'out')];
  return (
    <>
      <Row label="Пришло" value={formatRub(cashIn)} tone={cashIn > 0 ? 'plus' : undefined} />
      <Row label="Ушло" value={formatRub(cashOut)} />
      <Row strong label="Сальдо" value={formatRub(kopecks(cashIn - cashOut))} />
    </>
  );
}

/** One card with all the days, drawn as it is scrolled. */
function monthRows(ops: readonly CashOp[], names: CashMonth['names']): ReactElement[] {
  // Headings and operations end up in one flat list, so each day contributes its heading followed
  // by its lines. They are siblings there, which is why the keys, dates for headings and ids for
  // operations, mustn't coincide.
  const lines = cashDays(ops).flatMap(day => [
    <Row key={day.date} strong label={formatDate(day.date)} value={day.balance} />,
    ...day.ops.map(op => <CashLine key={op.id} op={op} names={names} />),
  ]);
  // The screen decides by the length of this result whether to say that the month is empty, so no
  // operations must give no slices.
  return cardSlices(lines);
}

function CashLine({op, names}: {op: CashOp; names: CashMonth['names']}) {
  // The spread comes first, so the props named after it win over anything of the same name from
  // cashLine.
  return (
    <ListItem
      {...cashLine(op, names)}
      leading={<CategoryDot mark={cashMark(op.category)} />}
      rightTone={op.kind === 'in' ? 'plus' : 'neutral'}
      // The payment of a purchase changes with the purchase only.
      onPress={() =>
        router.push(
          op.purchase_id
            ? purchaseRoute(op.purchase_id)
            : {pathname: '/cash/new', params: {editId: op.id}},
        )
      }
    />
  );
}

const styles = StyleSheet.create({
  head: {flexDirection: 'row', alignItems: 'center', gap: spacing.sm, minHeight: TAP_MIN},
  title: {flex: 1},
});
