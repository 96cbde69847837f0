import {useState} from 'react';
import type {KeyboardTypeOptions} from 'react-native';
import {StyleSheet, View} from 'react-native';
import {evalSum} from '#/ui/numbers/sum';
import {numberFault} from '#/ui/numbers/typed-numbers';
import {spacing} from '#/ui/theme';
import {FieldLabel, withFault} from './FieldLabel';
import {Input} from './Input';
import {SumInput} from './SumInput';

type FieldProps = {
  label: string;
  /** What a screen reader says where the label alone says too little. */
  name?: string;
  value: string;
  onChangeText: (text: string) => void;
  onBlur?: () => void;
  placeholder?: string;
  /** The keyboard for quantities and amounts comes with `parse`. */
  keyboardType?: Exclude<KeyboardTypeOptions, 'decimal-pad' | 'numeric'>;
  multiline?: boolean;
  autoFocus?: boolean;
  autoCorrect?: boolean;
  maxLength?: number;
  /** How the form reads this number, such as `parseQty`: what it can't read is marked once left. */
  parse?: (text: string) => number | null;
  /** Lets the user type a sum such as «12+8+15». */
  calc?: boolean;
};

export function Field({label, name, parse, calc, onChangeText, onBlur, ...input}: FieldProps) {
  // Half a number, such as «12,», is no fault yet.
  const [isTyping, setIsTyping] = useState(false);
  const text = (calc && evalSum(input.value)) || input.value;
  const fault = parse && !isTyping ? numberFault(text, parse) : null;
  const Control = calc ? SumInput : Input;
  return (
    <View style={styles.field}>
      <FieldLabel label={label} fault={fault} />
      <Control
        aria-label={withFault(name ?? label, fault)}
        keyboardType={parse && 'decimal-pad'}
        {...input}
        onChangeText={typed => {
          setIsTyping(true);
          onChangeText(typed);
        }}
        onBlur={() => {
          setIsTyping(false);
          onBlur?.();
        }}
      />
    </View>
  );
}

const styles = StyleSheet.create({
  field: {gap: spacing.xs},
});
