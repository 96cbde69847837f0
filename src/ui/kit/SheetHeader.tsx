import {StyleSheet, Text, View} from 'react-native';
import {spacing, type, usePalette} from '#/ui/theme';

/** The title of a sheet, under the bar by which it is pulled down. */
export function SheetHeader({title}: {title: string}) {
  const {ink, line} = usePalette();
  return (
    <View style={styles.header}>
      <View aria-hidden style={[styles.grabber, {backgroundColor: line}]} />
      <Text role="heading" aria-level={1} style={[type.screenTitle, {color: ink}]}>
        {title}
      </Text>
    </View>
  );
}

const styles = StyleSheet.create({
  header: {alignItems: 'center', gap: 10, paddingBottom: spacing.xs},
  grabber: {width: 40, height: 5, borderRadius: 3},
});
