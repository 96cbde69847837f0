import type {PointerEvent} from 'react';

/** How far, in points, the mouse may slip within a click. */
const SLIP = 12;

type Drag = {onMove?: (shift: number) => void; onEnd?: (shift: number) => void};

/** A browser ends a drag with a click on what it began on: that click is dropped. */
function followDrag(down: PointerEvent, {onMove, onEnd}: Drag = {}): void {
  if (down.pointerType !== 'mouse' || down.button !== 0) return;
  const following = new AbortController();
  const options = {capture: true, signal: following.signal};
  let isDrag = false;
  const move = ({buttons, clientX, clientY}: MouseEvent) => {
    if (buttons === 0) return;
    isDrag ||= Math.hypot(clientX - down.clientX, clientY - down.clientY) > SLIP;
    if (isDrag) onMove?.(clientX - down.clientX);
  };
  const click = (event: MouseEvent) => {
    following.abort();
    // A click without a count comes from the keyboard.
    if (!isDrag || event.detail === 0) return;
    event.stopPropagation();
    event.preventDefault();
  };
  addEventListener('pointermove', move, options);
  addEventListener('pointerup', ({clientX}) => isDrag && onEnd?.(clientX - down.clientX), options);
  addEventListener('click', click, options);
  addEventListener('dragstart', event => event.preventDefault(), options);
  addEventListener('pointerdown', () => following.abort(), options);
}

function dragStrip(down: PointerEvent<HTMLElement>): void {
  const strip = down.currentTarget;
  const isOnScrollBar = down.clientY > strip.getBoundingClientRect().top + strip.clientHeight;
  if (isOnScrollBar || strip.scrollWidth <= strip.clientWidth) return;
  const start = strip.scrollLeft;
  if (getComputedStyle(strip).scrollSnapType === 'none') {
    followDrag(down, {onMove: shift => (strip.scrollLeft = start - shift)});
  } else {
    // Pages can't stand half turned.
    followDrag(down, {onEnd: shift => (strip.scrollLeft = start - pageTurn(shift, strip))});
  }
}

function pageTurn(shift: number, {clientWidth}: HTMLElement): number {
  return Math.abs(shift) > clientWidth / 8 ? Math.sign(shift) * clientWidth : 0;
}

/** For what is swiped: a swipe with the mouse must not press what lies under it. */
export const swipesWithoutPress = {onPointerDown: (down: PointerEvent) => followDrag(down)};

/** For what scrolls sideways, which a wheel doesn't: a mouse drags it, or its scroll bar. */
export const scrollsSideways = {
  showsHorizontalScrollIndicator: matchMedia('(pointer: fine)').matches,
  onPointerDown: dragStrip,
};
