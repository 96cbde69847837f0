import {StyleSheet} from 'react-native';
import type {IconButtonProps} from '#/ui/kit/IconButton';
import {IconButton} from '#/ui/kit/IconButton';
import {radius, usePalette} from '#/ui/theme';

/** A small action beside what it acts on. */
export function SquareButton(props: Pick<IconButtonProps, 'icon' | 'label' | 'onPress'>) {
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
