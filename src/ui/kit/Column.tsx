import type {ReactNode} from 'react';
import {StyleSheet, useWindowDimensions, View} from 'react-native';
import {WIDEST_COLUMN} from '#/platform/column';
import {wheelsMiddle} from '#/platform/scrolling';
import {useIsLight, usePalette} from '#/ui/theme';

/** The width that the app has; in a desktop window that is not the window's. */
export function useColumnWidth(): number {
  return Math.min(useWindowDimensions().width, WIDEST_COLUMN);
}

/** Fills the window with a quiet ground, in the middle of which the app stands. */
export function Column({children}: {children: ReactNode}) {
  const {bg, line, surface, surface2} = usePalette();
  const ground = useIsLight() ? surface2 : surface;
  const hasGround = useWindowDimensions().width > WIDEST_COLUMN;
  return (
    <View style={[styles.ground, {backgroundColor: hasGround ? ground : bg}]} {...wheelsMiddle}>
      <View
        style={[
          styles.column,
          hasGround && {width: WIDEST_COLUMN, backgroundColor: bg, boxShadow: `0 0 0 1px ${line}`},
        ]}
      >
        {children}
      </View>
    </View>
  );
}

const styles = StyleSheet.create({
  ground: {flex: 1, alignItems: 'center'},
  // Or a tab would slide in over the ground.
  column: {flex: 1, width: '100%', overflow: 'hidden'},
});
