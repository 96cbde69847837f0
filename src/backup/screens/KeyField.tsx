/*
 * Takes the recovery key for restoring and for FormerKey alike, with autocorrection off, since it
 * could change characters.
 */
import {Field} from '#/ui/kit/Field';

export function KeyField({value, onChange}: {value: string; onChange: (typed: string) => void}) {
  return (
    <Field
      label="Ключ восстановления"
      placeholder="XXXX-XXXX-XXXX-XXXX-XXXX-XXXX"
      autoCorrect={false}
      value={value}
      onChangeText={onChange}
    />
  );
}
