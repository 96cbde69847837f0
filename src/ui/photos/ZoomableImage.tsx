/*
 * Shows one image in a box and lets the user pinch, drag and double-tap it. Each gesture computes
 * the next view from the current one and passes it to `show`, which keeps it for the next event,
 * draws it and reports when the image becomes zoomed or whole. The image's own size sets how it
 * fits the box; when that or the box changes, the current view is brought back within its bounds.
 */
import {useCallback, useEffect, useMemo, useRef, useState} from 'react';
import {Image, StyleSheet, View} from 'react-native';
import {Gesture, GestureDetector} from 'react-native-gesture-handler';
import Animated, {useAnimatedStyle, useSharedValue} from 'react-native-reanimated';
import {useDisplayUri} from '#/platform/display-uri';
import type {Size, View as ImageView} from './zoom';
import {decoding, DOUBLE_TAP_ZOOM, fitSize, IDENTITY, isZoomed, panBy, zoomAt} from './zoom';

type ZoomableImageProps = {
  uri: string;
  /** The area the image is shown in. */
  box: Size;
  /** Called when the image leaves or returns to its whole size. */
  onZoomChange: (zoomed: boolean) => void;
};

/**
 * Null until the size is known, and again as soon as the address changes. The cleanup clears
 * `shown`, so a late answer for a former address is dropped.
 */
function useNaturalSize(address: string | undefined): Size | null {
  const [natural, setNatural] = useState<Size | null>(null);
  useEffect(() => {
    let shown = true;
    setNatural(null);
    if (address) {
      Image.getSize(
        address,
        (width, height) => shown && setNatural({width, height}),
        // Without its size the image fills the box.
        () => {},
      );
    }
    return () => {
      shown = false;
    };
  }, [address]);
  return natural;
}

export function ZoomableImage({uri, box, onZoomChange}: ZoomableImageProps) {
  const address = useDisplayUri(uri);
  const natural = useNaturalSize(address);
  const {width, height} = box;
  // Built from the two numbers, because the caller may pass a new `box` object at each drawing,
  // and a new `fit` would rebuild the gestures.
  const fit = useMemo(() => fitSize(natural, {width, height}), [natural, width, height]);

  // Read by the gesture callbacks. A ref changes at once, so several events between two drawings
  // add up.
  const view = useRef<ImageView>(IDENTITY);
  const drawn = useSharedValue<ImageView>(IDENTITY);
  const [zoomed, setZoomed] = useState(false);
  const show = useCallback(
    (next: ImageView) => {
      // Compared before the ref is overwritten. State is set just on a flip, so a running pinch
      // moves the image without drawing the component again.
      const flips = isZoomed(next) !== isZoomed(view.current);
      view.current = next;
      drawn.value = next;
      if (!flips) return;
      setZoomed(isZoomed(next));
      onZoomChange(isZoomed(next));
    },
    [drawn, onZoomChange],
  );
  // The size may arrive, or the phone turn, while the image is zoomed.
  useEffect(
    () => show(panBy(view.current, 0, 0, fit, {width, height})),
    [show, fit, width, height],
  );

  const gestures = useMemo(() => {
    const area = {width, height};
    const pinch = Gesture.Pinch()
      .runOnJS(true)
      .onChange(({scaleChange, focalX, focalY}) =>
        show(zoomAt(view.current, scaleChange, focalX, focalY, fit, area)),
      );
    // Off while the image is whole, which leaves the drag to the list that turns the pages.
    const pan = Gesture.Pan()
      .runOnJS(true)
      .enabled(zoomed)
      .maxPointers(2)
      .onChange(({changeX, changeY}) => show(panBy(view.current, changeX, changeY, fit, area)));
    const doubleTap = Gesture.Tap()
      .runOnJS(true)
      .numberOfTaps(2)
      .maxDistance(10)
      .onEnd(({x, y}, completed) => {
        // A second double tap goes back to the whole image. From the whole image in a box 400
        // wide, a tap at x = 300 is 100 right of the centre and gives the offset 100 - 100 * 2.5 =
        // -150.
        if (!completed) return;
        show(
          isZoomed(view.current) ? IDENTITY : zoomAt(IDENTITY, DOUBLE_TAP_ZOOM, x, y, fit, area),
        );
      });
    return Gesture.Simultaneous(pinch, pan, doubleTap);
  }, [show, fit, width, height, zoomed]);

  // The offset stands before the scale, so it is in points of the box and isn't multiplied by the
  // zoom.
  const placed = useAnimatedStyle(() => ({
    transform: [
      {translateX: drawn.value.x},
      {translateY: drawn.value.y},
      {scale: drawn.value.scale},
    ],
  }));
  return (
    // A browser turns the pages itself as long as the whole image is shown.
    <GestureDetector gesture={gestures} touchAction={zoomed ? 'none' : 'pan-x'}>
      <View style={[styles.frame, box]}>
        <Animated.Image
          source={{uri: address}}
          resizeMode="contain"
          {...decoding(natural)}
          aria-label="Фото"
          style={[fit, placed]}
        />
      </View>
    </GestureDetector>
  );
}

/**
 * Centring makes the offset 0 mean the middle of the box, as the zoom arithmetic expects.
 */
const styles = StyleSheet.create({
  frame: {alignItems: 'center', justifyContent: 'center', overflow: 'hidden'},
});
