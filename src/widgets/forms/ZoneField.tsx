import {NOTE_MAX} from '#/ledger/output/outputs';
import {Field} from '#/ui/kit/Field';

type ZoneFieldProps = {value: string; onChange: (zone: string) => void};

/** Where the work was done: its report can be split by that. */
export function ZoneField({value, onChange}: ZoneFieldProps) {
  return (
    <Field
      label="Зона / место - попадёт в отчёт"
      placeholder="2-й этаж, подъезд 3…"
      value={value}
      onChangeText={onChange}
      maxLength={NOTE_MAX}
    />
  );
}
