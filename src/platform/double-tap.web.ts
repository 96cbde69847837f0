import {useLayoutEffect} from 'react';
import {DOUBLE_TAP_MS} from './double-tap-ms';

/** A browser counts the clicks itself, so a quick answer elsewhere in the layer still gets through. */
function dropSecondClick(event: MouseEvent): void {
  if (event.detail > 1) event.stopPropagation();
}

/** Up while something has just been shown; `shown` names it where the same component shows the next. */
export function useDoubleTapShield(shown?: string): object {
  useLayoutEffect(() => {
    const lower = () => document.removeEventListener('click', dropSecondClick, true);
    document.addEventListener('click', dropSecondClick, true);
    const timer = setTimeout(lower, DOUBLE_TAP_MS);
    return () => {
      clearTimeout(timer);
      lower();
    };
  }, [shown]);
  return {};
}
