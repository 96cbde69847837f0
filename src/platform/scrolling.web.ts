import type {FlatList, View, ViewStyle} from 'react-native';
import type {WheelEvent} from 'react';

/** A focused control scrolls clear of what floats over the screen's end. */
export const keepsFocusAbove = (floating: number) => ({scrollPaddingBottom: floating}) as ViewStyle;

/** A focused button comes back into view when a dialog closes, and takes the screen along. */
export function dropFocus(): void {
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
}

/** A browser doesn't tell a list that a row has moved, only that one has another height. */
export function bringToTop(list: FlatList | null, row: View | undefined, margin: number): void {
  if (!list || !row) return;
  const scrolled = list.getScrollableNode() as HTMLElement;
  const top = (element: Element) => element.getBoundingClientRect().top;
  scrolled.scrollTop += top(row as unknown as Element) - top(scrolled) - margin;
}

function scrollsDown(element: Element): boolean {
  const {overflowY} = getComputedStyle(element);
  return /auto|scroll/.test(overflowY) && element.scrollHeight > element.clientHeight;
}

/** For the ground around the app: a wheel over it turns the screen in the middle. */
export const wheelsMiddle = {
  onWheel({target, currentTarget, deltaY}: WheelEvent<HTMLElement>) {
    if (target !== currentTarget) return;
    const {width, height} = currentTarget.getBoundingClientRect();
    let element = document.elementFromPoint(width / 2, height / 2);
    while (element && !scrollsDown(element)) element = element.parentElement;
    element?.scrollBy({top: deltaY});
  },
};
