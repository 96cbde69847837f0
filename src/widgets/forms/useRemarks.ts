import {useState} from 'react';
import {useEarlierInput, useUnfinishedForm} from './useUnfinishedForm';

type Texts = Readonly<Record<string, string>>;

/** A word or two about a record: a reason, an answer. */
export interface Remark {
  /** Null until a button asks for it. */
  text: string | null;
  write: (text: string) => void;
  close: () => void;
}

const NAME = 'remarks';

/**
 * The remarks of a screen by what they are about. It is the screen that holds them: a row of a long list
 * goes when it is out of sight. Those that are `open` can still be sent; without a list all are.
 */
export function useRemarks(open?: readonly string[]): (about: string) => Remark {
  const earlier = useEarlierInput<Texts>(NAME);
  const [texts, setTexts] = useState(earlier ?? {});
  const textOn = (about: string) => (open && !open.includes(about) ? null : (texts[about] ?? null));
  const isTyped = Object.keys(texts).some(about => textOn(about)?.trim());
  useUnfinishedForm(isTyped ? texts : null, earlier && isTyped ? () => setTexts({}) : null, NAME);
  return about => ({
    text: textOn(about),
    write: text => setTexts(old => ({...old, [about]: text})),
    close: () => setTexts(({[about]: _closed, ...others}) => others),
  });
}
