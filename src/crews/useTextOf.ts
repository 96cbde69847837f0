import {useState} from 'react';

/** The text of a field over a value of the server: what was typed stays until the value changes. */
export function useTextOf(value: string): [text: string, setText: (text: string) => void] {
  const [field, setField] = useState({value, text: value});
  if (field.value !== value) setField({value, text: value});
  return [field.text, text => setField({value, text})];
}
