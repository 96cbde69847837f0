import {useState} from 'react';

/** The fields of a form, whatever it stands on. */
export interface FormFields<Fields> {
  fields: Fields;
  change: (edit: (old: Fields) => Fields) => void;
}

/** The fields of a form that stands on nothing in the books. */
export function useNewForm<Fields extends object>(start: () => Fields): FormFields<Fields> {
  const [fields, setFields] = useState(start);
  return {fields, change: setFields};
}
