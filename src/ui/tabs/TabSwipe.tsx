import type {ParamListBase} from 'expo-router/react-navigation';
import type {BottomTabNavigationProp} from 'expo-router/tabs';
import type {ReactNode} from 'react';
import {createContext, useMemo, useRef} from 'react';
import {StyleSheet, View} from 'react-native';
import type {PanGesture} from 'react-native-gesture-handler';
import {Gesture, GestureDetector} from 'react-native-gesture-handler';
import {swipesWithoutPress} from '#/platform/mouse';
import {tapSelect} from '#/ui/theme';
import {swipeStep} from './swipe';

/** The swipe between tabs that lies over a screen, for strips that scroll sideways themselves. */
export const TabSwipeContext = createContext<PanGesture | null>(null);

type TabSwipeProps = {
  navigation: Pick<BottomTabNavigationProp<ParamListBase>, 'getState' | 'navigate'>;
  children: ReactNode;
};

/** Wraps the scene of a tab: a swipe sideways opens the neighbouring tab. */
export function TabSwipe({navigation, children}: TabSwipeProps) {
  // The gesture itself counts from where it was recognised, not from the touch.
  const touchedAt = useRef(0);
  const swipe = useMemo(
    () =>
      Gesture.Pan()
        .activeOffsetX([-24, 24])
        .failOffsetY([-14, 14])
        .runOnJS(true)
        .onBegin(({absoluteX}) => {
          touchedAt.current = absoluteX;
        })
        .onEnd(({absoluteX, velocityX}, completed) => {
          const step = completed ? swipeStep(absoluteX - touchedAt.current, velocityX) : 0;
          const {index, routes} = navigation.getState();
          const target = routes[index + step];
          if (step === 0 || !target) return;
          tapSelect();
          navigation.navigate(target.name);
        }),
    [navigation],
  );
  return (
    <TabSwipeContext value={swipe}>
      {/* Without "pan-y" a browser would not scroll the screen by touch. */}
      <GestureDetector gesture={swipe} touchAction="pan-y">
        <View style={styles.scene} {...swipesWithoutPress}>
          {children}
        </View>
      </GestureDetector>
    </TabSwipeContext>
  );
}

const styles = StyleSheet.create({
  scene: {flex: 1},
});
