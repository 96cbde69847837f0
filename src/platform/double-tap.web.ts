import {useLayoutEffect} from 'react';

/** A browser counts the clicks itself, so a quick answer elsewhere in the layer still gets through. */
function dropSecondClick(event: MouseEvent): void {
  if (event.detail > 1) event.stopPropagation();
}

/** Up while something has just been shown; `shown` names it where the same component shows the next. */
export function useDoubleTapShield(shown?: string): object {
  useLayoutEffect(() => {
    const lower = () => document.removeEventListener('click', dropSecondClick, true);
    document.addEventListener('click', dropSecondClick, true);
    const timer = setTimeout(lower, 350);
    return () => {
      clearTimeout(timer);
      lower();
    };
  }, [shown]);
  return {};
}
