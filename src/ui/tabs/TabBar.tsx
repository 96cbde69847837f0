/*
 * Draws the bar of tabs from the navigator's state: one button per route, with the icon and title
 * from the route's options. A press is first announced as an event, and the tab changes only if no
 * listener prevented it.
 */
import type {BottomTabBarProps} from 'expo-router/tabs';
import {StyleSheet, View} from 'react-native';
import {useSafeAreaInsets} from 'react-native-safe-area-context';
import {useColumnWidth} from '#/ui/kit/Column';
import {FittedText} from '#/ui/kit/FittedText';
import {Pressable} from '#/ui/kit/Pressable';
import {tapSelect, type, useIsLight, usePalette} from '#/ui/theme';

type TabBarProps = Pick<BottomTabBarProps, 'state' | 'descriptors' | 'navigation'>;

/** The largest font, beside the app's width, in which five labels keep apart. */
const LABEL_SHARE = 1 / 29;

/** Floats over the tab scenes; touches beside it reach the screen below. */
export function TabBar({state, descriptors, navigation}: TabBarProps) {
  const palette = usePalette();
  const isLight = useIsLight();
  const {bottom} = useSafeAreaInsets();
  // The share takes over below a width of 333.5, where 333.5 / 29 = 11.5, the chip size at the
  // default text size. At 290 wide the label is at most 10, however large the user's text is.
  const fontSize = Math.min(type.chip.fontSize, useColumnWidth() * LABEL_SHARE);
  // 'F2' is appended as the alpha, about 95%, so both colours must be written as six hex digits.
  // The bar keeps 10 points from the lower edge where the device has no inset.
  return (
    <View
      role="tablist"
      style={[
        styles.bar,
        {
          bottom: Math.max(bottom, 10),
          backgroundColor: (isLight ? palette.surface : palette.bg) + 'F2',
          borderColor: palette.line,
        },
      ]}
    >
      {state.routes.map((route, index) => {
        const selected = index === state.index;
        // A route without a descriptor or title still gets a button, labelled with its name.
        const {title, tabBarIcon} = descriptors[route.key]?.options ?? {};
        const label = title ?? route.name;
        const color = selected ? palette.ink : palette.inkMuted;
        // The tick and the event come for the selected tab as well, so a listener can react to a
        // repeated press; navigating is skipped there.
        const press = () => {
          tapSelect();
          const event = navigation.emit({
            type: 'tabPress',
            target: route.key,
            canPreventDefault: true,
          });
          if (!selected && !event.defaultPrevented) navigation.navigate(route.name, route.params);
        };
        return (
          <Pressable
            key={route.key}
            role="tab"
            aria-label={label}
            aria-selected={selected}
            onPress={press}
            onLongPress={() => navigation.emit({type: 'tabLongPress', target: route.key})}
            style={[
              styles.tab,
              selected && {backgroundColor: isLight ? palette.line : palette.surface2},
            ]}
          >
            {tabBarIcon?.({focused: selected, color, size: 24})}
            <FittedText style={[type.chip, styles.label, {color, fontSize}]}>{label}</FittedText>
          </Pressable>
        );
      })}
    </View>
  );
}

/**
 * 64 less twice the padding leaves the tabs about 54 points, still above the least height for
 * touch. With the 10 below it the bar takes 74 of the 100 points that TAB_BAR_SPACE keeps free.
 */
const styles = StyleSheet.create({
  bar: {
    position: 'absolute',
    left: 12,
    right: 12,
    height: 64,
    flexDirection: 'row',
    gap: 2,
    padding: 5,
    borderWidth: StyleSheet.hairlineWidth,
    borderRadius: 30,
    boxShadow: '0 4px 16px rgba(0,0,0,0.18)',
  },
  tab: {
    flex: 1,
    alignItems: 'center',
    justifyContent: 'center',
    paddingHorizontal: 3,
    borderRadius: 24,
  },
  label: {width: '100%', textAlign: 'center'},
});
