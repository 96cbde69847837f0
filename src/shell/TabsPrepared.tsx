import type {BottomTabBarProps} from 'expo-router/js-tabs';
import {useEffect} from 'react';
import {whenIdle} from '#/platform/idle';

const TABS = ['output', 'objects', 'warehouse'] as const;
/** The first screen and the first tap go first. */
const START_MS = 1000;
const LONGEST_WAIT_MS = 5000;

type TabsPreparedProps = {
  /** The tabs' own: the router would put a second set of tabs under a screen that lies over them. */
  navigation: Pick<BottomTabBarProps['navigation'], 'preload'>;
};

/** Opens the tabs with long lists out of sight, one at a time, so that changing to them is instant. */
export function TabsPrepared({navigation}: TabsPreparedProps) {
  useEffect(() => {
    let callOff = () => {};
    const prepare = ([next, ...rest]: readonly string[]) => {
      if (!next) return;
      callOff = whenIdle(() => {
        navigation.preload(next);
        prepare(rest);
      }, LONGEST_WAIT_MS);
    };
    const timer = setTimeout(() => prepare(TABS), START_MS);
    return () => {
      clearTimeout(timer);
      callOff();
    };
  }, [navigation]);
  return null;
}
