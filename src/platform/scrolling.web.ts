import type {ViewStyle} from 'react-native';
import type {WheelEvent} from 'react';

/** A focused control scrolls clear of what floats over the screen's end. */
export const keepsFocusAbove = (floating: number) => ({scrollPaddingBottom: floating}) as ViewStyle;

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
