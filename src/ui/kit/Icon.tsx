/*
 * Draws a named icon as a single stroked path in the colour and size it is given, and hides it
 * from screen readers.
 */
import {StyleSheet} from 'react-native';
import {Path, Svg} from 'react-native-svg';
import type {IconName} from './icon-drawings';
import {iconDrawings} from './icon-drawings';

export type {IconName} from './icon-drawings';

/** A drawing only: whoever makes it pressable gives the name for screen readers. */
export function Icon({name, size, color}: {name: IconName; size: number; color: string}) {
  // The stroke scales with the drawing: 2 units of 24 come out 2 wide at size 24 and 4 at size 48.
  return (
    <Svg width={size} height={size} viewBox="0 0 24 24" aria-hidden style={styles.icon}>
      <Path
        d={iconDrawings[name]}
        fill="none"
        stroke={color}
        strokeWidth={2}
        strokeLinecap="round"
        strokeLinejoin="round"
      />
    </Svg>
  );
}

/**
 * Keeps the icon at its full size in a row where a long text needs the room.
 */
const styles = StyleSheet.create({
  icon: {flexShrink: 0},
});
