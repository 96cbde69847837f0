/*
 * Lets a phone that has sent copies before go on under their key or start with a new one.
 * onContinued is called only after enableWithKey has resolved, so a refused key starts no sending.
 * The new key has no such callback here.
 */
import {useState} from 'react';
import {enableCloud, enableWithKey} from '#/backup/cloud/cloud-backup';
import {attempt} from '#/ui/errors/show-error';
import {useBusy} from '#/ui/hooks/useBusy';
import {Button} from '#/ui/kit/Button';
import {Muted, Title} from '#/ui/kit/Text';
import {KeyField} from './KeyField';

/** After a start over the phone may be somebody else's: only who has the key goes on under it. */
export function FormerKey({onContinued}: {onContinued: () => void}) {
  // Passed on exactly as typed; trimming serves only the check for emptiness, so three spaces
  // leave the button off.
  const [typed, setTyped] = useState('');
  const [busy, run] = useBusy();
  return (
    <>
      <Title>Копия на сервере</Title>
      <Muted>
        С этого телефона уже отправлялись копии. Введите их ключ, чтобы продолжить под ним. С новым
        ключом прежние копии останутся как есть.
      </Muted>
      <KeyField value={typed} onChange={setTyped} />
      <Button
        title="Продолжить с этим ключом"
        disabled={busy || !typed.trim()}
        onPress={() => run(() => enableWithKey(typed).then(onContinued))}
      />
      <Button
        title="Создать новый ключ"
        kind="secondary"
        disabled={busy}
        onPress={() => attempt(enableCloud)}
      />
    </>
  );
}
