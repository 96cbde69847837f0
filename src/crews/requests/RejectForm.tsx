import {useState} from 'react';
import {Button} from '#/ui/kit/Button';
import {Field} from '#/ui/kit/Field';
import {useLossQuestion} from '#/widgets/forms/useLossQuestion';

type RejectFormProps = {busy: boolean; onReject: (reason: string) => void; onClose: () => void};

export function RejectForm({busy, onReject, onClose}: RejectFormProps) {
  const [reason, setReason] = useState('');
  useLossQuestion(reason.trim() !== '');
  return (
    <>
      <Field label="Причина (бригада её увидит)" value={reason} onChangeText={setReason} />
      <Button
        title="Отклонить"
        kind="danger"
        disabled={busy || !reason.trim()}
        onPress={() => onReject(reason.trim())}
      />
      <Button title="Отмена" kind="secondary" disabled={busy} onPress={onClose} />
    </>
  );
}
