import {useState} from 'react';
import {isTyped} from '#/ui/forms/typed';
import {useEarlierInput, useUnfinishedForm} from './useUnfinishedForm';

/** The fields of a form, whatever it stands on. */
export interface FormFields<Fields> {
  fields: Fields;
  change: (edit: (old: Fields) => Fields) => void;
  enter: (entered: Partial<Fields>) => void;
}

/** The fields of a form that stands on nothing in the books. Leaving it asks once something was typed. */
export function useNewForm<Fields extends object>(start: () => Fields): FormFields<Fields> {
  const [opened] = useState(start);
  const earlier = useEarlierInput<Fields>();
  const [fields, setFields] = useState(earlier ?? opened);
  useUnfinishedForm(isTyped(opened, fields) ? fields : null, earlier && (() => setFields(opened)));
  const enter = (entered: Partial<Fields>) => setFields(old => ({...old, ...entered}));
  return {fields, change: setFields, enter};
}
