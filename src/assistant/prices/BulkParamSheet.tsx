/*
 * Asks for the figure that a bulk price change needs: a percent, a rounding step or one price for
 * all. The fields are kept as typed text in one state object, and askedOp turns that text into an
 * operation or an error on every render. «Дальше» hands the finished operation to onNext; nothing
 * is written to the books here.
 */
import {useState} from 'react';
import {ScrollView, StyleSheet} from 'react-native';
import {parseQty, parseRubles} from '#/domain';
import {BottomSheet} from '#/ui/kit/BottomSheet';
import {Button} from '#/ui/kit/Button';
import {Choice} from '#/ui/kit/Choice';
import {Field} from '#/ui/kit/Field';
import {Body, Muted, Title} from '#/ui/kit/Text';
import {spacing} from '#/ui/theme';
import type {AskedFigures, BulkAction} from './asked-op';
import {askedOp, roundingExample} from './asked-op';
import type {PriceOp} from './price-ops';
import {PCT_CHIPS, ROUND_STEPS} from './price-ops';

type BulkParamSheetProps = {
  action: BulkAction;
  /** How many works are chosen. */
  count: number;
  /** Their units, each once. */
  units: readonly string[];
  /**
   * Called with a complete operation only; while the figure is blank or wrong the button is
   * disabled.
   */
  onNext: (op: PriceOp) => void;
  onClose: () => void;
};

/**
 * Being a Record over BulkAction, this fails to compile if an action is added without a title.
 */
const TITLES: Record<BulkAction, string> = {
  up: 'Поднять цены',
  down: 'Снизить цены',
  round: 'Округлить цены',
  set: 'Установить цену',
};

/**
 * The values are strings because they share state with the typed fields; a number would not fit
 * AskedFigures.
 */
const percents = PCT_CHIPS.map(pct => ({value: String(pct), label: `${pct} %`}));
const steps = ROUND_STEPS.map(step => ({value: String(step), label: `${step} ₽`}));

/** Asks by how much, or to what. */
export function BulkParamSheet({action, count, units, onNext, onClose}: BulkParamSheetProps) {
  // Percent and step start at 10, so those sheets can go on at once; the price starts blank and
  // has to be typed.
  const [figures, setFigures] = useState<AskedFigures>({pct: '10', step: '10', price: ''});
  // Merges into the latest state, so a change of one figure keeps the other two.
  const change = (changed: Partial<AskedFigures>) => setFigures(old => ({...old, ...changed}));
  // Derived, not stored, so the error and the button can't fall out of step with the text. A blank
  // price gives neither operation nor error: the button is disabled with no complaint shown.
  const {op, error} = askedOp(action, figures);
  // The percent chips and the free field edit the same pct, so a tapped chip also fills the field.
  // A typed percent sign is removed before parsing. The note on units appears from two different
  // ones up, since a single price would then apply to unlike measures.
  return (
    <BottomSheet name={TITLES[action]} onClose={onClose}>
      <ScrollView
        keyboardShouldPersistTaps="handled"
        style={styles.content}
        contentContainerStyle={styles.fields}
      >
        <Title>{TITLES[action]}</Title>
        <Muted>{`Выбрано работ: ${count}`}</Muted>
        {(action === 'up' || action === 'down') && (
          <>
            <Choice options={percents} value={figures.pct} onChange={pct => change({pct})} />
            <Field
              label="Или свой процент"
              placeholder="например, 7,5"
              parse={text => parseQty(text.replaceAll('%', ''))}
              value={figures.pct}
              onChangeText={pct => change({pct})}
            />
          </>
        )}
        {action === 'round' && (
          <>
            <Choice
              label="До ближайших"
              options={steps}
              value={figures.step}
              onChange={step => change({step})}
            />
            <Muted>{roundingExample(Number(figures.step))}</Muted>
          </>
        )}
        {action === 'set' && (
          <>
            <Field
              label="Цена за единицу, ₽"
              placeholder="например, 450"
              parse={parseRubles}
              value={figures.price}
              onChangeText={price => change({price})}
            />
            {units.length > 1 && (
              <Muted>
                {`Единицы у выбранных разные: ${units.join(', ')}. Цена будет одна на всех.`}
              </Muted>
            )}
          </>
        )}
        {error && <Body danger>{error}</Body>}
        <Button title="Дальше" disabled={!op} onPress={() => op && onNext(op)} />
        <Button title="Отмена" kind="secondary" onPress={onClose} />
      </ScrollView>
    </BottomSheet>
  );
}

/**
 * The scroll area is as tall as its content and shrinks to scroll when the sheet has less room.
 */
const styles = StyleSheet.create({
  content: {flexGrow: 0, flexShrink: 1},
  fields: {gap: spacing.md},
});
