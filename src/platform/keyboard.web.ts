import type {KeyboardEvent, MouseEvent} from 'react';

/** A browser lays out the page for its keyboard itself. */
export function watchKeyboard(): () => void {
  return () => {};
}

/** For a button that works on the focused field: a browser would move the focus to the button. */
export const keepsFocus = {
  onMouseDown: (event: MouseEvent) => event.preventDefault(),
};

/** The given keys, by their names, act on the focused control. */
export function onKeys(actions: Record<string, () => void>): object {
  return {
    onKeyDown: (event: KeyboardEvent) => {
      const action = actions[event.key];
      if (!action) return;
      event.preventDefault();
      action();
    },
  };
}
