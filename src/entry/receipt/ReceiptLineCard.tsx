/*
 * Draws one line of a receipt as a card on which the user decides what becomes of it: a listed
 * material, a new one, an expense or nothing. The inputs work out the changed part of the line
 * with the helpers of `receipt-lines` and send it up under the key of the line, and the result
 * comes back as a new `line`. A line that corrects something shows `CorrectedLine` in place of the
 * fields for name and figures. Only the typed pack price is held here.
 */
import {memo, useState} from 'react';
import {StyleSheet, View} from 'react-native';
import {kopecksToInput, LOW_CONFIDENCE, parseQty, qtyWithUnit, unitsAgree, isTool} from '#/domain';
import type {ListedMaterial} from '#/ledger/stock/materials';
import {unitDoubt} from '#/recognition/jobs/typed-lines';
import {Choice} from '#/ui/kit/Choice';
import {Field} from '#/ui/kit/Field';
import {Body, Muted, Warning} from '#/ui/kit/Text';
import {WarnCard} from '#/ui/kit/WarnCard';
import {readAmount} from '#/ui/numbers/typed-numbers';
import {spacing} from '#/ui/theme';
import {MATERIAL_KINDS, UNIT_CHOICES} from '#/widgets/materials/material-fields';
import {MaterialPicker} from '#/widgets/materials/MaterialPicker';
import {SimilarHint} from '#/widgets/materials/SimilarHint';
import {CorrectedLine} from './CorrectedLine';
import type {ReceiptLine} from './receipt-lines';
import {
  atPackPrice,
  atPrice,
  canBe,
  onCard,
  packPrice,
  recounted,
  unitOf,
  withPacks,
} from './receipt-lines';

type ReceiptLineCardProps = {
  line: ReceiptLine;
  materials: readonly ListedMaterial[];
  isVoice: boolean;
  /** Of the document. */
  day: string;
  /** By the owner of the object. */
  isRepaid: boolean;
  onChange: (key: number, changed: Partial<ReceiptLine>) => void;
  /** It corrects no purchase, but is one. */
  onNew: (line: ReceiptLine) => void;
};

/**
 * The target of a line is one of these words, "expense", or the id of a listed material, so all of
 * them share one field.
 */
const TARGETS = [
  {value: 'new', label: 'Новый материал'},
  {value: 'skip', label: 'не брать'},
];
/**
 * Offered unless the owner repays the purchase; a tool may be an expense even then.
 */
const WITH_EXPENSE = [...TARGETS, {value: 'expense', label: 'Расход'}];
/**
 * A line only remembers whether it is consumable, so a third kind would have nowhere to go.
 */
const KINDS = MATERIAL_KINDS.filter(({value}) => value !== 'reusable');

/**
 * `memo` skips the card while its props are the same objects. This works only as long as the form
 * passes steady functions and leaves untouched lines as they are.
 */
export const ReceiptLineCard = memo(function ReceiptLineCard({
  line,
  materials,
  isVoice,
  day,
  isRepaid,
  onChange,
  onNew,
}: ReceiptLineCardProps) {
  const {target} = line;
  const change = (changed: Partial<ReceiptLine>) => onChange(line.key, changed);
  // The buttons, the picker and the hint of similar names all choose through this, so that
  // `onCard` can fit the line to the new target and no target changes alone.
  const choose = (chosen: string) => change(onCard(line, chosen, materials));
  const isDoubtful = line.confidence < LOW_CONFIDENCE;
  // Undefined for the fixed words. The picker then has no value, and `Figures` falls back to the
  // unit of the line.
  const material = materials.find(({id}) => id === target);
  return (
    <View role="group" aria-label={`Позиция ${line.key + 1}`} style={styles.row}>
      <WarnCard when={isDoubtful}>
        {isDoubtful && (
          <Muted>{isVoice ? 'не уверен - проверьте' : 'плохо читается - проверьте'}</Muted>
        )}
        <Body bold>{line.name}</Body>
        <Choice
          options={isRepaid && !isTool(line.name) ? TARGETS : WITH_EXPENSE}
          value={target}
          onChange={choose}
        />
        {materials.length > 0 && target !== 'expense' && (
          <MaterialPicker materials={materials} value={material?.id} onChange={choose} />
        )}
        {line.corrects && target !== 'skip' && (
          <CorrectedLine
            line={line}
            material={material}
            day={day}
            onChange={change}
            onNew={() => onNew(line)}
          />
        )}
        {target === 'expense' && !line.corrects && <Muted>Войдёт в расходы, а не на склад.</Muted>}
        {target === 'new' && !line.corrects && (
          <NewMaterial line={line} materials={materials} change={change} choose={choose} />
        )}
        {target !== 'skip' && !line.corrects && (
          <Figures line={line} stockUnit={material?.unit} isVoice={isVoice} change={change} />
        )}
      </WarnCard>
    </View>
  );
});

type PartProps = {line: ReceiptLine; change: (changed: Partial<ReceiptLine>) => void};

/**
 * On a change of unit the first one is remembered as that of the document. A line in "шт" with no
 * `docUnit` goes to `onCard` with "м" as its unit and "шт" as `docUnit`; a further choice leaves
 * "шт" in place, so `Figures` can still warn of the difference.
 */
function NewMaterial({
  line,
  materials,
  change,
  choose,
}: PartProps & Pick<ReceiptLineCardProps, 'materials'> & {choose: (target: string) => void}) {
  return (
    <>
      <Field
        label="Название нового материала"
        value={line.name}
        onChangeText={name => change({name})}
      />
      <SimilarHint
        name={line.name}
        existing={materials}
        onPick={({id}) => choose(id)}
        canCost={card => canBe(line, card)}
      />
      <Choice
        options={UNIT_CHOICES}
        value={line.unit}
        onChange={unit =>
          change(onCard({...line, unit, docUnit: line.docUnit ?? line.unit}, 'new', materials))
        }
      />
      <Choice
        options={KINDS}
        value={line.consumable ? 'consumable' : 'material'}
        onChange={kind => change({consumable: kind === 'consumable'})}
      />
    </>
  );
}

type FiguresProps = PartProps & {stockUnit?: string; isVoice: boolean};

/**
 * Packs are shown only if one holds an amount other than 1. Typing a quantity sets `perPack` to
 * null, which hides their fields, because the quantity no longer follows from the packs.
 */
function Figures({line, stockUnit = line.unit, isVoice, change}: FiguresProps) {
  const {unit, docUnit, perPack, countedIn} = line;
  // Without a `docUnit` there is nothing to compare. The doubt of `unitDoubt` goes first, and this
  // general one fills in where that has none.
  const isUnknown = docUnit !== null && !unitsAgree(unitOf(line), stockUnit);
  const doubt =
    unitDoubt(unitOf(line), stockUnit, isVoice ? 'вы сказали' : 'в чеке') ??
    (isUnknown
      ? `${isVoice ? 'вы сказали' : 'в документе'} «${docUnit}» - проверьте количество и цену за единицу`
      : null);
  return (
    <>
      <Warning text={doubt} />
      {perPack !== null && perPack !== 1 && (
        <>
          <Field
            label="Упаковок"
            value={line.packs}
            onChangeText={packs => change(withPacks(line, packs))}
            parse={parseQty}
          />
          <PackPrice line={line} change={change} />
          <Muted>
            {`в одной упаковке ${qtyWithUnit(perPack, countedIn || unit)} · правка количества ниже отключит пересчёт`}
          </Muted>
        </>
      )}
      <Field
        label={`Кол-во, ${stockUnit}`}
        value={line.qty}
        onChangeText={qty => change({...recounted(line, qty, stockUnit), perPack: null})}
        parse={parseQty}
        calc
      />
      <Field
        label="Цена за ед., ₽"
        value={line.price}
        onChangeText={price => change(atPrice(price))}
        parse={text => readAmount(text).value}
      />
    </>
  );
}

/**
 * The line holds no pack price of its own: it is worked out by `packPrice`, so the typed text has
 * to be held here.
 */
function PackPrice({line, change}: PartProps) {
  const [typed, setTyped] = useState('');
  const price = packPrice(line);
  // The typed text stays while it means the same sum. "250," for a price of 25000 kopecks isn't
  // rewritten under the user's hands, but once the price changes elsewhere the field shows the new
  // one. Empty text counts as 0, so a price of 0 leaves the field blank.
  const isTyped = (readAmount(typed).value ?? 0) === price;
  return (
    <Field
      label="Цена упаковки, ₽"
      value={isTyped ? typed : kopecksToInput(price)}
      onChangeText={text => {
        // Both changes come from one event and are drawn together, so the new text is compared
        // with the new price.
        setTyped(text);
        change(atPackPrice(line, readAmount(text).value ?? 0));
      }}
      parse={text => readAmount(text).value}
    />
  );
}

const styles = StyleSheet.create({row: {paddingBottom: spacing.md}});
