/*
 * Shows one proposed line of the buy list as a card, with its side, quantity and due day open to
 * editing only while the line is included. It keeps no state of its own: each edit goes up through
 * `onChange` under the line's key, and what is shown comes back in `line`.
 */
import {memo} from 'react';
import {inLine, parseQty, qtyWithUnit} from '#/domain';
import {BUY_SIDES} from '#/ledger/buying/buy-list';
import type {VoiceBuyDraft} from '#/recognition/voice-buys';
import {dueOptions} from '#/recognition/voice-buys';
import {Card} from '#/ui/kit/Card';
import {Choice} from '#/ui/kit/Choice';
import {Field} from '#/ui/kit/Field';
import {Toggle} from '#/ui/kit/Toggle';
import {useToday} from '#/ui/workspace/context';
import type {ChangeLine} from './draft';

type BuyCardProps = {
  line: VoiceBuyDraft;
  /** Stands under its name, before its note. */
  hint: string;
  /** The day that was proposed, which stays on offer. */
  due: string | null;
  onChange: ChangeLine<VoiceBuyDraft>;
};

/** An item that is proposed for the buy list. */
export const BuyCard = memo(function BuyCard({line, hint, due, onChange}: BuyCardProps) {
  const {key, name, unit, corrects} = line;
  const today = useToday();
  // Without an old quantity, or with a zero one, this is falsy and the hint falls back to `hint`.
  // A line that is already listed says that instead of either. A typed quantity doesn't alter this
  // text, which keeps to the figure in `corrects`.
  const was = corrects?.qty && `в списке было ${qtyWithUnit(corrects.qty, corrects.unit)}`;
  return (
    <Card>
      <Toggle
        label={name || 'Без названия'}
        hint={inLine(
          line.isForWarehouse && 'на склад',
          line.isListed ? 'уже в списке' : was || hint,
          line.note,
        )}
        bold
        value={line.include}
        onChange={include => onChange(key, {include})}
      />
      {line.include && (
        <>
          <Choice options={BUY_SIDES} value={line.who} onChange={who => onChange(key, {who})} />
          <Field
            label={unit ? `Количество, ${unit}` : 'Количество'}
            value={line.qty}
            onChangeText={qty => onChange(key, {qty})}
            parse={parseQty}
          />
          <Choice
            label="Срок"
            options={dueOptions(today, due)}
            value={line.due_date ?? 'none'}
            onChange={day => onChange(key, {due_date: day === 'none' ? null : day})}
          />
        </>
      )}
    </Card>
  );
});
