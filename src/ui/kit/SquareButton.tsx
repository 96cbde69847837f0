/*
 * Gives `IconButton` a bordered look in the colours of a field. The style comes after the spread
 * props, and the `Pick` leaves callers no style of their own.
 */
import {StyleSheet} from 'react-native';
import {radius, usePalette} from '#/ui/theme';
import type {IconButtonProps} from './IconButton';
import {IconButton} from './IconButton';

/** A small action beside what it acts on. */
export function SquareButton(
  props: Pick<IconButtonProps, 'icon' | 'label' | 'onPress' | 'repeats'>,
) {
  const {field, control} = usePalette();
  return (
    <IconButton
      {...props}
      style={[styles.square, {backgroundColor: field, borderColor: control}]}
    />
  );
}

const styles = StyleSheet.create({
  square: {borderWidth: 1.5, borderRadius: radius.md},
});
