import type {RefObject} from 'react';
import {createContext, useContext} from 'react';
import type {TextInputProps} from 'react-native';
import {TextInput} from 'react-native';
import {figureNamed, joinScreens} from './named-figure';

interface Scrolling {
  scrollTo: (to: {y: number; animated: boolean}) => void;
}

/** The inputs of one screen: in view above the keyboard, and in the order Enter walks them. */
export class ScreenFields {
  private readonly inputs = new Map<TextInput, RefObject<TextInputProps>>();
  private scrollView: Scrolling | null = null;
  private offset = 0;
  /** Where the keyboard begins; none while there is no keyboard. */
  private visibleBottom: number | null = null;

  readonly attach = (scrollView: Scrolling | null): void => {
    this.scrollView = scrollView;
  };

  scrolled(offset: number): void {
    this.offset = offset;
  }

  scrollTo(y: number): void {
    this.scrollView?.scrollTo({y, animated: true});
  }

  /** Gives the way to call the pending check off. */
  keyboardMoved(visibleBottom: number | null): () => void {
    this.visibleBottom = visibleBottom;
    const timer = setTimeout(this.showFocused, 50);
    return () => clearTimeout(timer);
  }

  readonly reveal = (): void => {
    setTimeout(this.showFocused, 300);
  };

  /** A question may lead here until the screen closes, for which it gives the way. */
  opened(): () => void {
    return joinScreens(question => {
      const fields = Array.from(this.inputs, ([input, {current}]) => ({...current, input}));
      const named = figureNamed(question, fields);
      // Its dialog gives the focus back first.
      setTimeout(() => named?.input.focus(), 300);
      return named !== undefined;
    });
  }

  join(input: TextInput, props: RefObject<TextInputProps>): () => void {
    this.inputs.set(input, props);
    return () => this.inputs.delete(input);
  }

  /** Fields come and go while a form is filled in, so their order is read off the screen. */
  async leave(input: TextInput): Promise<void> {
    const places = await Promise.all([...this.inputs.keys()].map(placeOf));
    places.sort((a, b) => a.y - b.y || a.x - b.x);
    const next = places[places.findIndex(place => place.input === input) + 1];
    if (next && this.inputs.has(input)) next.input.focus();
    else input.blur();
  }

  private readonly showFocused = (): void => {
    const {visibleBottom} = this;
    if (visibleBottom === null) return;
    // The screens underneath hear of the keyboard too, and must keep their place.
    const focused: unknown = TextInput.State.currentlyFocusedInput();
    const own = [...this.inputs.keys()].find(input => input === focused);
    own?.measureInWindow((_x, y, _width, height) => {
      const overlap = y + height - visibleBottom;
      if (overlap > 0) this.scrollView?.scrollTo({y: this.offset + overlap, animated: true});
    });
  };
}

function placeOf(input: TextInput): Promise<{input: TextInput; x: number; y: number}> {
  return new Promise(resolve => input.measureInWindow((x, y) => resolve({input, x, y})));
}

/** Null outside a `Screen`: there is nothing to scroll and no next field. */
export const ScreenFieldsContext = createContext<ScreenFields | null>(null);

function nothingToReveal() {}

export function useReveal(): () => void {
  return useContext(ScreenFieldsContext)?.reveal ?? nothingToReveal;
}
