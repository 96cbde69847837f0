/*
 * Sets the markup of one section by a preset chip or by a typed percentage. The value in force
 * comes from the `percent` prop and changes only through `onMarkup`; the component itself holds
 * just the typed text and whether the own field is open.
 */
import {useState} from 'react';
import {MARKUP_PRESETS, MAX_MARKUP_PCT, parseQty, qtyWithUnit} from '#/domain';
import type {MarkupSection} from '#/ledger/bills/markup';
import type {ChoiceOption} from '#/ui/kit/Choice';
import {Choice} from '#/ui/kit/Choice';
import {Field} from '#/ui/kit/Field';
import {Muted} from '#/ui/kit/Text';
import {qtyToInput} from '#/ui/numbers/typed-numbers';
import {useEditor} from './editor-context';

const OWN = 'own';
const CHIPS: readonly ChoiceOption<number | typeof OWN>[] = [
  {value: 0, label: 'без наценки'},
  ...MARKUP_PRESETS.map(value => ({value, label: `+${qtyWithUnit(value, '%')}`})),
  {value: OWN, label: 'своя'},
];

/**
 * 0 counts as a preset too, as it has a chip. The own chip holds a string and so equals no number.
 */
const isPreset = (percent: number) => CHIPS.some(({value}) => value === percent);

type MarkupChipsProps = {section: MarkupSection; percent: number};

export function MarkupChips({section, percent}: MarkupChipsProps) {
  const {now} = useEditor();
  // Read on mounting only: a later change of `percent` from outside does not open or close the
  // field.
  const [isOwn, setIsOwn] = useState(!isPreset(percent));
  const [text, setText] = useState(isOwn ? qtyToInput(percent) : '');
  const type = (typed: string) => {
    setText(typed);
    const read = parseQty(typed);
    // Text outside 0 to the maximum stays in the field but is not passed on, so the last valid
    // markup remains in force. On blur the field returns to that markup.
    if (read !== null && read >= 0 && read <= MAX_MARKUP_PCT) now().onMarkup(section, read);
  };
  return (
    <>
      <Choice
        options={CHIPS}
        value={isOwn ? OWN : percent}
        onChange={chosen => {
          // Choosing the own chip only opens the field; the markup stays until a number is typed.
          setIsOwn(chosen === OWN);
          if (chosen !== OWN) now().onMarkup(section, chosen);
        }}
      />
      {isOwn && (
        <Field
          label={`Наценка, % (до ${MAX_MARKUP_PCT})`}
          value={text}
          onChangeText={type}
          onBlur={() => parseQty(text) !== percent && setText(qtyToInput(percent))}
          parse={parseQty}
        />
      )}
      {isOwn && <Muted>Здесь только наценка. Скидку добавьте ниже, в «Сверх учёта».</Muted>}
    </>
  );
}
