import {useCallback, useState} from 'react';
import {formatDate, maskRuDate, parseRuDate} from '#/domain';

/** A date while it is typed or picked. */
export interface DateState {
  /** What the field shows: ДД.ММ.ГГГГ or a part of it. */
  text: string;
  /** Takes what was typed and puts the points in. */
  setText: (typed: string) => void;
  /** The day that the text names; null while it names none. */
  iso: string | null;
}

/** The date field of a form that keeps what was typed among its other fields. */
export function dateState(text: string, change: (text: string) => void): DateState {
  return {text, setText: typed => change(maskRuDate(typed)), iso: parseRuDate(text)};
}

/** The state of a date field; its first date is taken once. */
export function useRuDate(iso: string): DateState {
  return useOptionalRuDate(iso);
}

/** An empty field and a wrong date both give no `iso`: callers tell them apart by `text`. */
export function useOptionalRuDate(iso: string | null): DateState {
  const [text, setText] = useState(() => (iso ? formatDate(iso) : ''));
  const setTyped = useCallback((typed: string) => setText(maskRuDate(typed)), []);
  return {text, setText: setTyped, iso: parseRuDate(text)};
}
