import type {KeyboardTypeOptions} from 'react-native';
import {StyleSheet, Text, View} from 'react-native';
import {spacing, type, usePalette} from '#/ui/theme';
import {Input} from './Input';
import {SumInput} from './SumInput';

type FieldProps = {
  label: string;
  value: string;
  onChangeText: (text: string) => void;
  onBlur?: () => void;
  placeholder?: string;
  keyboardType?: KeyboardTypeOptions;
  multiline?: boolean;
  autoFocus?: boolean;
  maxLength?: number;
  /** Lets the user type a sum such as «12+8+15». */
  calc?: boolean;
};

export function Field({label, calc, ...input}: FieldProps) {
  const palette = usePalette();
  const Control = calc ? SumInput : Input;
  return (
    <View style={styles.field}>
      <Text style={[type.small, {color: palette.textMuted}]}>{label}</Text>
      <Control aria-label={label} {...input} />
    </View>
  );
}

const styles = StyleSheet.create({
  field: {gap: spacing.xs},
});
