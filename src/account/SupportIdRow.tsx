/*
 * Shows the support number with a button that copies it; a missing or empty id draws nothing. What
 * copySupportId resolves to becomes the copied flag, which picks the button's title.
 */
import {useState} from 'react';
import {setClipboardString} from '#/platform/clipboard';
import {copySupportId, SUPPORT_ID_LABEL} from '#/server/identity/account-texts';
import {Button} from '#/ui/kit/Button';
import {Row} from '#/ui/kit/Row';
import {Muted} from '#/ui/kit/Text';

export function SupportIdRow({id}: {id?: string | null}) {
  // The hook stands above the early return, so hook order holds when id arrives in a later render.
  const [copied, setCopied] = useState(false);
  if (!id) return null;
  return (
    <>
      <Row label={SUPPORT_ID_LABEL} value={id} strong />
      <Button
        title={copied ? 'Скопировано' : 'Скопировать'}
        kind="secondary"
        onPress={() => void copySupportId(id, setClipboardString).then(setCopied)}
      />
      <Muted>
        Назовите этот номер, когда пишете или звоните в поддержку - так мы быстрее найдём ваш
        аккаунт.
      </Muted>
    </>
  );
}
