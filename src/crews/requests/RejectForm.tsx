/*
 * Asks for the reason of a rejection, whose text lives in the remark passed in, so it is the
 * remark's close that ends the form.
 */
import {Button} from '#/ui/kit/Button';
import {Field} from '#/ui/kit/Field';
import type {Remark} from '#/widgets/forms/useRemarks';

type RejectFormProps = {busy: boolean; reason: Remark; onReject: (reason: string) => void};

export function RejectForm({busy, reason, onReject}: RejectFormProps) {
  const {text, write, close} = reason;
  // Spaces alone count as nothing typed, so onReject gets a trimmed reason that is not empty.
  const typed = text?.trim() ?? '';
  return (
    <>
      <Field label="Причина (бригада её увидит)" value={text ?? ''} onChangeText={write} />
      <Button
        title="Отклонить"
        kind="danger"
        disabled={busy || !typed}
        onPress={() => onReject(typed)}
      />
      <Button title="Отмена" kind="secondary" disabled={busy} onPress={close} />
    </>
  );
}
