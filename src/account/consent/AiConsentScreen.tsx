/*
 * Shows the consent text for AI recognition and records the user's agreement. What `hasAiConsent`
 * returns picks the lower part: a tick with a button while there is no consent, otherwise a line
 * on where to withdraw it. Ticking enables the button, and its press stores the consent and starts
 * the queue. The last button leaves without storing anything.
 */
import {useState} from 'react';
import {appDb, seedDeps} from '#/db/app-db';
import {AI_CONSENT_URL} from '#/domain';
import {
  AI_CONSENT_TEXT,
  AI_CONSENT_VERSION,
  giveAiConsent,
  hasAiConsent,
} from '#/server/identity/ai-consent';
import {PROFILE_TITLE} from '#/server/identity/account-texts';
import {runQueue} from '#/server/queue/queue-runner';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useSave} from '#/ui/hooks/useSave';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Screen} from '#/ui/kit/Screen';
import {Body, Muted, Title} from '#/ui/kit/Text';
import {TextLink} from '#/ui/kit/TextLink';
import {TickRow} from '#/ui/kit/TickRow';
import {leave} from '#/ui/navigation/leave';
import {openPage} from '#/ui/navigation/open-page';
import {CONSENT_CARD_TITLE} from './AiConsentRow';

const AGREEMENT = 'Даю согласие на распознавание';
/**
 * Only for display: the leading scheme is cut, while the link opens the full `AI_CONSENT_URL`.
 */
const SHOWN_ADDRESS = AI_CONSENT_URL.replace(/^https?:\/\//, '');

export function AiConsentScreen() {
  const [given] = useDbQuery(() => hasAiConsent(appDb));
  // The tick is never stored, so it alone gives no consent, and a newly mounted screen starts
  // without it.
  const [checked, setChecked] = useState(false);
  // The consent is stored before the queue starts, so that the run can find it. The run is not
  // awaited: saving ends without waiting for the queue.
  const give = useSave(() => {
    giveAiConsent(appDb, seedDeps);
    void runQueue();
  });
  return (
    <Screen>
      <Card>
        <Title>Согласие на распознавание</Title>
        <Muted>
          Голос, фото чеков и документов разбирает модель искусственного интеллекта. Для этого нужно
          ваше согласие.
        </Muted>
        <Body>{AI_CONSENT_TEXT}</Body>
        <TextLink
          title={`Документ целиком (версия ${AI_CONSENT_VERSION}) - ${SHOWN_ADDRESS}`}
          onPress={() => openPage(AI_CONSENT_URL)}
        />
        {given ? (
          <Muted>{`Согласие уже дано. Отозвать - «Ещё → ${PROFILE_TITLE} → ${CONSENT_CARD_TITLE}».`}</Muted>
        ) : (
          <>
            <TickRow on={checked} label={AGREEMENT} onPress={() => setChecked(!checked)}>
              <Body>{AGREEMENT}</Body>
            </TickRow>
            <Button title="Продолжить" disabled={!checked} onPress={() => give()} />
          </>
        )}
        <Button
          title={given ? 'Назад' : 'Не сейчас - ввожу вручную'}
          kind="secondary"
          onPress={() => leave('/')}
        />
      </Card>
    </Screen>
  );
}
