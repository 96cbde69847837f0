/*
 * Draws the head of a panel: its title and one square button, which shows an arrow back or a
 * cross.
 */
import {StyleSheet, View} from 'react-native';
import {SquareButton} from '#/ui/kit/SquareButton';
import {Title} from '#/ui/kit/Text';
import {spacing} from '#/ui/theme';

type PanelHeadProps = {
  title: string;
  /**
   * Called in both cases; `back` changes only the icon and label, so the caller decides what the
   * press does.
   */
  onPress: () => void;
  /** For the second step of a panel, which leads back to the first. */
  back?: boolean;
};

export function PanelHead({title, onPress, back}: PanelHeadProps) {
  return (
    <View style={styles.head}>
      <View style={styles.title}>
        <Title>{title}</Title>
      </View>
      <SquareButton
        icon={back ? 'chevron-left' : 'x'}
        label={back ? 'Назад' : 'Отмена'}
        onPress={onPress}
      />
    </View>
  );
}

/**
 * The title takes the free width, which holds the button at the right edge.
 */
const styles = StyleSheet.create({
  head: {flexDirection: 'row', alignItems: 'center', gap: spacing.sm},
  title: {flex: 1},
});
