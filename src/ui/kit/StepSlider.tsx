/*
 * Draws a slider with a fixed number of positions, moved by touch, arrow keys or a screen reader's
 * actions. All three go to one `SliderDrag`, which reports a new index through `onChange`. The
 * owner keeps the index and passes it back, and the line, ticks and thumb are drawn from that
 * prop, so an owner that ignores `onChange` leaves the thumb where it was.
 */
import {useEffect, useState} from 'react';
import {StyleSheet, Text, View} from 'react-native';
import {onKeys} from '#/platform/keyboard';
import {spacing, tapSelect, type, usePalette} from '#/ui/theme';
import {SliderDrag} from './slider-drag';

type StepSliderProps = {
  /** What the slider sets, for screen readers. */
  name: string;
  /** How many positions there are; stays the same, as does `onChange`. */
  steps: number;
  index: number;
  onChange: (index: number) => void;
  /** The current value in words. */
  label: string;
};

export function StepSlider({name, steps, index, onChange, label}: StepSliderProps) {
  const palette = usePalette();
  // Zero until the first layout, so until then the ticks and the thumb all sit at the left end.
  const [width, setWidth] = useState(0);
  // Built once, with the `steps` and `onChange` of the first render. Later values of either would
  // not reach it, which is why both must stay the same.
  const [drag] = useState(
    () =>
      new SliderDrag(steps, index, next => {
        tapSelect();
        onChange(next);
      }),
  );
  // Tells the drag of the owner's index, including one changed from outside, so the next step
  // counts from what is shown.
  useEffect(() => drag.given(index), [drag, index]);

  const up = () => drag.by(1);
  const down = () => drag.by(-1);
  // The first step lies at 0 and the last at the full width: with 5 steps on 200, step 3 lies at
  // 150. A single step would divide by zero, so it stays at 0.
  const positionOf = (step: number) => (steps > 1 ? (step / (steps - 1)) * width : 0);
  // The track claims a touch at once and refuses to hand it over, or a scrolling screen could take
  // the gesture away in the middle of a drag.
  return (
    <View style={styles.row}>
      <View
        role="slider"
        aria-label={name}
        aria-valuetext={label}
        aria-valuemin={0}
        aria-valuemax={steps - 1}
        aria-valuenow={index}
        accessibilityActions={[{name: 'increment'}, {name: 'decrement'}]}
        onAccessibilityAction={event =>
          event.nativeEvent.actionName === 'increment' ? up() : down()
        }
        tabIndex={0}
        {...onKeys({ArrowRight: up, ArrowUp: up, ArrowLeft: down, ArrowDown: down})}
        onLayout={event => {
          // The drag needs the width to turn a distance into steps, the state to place what is
          // drawn; both must get the same number.
          drag.measured(event.nativeEvent.layout.width);
          setWidth(event.nativeEvent.layout.width);
        }}
        onStartShouldSetResponder={() => true}
        onMoveShouldSetResponder={() => true}
        onResponderTerminationRequest={() => false}
        onResponderGrant={({nativeEvent}) => drag.start(nativeEvent.pageX, nativeEvent.locationX)}
        onResponderMove={({nativeEvent}) => drag.move(nativeEvent.pageX)}
        style={styles.touchArea}
      >
        <View style={[styles.line, {backgroundColor: palette.line}]} />
        <View style={[styles.line, {width: positionOf(index), backgroundColor: palette.bronze}]} />
        {Array.from({length: steps}, (_, step) => (
          <View
            key={step}
            style={[
              styles.tick,
              {
                left: positionOf(step) - TICK / 2,
                backgroundColor: step <= index ? palette.bronze : palette.line,
              },
            ]}
          />
        ))}
        <View
          style={[
            styles.thumb,
            {
              left: positionOf(index) - THUMB / 2,
              backgroundColor: palette.bronze,
              borderColor: palette.surface,
            },
          ]}
        />
      </View>
      <Text style={[type.bodyStrong, styles.label, {color: palette.ink}]}>{label}</Text>
    </View>
  );
}

/**
 * Each part is centred in the touch area by half the difference: the thumb's top is (44 - 22) / 2
 * = 11, the line's 20.
 */
const TOUCH_AREA = 44;
const LINE = 4;
const TICK = 4;
const THUMB = 22;

// Only the track itself is touched: a touch tells its position within the view it hits.
const drawn = {position: 'absolute', pointerEvents: 'none'} as const;

const styles = StyleSheet.create({
  row: {flexDirection: 'row', alignItems: 'center', gap: spacing.md, minHeight: 48},
  touchArea: {flex: 1, height: TOUCH_AREA},
  line: {
    ...drawn,
    top: (TOUCH_AREA - LINE) / 2,
    left: 0,
    width: '100%',
    height: LINE,
    borderRadius: LINE / 2,
  },
  tick: {
    ...drawn,
    top: (TOUCH_AREA - TICK) / 2,
    width: TICK,
    height: TICK,
    borderRadius: TICK / 2,
  },
  thumb: {
    ...drawn,
    top: (TOUCH_AREA - THUMB) / 2,
    width: THUMB,
    height: THUMB,
    borderRadius: THUMB / 2,
    borderWidth: 3,
  },
  label: {minWidth: 72, textAlign: 'right'},
});
