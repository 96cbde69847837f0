/*
 * Shows the month's margin on home with its grid of figures, the cash that came and went, and,
 * once unfolded, the parts that make up the margin. The figures arrive ready through the props,
 * and the card itself reads no database. `homeCells` and `marginParts` turn the money into
 * labelled values, while the only state kept here is whether the details are open. A press on the
 * row leads to the margin screen, and the cell of debts leads to the list of objects.
 */
import {router} from 'expo-router';
import {useState} from 'react';
import {StyleSheet, View} from 'react-native';
import type {Money} from '#/domain';
import {formatRub, isWorthReminding} from '#/domain';
import {explainMargin} from '#/entry/margin/explain-margin';
import {MARGIN_QUESTION} from '#/ledger/money/margin-texts';
import {Card} from '#/ui/kit/Card';
import {Money as MoneyFigure} from '#/ui/kit/Money';
import {PressRow} from '#/ui/kit/PressRow';
import {Row} from '#/ui/kit/Row';
import {StatGrid} from '#/ui/kit/StatGrid';
import {Muted} from '#/ui/kit/Text';
import {TextLink} from '#/ui/kit/TextLink';
import {spacing} from '#/ui/theme';
import {OwnWarehouseNote} from '#/widgets/materials/OwnWarehouseNote';
import type {HomeFigures} from './home-figures';
import {homeCells, marginParts} from './home-figures';

/**
 * The material to bill comes beside the figures, because it belongs to the loose ends that
 * `home-figures` reads separately.
 */
type MarginCardProps = {
  figures: Pick<HomeFigures, 'month' | 'money' | 'comparison' | 'overdue'>;
  materialToBill: Money;
};

/** Who they are, finished objects included. */
function openDebts(): void {
  // The time makes the params of each tap differ; without it a second tap would carry the same
  // params, and a screen that watches them would see no change.
  const params = {show: 'debts', at: String(Date.now())};
  router.navigate({pathname: '/(tabs)/objects', params});
}

/** The month in figures; a tap beside its inner controls opens the margin of other periods. */
export function MarginCard({
  figures: {month, money, comparison, overdue},
  materialToBill,
}: MarginCardProps) {
  // The two brigade lines show only while this is false: `marginParts` lists the same amounts when
  // the card is open, and they would otherwise stand there twice.
  const [isOpen, setIsOpen] = useState(false);
  const margin = formatRub(money.margin);
  return (
    <Card style={styles.card}>
      <PressRow
        label={`Маржа · ${month}: ${margin}`}
        hint="Маржа за другой период и по объектам"
        onPress={() => router.push('/margin')}
        style={styles.content}
      >
        <Muted>{`Маржа · ${month}`}</Muted>
        <MoneyFigure value={margin} caption={comparison} />
        {isWorthReminding(materialToBill) && (
          <Muted>{`материал ещё не в отчёте: ${formatRub(materialToBill)}`}</Muted>
        )}
        <StatGrid labelBelow cells={homeCells(money, overdue, openDebts)} />
        <View style={styles.cash}>
          <Muted>{`поступило ${formatRub(money.cashIn)}`}</Muted>
          <Muted>{`потрачено ${formatRub(money.cashOut)}`}</Muted>
        </View>
        <OwnWarehouseNote />
        {!isOpen && money.brigadePending > 0 && (
          <Muted>
            {`ожидает приёмки владельцем бригады: ${formatRub(money.brigadePending)} - ещё не долг`}
          </Muted>
        )}
        {!isOpen && money.brigadeToReport > 0 && (
          <Muted>
            {`принято владельцем бригады, ждёт вашего отчёта: ${formatRub(money.brigadeToReport)} - ещё не долг`}
          </Muted>
        )}
        {isOpen && (
          <>
            {marginParts(money).map(part => (
              <Row key={part.label} secondary {...part} />
            ))}
            <TextLink title={MARGIN_QUESTION} onPress={() => explainMargin('month')} />
          </>
        )}
        <TextLink
          title={isOpen ? 'Свернуть' : 'Подробнее'}
          expanded={isOpen}
          onPress={() => setIsOpen(!isOpen)}
        />
      </PressRow>
    </Card>
  );
}

/**
 * The card gives up its padding and the row inside takes it, so the pressable area reaches the
 * card's edges.
 */
const styles = StyleSheet.create({
  card: {padding: 0},
  content: {padding: spacing.md, gap: spacing.sm},
  cash: {
    flexDirection: 'row',
    flexWrap: 'wrap',
    justifyContent: 'space-between',
    columnGap: spacing.sm,
  },
});
