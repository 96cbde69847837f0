/** How far, in points, a swipe goes to change the tab. */
export const MIN_SHIFT = 70;
/** How fast, in points a second, a shorter swipe ends to change it too. */
export const FLICK = 600;

/** Which way a finished swipe leads: 1 to the next tab, −1 to the previous one, 0 nowhere. */
export function swipeStep(translationX: number, velocityX: number): -1 | 0 | 1 {
  if (translationX <= -MIN_SHIFT || velocityX <= -FLICK) return 1;
  if (translationX >= MIN_SHIFT || velocityX >= FLICK) return -1;
  return 0;
}
