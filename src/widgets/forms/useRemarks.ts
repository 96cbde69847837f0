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
 * goes when it is out of sight.
 */
export function useRemarks(): (about: string) => Remark {
  const earlier = useEarlierInput<Texts>(NAME);
  const [texts, setTexts] = useState(earlier ?? {});
  const isTyped = Object.values(texts).some(text => text.trim() !== '');
  useUnfinishedForm(isTyped ? texts : null, earlier && isTyped ? () => setTexts({}) : null, NAME);
  return about => ({
    text: texts[about] ?? null,
    write: text => setTexts(old => ({...old, [about]: text})),
    close: () => setTexts(({[about]: _closed, ...others}) => others),
  });
}
