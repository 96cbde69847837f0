/*
 * A date input that can be typed into or filled from a calendar, with both ways ending in
 * `state.setText`, so the text is the one source of the date. Each keystroke also works out where
 * the cursor belongs after the mask has rewritten the text. The fault under the label is derived
 * on every render from the text, the date read from it and whether the user is still typing.
 */
import {useEffect, useState} from 'react';
import {Keyboard, StyleSheet, View} from 'react-native';
import {formatDate, withYear} from '#/domain';
import {FieldLabel, withFault} from '#/ui/kit/FieldLabel';
import {Input} from '#/ui/kit/Input';
import {SquareButton} from '#/ui/kit/SquareButton';
import {spacing} from '#/ui/theme';
import {useToday} from '#/ui/workspace/context';
import {CalendarModal} from './CalendarModal';
import {cursorAfterEdit} from './date-mask';
import type {DateState} from './useRuDate';

type DateFieldProps = {
  label: string;
  state: DateState;
  /** The latest day the calendar offers; a typed date is the screen's to judge. */
  max?: string;
  /** For a term or a plan. What was done on a day to come would be in no bill until then. */
  mayLieAhead?: boolean;
};

export function DateField({label, state, max, mayLieAhead = false}: DateFieldProps) {
  const today = useToday();
  const [picking, setPicking] = useState(false);
  // Undefined leaves the cursor to the input itself.
  const [selection, setSelection] = useState<{start: number; end: number}>();
  // The cursor is put in its place once; from then on it is the user's again.
  useEffect(() => setSelection(now => (now === selection ? undefined : now)), [selection]);

  const [isTyping, setTyping] = useState(false);
  // A null `today` switches off the check for days to come.
  const fault = faultOf(state, mayLieAhead ? null : today, isTyping);
  return (
    <View style={styles.field}>
      <FieldLabel label={label} fault={fault} />
      <View style={styles.line}>
        <Input
          aria-label={withFault(label, fault)}
          value={state.text}
          onChangeText={typed => {
            // Compares the old text with the raw input, before the mask. Deleting the 0 of
            // 12.03.2026 gives 12.3.2026, which is masked to 12.32.026, and the cursor goes to 2,
            // after the 12.
            const cursor = cursorAfterEdit(state.text, typed);
            setSelection(cursor === null ? undefined : {start: cursor, end: cursor});
            state.setText(typed);
          }}
          onFocus={() => setTyping(true)}
          onBlur={() => {
            setTyping(false);
            const full = withYear(state.text, today, mayLieAhead);
            if (full !== state.text) state.setText(full);
          }}
          selection={selection}
          placeholder="ДД.ММ.ГГГГ"
          keyboardType="number-pad"
          style={styles.input}
        />
        <SquareButton
          icon="calendar-days"
          label={`${label}: выбрать в календаре`}
          onPress={() => {
            // The phone's keyboard would stay over the calendar.
            Keyboard.dismiss();
            setPicking(true);
          }}
        />
      </View>
      {picking && (
        <CalendarModal
          value={state.iso}
          max={max}
          onPick={day => {
            // The picked day takes the same way as typed text, so `state.iso` is read anew from
            // it.
            state.setText(formatDate(day));
            setPicking(false);
          }}
          onClose={() => setPicking(false)}
        />
      )}
    </View>
  );
}

/**
 * An unfinished date is no fault while it is being typed, and an empty field is never one. Ten
 * characters that name no day are reported at once.
 */
function faultOf({iso, text}: DateState, today: string | null, isTyping: boolean): string | null {
  if (!iso) {
    // Matches a two-digit year other than 20 at the end of the text: 12.03.26 yields 26 and the
    // hint 2026. 12.03.20 is let through, since it may be the start of a full year.
    const [year] = /(?<=^..\...\.)(?!20)..$/.exec(text) ?? [];
    return year
      ? `год целиком: 20${year}`
      : text.length === 10 || (text && !isTyping)
        ? 'такой даты нет'
        : null;
  }
  return today && iso > today ? 'этот день ещё не наступил' : null;
}

const styles = StyleSheet.create({
  field: {gap: spacing.xs},
  line: {flexDirection: 'row', gap: spacing.sm},
  input: {flex: 1, minWidth: 0},
});
