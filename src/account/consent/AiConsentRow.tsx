/*
 * Shows whether consent to recognition was given and offers the matching step: revoking it after a
 * warning, or going to the consent screen. The state is read from the local database through
 * useDbQuery and not kept here.
 */
import {router} from 'expo-router';
import {appDb, seedDeps} from '#/db/app-db';
import {hasAiConsent, revokeAiConsent} from '#/server/identity/ai-consent';
import {runQueue} from '#/server/queue/queue-runner';
import {askBeforeLoss} from '#/ui/dialogs/ask-before-loss';
import {attempt} from '#/ui/errors/show-error';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Button} from '#/ui/kit/Button';
import {Row} from '#/ui/kit/Row';

/** Over this row on the profile screen; the consent screen sends the user there. */
export const CONSENT_CARD_TITLE = 'Распознавание';

export function AiConsentRow() {
  const [given] = useDbQuery(() => hasAiConsent(appDb));
  const revoke = () => {
    // The queue is started just when attempt reports success, so a revocation that failed doesn't
    // set it going. Nothing waits for the run to end.
    if (attempt(() => revokeAiConsent(appDb, seedDeps))) void runQueue();
  };
  // Giving consent leads to another screen, while revoking happens here, so the warning stands
  // between the button and the change.
  const askToRevoke = () =>
    askBeforeLoss(
      'Отозвать согласие на распознавание?',
      'Голос, фото и документы перестанут отправляться модели ИИ. Ручной ввод, склад, деньги и отчёты работают как раньше; записи, сделанные без согласия, подождут его.',
      'Отозвать',
      revoke,
    );
  return (
    <>
      <Row label="Распознавание (ИИ)" value={given ? 'согласие дано' : 'нет согласия'} />
      {given ? (
        <Button title="Отозвать" kind="danger" onPress={askToRevoke} />
      ) : (
        <Button
          title="Согласие на распознавание"
          kind="secondary"
          onPress={() => router.push('/ai-consent')}
        />
      )}
    </>
  );
}
