/*
 * Takes an invite code, joins the crew and then leads to what was opened. The typed text passes
 * through typedInviteCode on its way in, and the button to join waits until normalizeInviteCode
 * accepts it. A user who isn't signed in gets a way to the account in place of that button. After
 * joining, the form either navigates away or, where that isn't possible, tells the result below
 * its buttons.
 */
import {router} from 'expo-router';
import {useState} from 'react';
import {appDb} from '#/db/app-db';
import {isSignedIn} from '#/server/identity/account-store';
import {failureReason} from '#/sync/pass/failures';
import {normalizeInviteCode, typedInviteCode} from '#/team/crews/codes';
import {useBusy} from '#/ui/hooks/useBusy';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Field} from '#/ui/kit/Field';
import {Body, Muted, Title} from '#/ui/kit/Text';
import {openOverTabs} from '#/ui/navigation/over-tabs';
import {useInFront} from '#/ui/navigation/useInFront';
import type {Joined} from './join-crew';
import {joinCrew} from './join-crew';

/** To the object, where there is one to choose; false when none is open to him yet. */
function openJoined({count, opened}: Joined): boolean {
  // The opened ones are new since joining, while count covers all his crews. With count 5 and one
  // opened, that object is shown; with count 5 and none or three opened, the list is. Count 0
  // leaves him on the form, where a message explains the wait.
  const [id] = opened;
  if (count === 0) return false;
  if (id && opened.length === 1) openOverTabs({pathname: '/object/[id]', params: {id}});
  else router.dismissTo('/objects');
  return true;
}

const JOINED = 'Объекты бригады - во вкладке «Объекты».';
const NONE_OPEN = 'Объект появится во вкладке «Объекты», когда заказчик откроет его вам.';

/**
 * The parent may keep a copy of the code by listening to onCodeChange, but can't change the text
 * through initialCode afterwards.
 */
type MemberJoinProps = {initialCode?: string; onCodeChange?: (code: string) => void};

export function MemberJoin({initialCode = '', onCodeChange}: MemberJoinProps) {
  const [signedIn] = useDbQuery(() => isSignedIn(appDb));
  const isInFront = useInFront();
  // Read only at mounting. JoinScreen therefore keys the form by its code, so another code makes a
  // new form.
  const [code, setCode] = useState(initialCode);
  const [result, setResult] = useState<{text: string; failed?: boolean} | null>(null);
  const [busy, run] = useBusy();

  // Typing and clearing both go through here, so the parent's copy doesn't fall behind the field.
  const enter = (text: string) => {
    setCode(text);
    onCodeChange?.(text);
  };
  const join = async () => {
    // The message of an earlier try goes first, so an old failure doesn't stand there while the
    // new try runs.
    setResult(null);
    try {
      const joined = await joinCrew(code);
      // Cleared only after success, as the code has done its work. A failure skips this line and
      // leaves the code in the field for another try.
      enter('');
      // Joining takes time, and the user may have opened another screen meanwhile. Then nothing is
      // opened over it, and the result waits here as text.
      if (isInFront() && openJoined(joined)) return;
      setResult({text: `Приглашение принято. ${joined.count ? JOINED : NONE_OPEN}`});
    } catch (error) {
      // joinCrew swallows a failed refresh of the objects, so that one doesn't arrive here: it
      // counts as 0 and gives the message about waiting.
      setResult({text: failureReason(error), failed: true});
    }
  };

  return (
    <Card>
      <Title>Присоединиться к бригаде</Title>
      <Muted>
        {signedIn
          ? 'Будут видны только объекты, которые владелец вам откроет: работы и материалы, без его денег.'
          : 'Владелец узнаёт вас по номеру: войдите, и вернётесь сюда с этим кодом.'}
      </Muted>
      <Field
        label="Код приглашения"
        placeholder="ABCDEF-GH2345"
        autoCorrect={false}
        value={code}
        onChangeText={typed => enter(typedInviteCode(typed))}
      />
      <Button
        title="Сканировать QR"
        kind="secondary"
        icon="qr-code"
        disabled={busy}
        onPress={() => router.push({pathname: '/scan-code', params: {mode: 'join'}})}
      />
      {signedIn ? (
        <Button
          title="Присоединиться"
          disabled={busy || !normalizeInviteCode(code)}
          onPress={() => run(join)}
        />
      ) : (
        <Button
          title="Войти в аккаунт"
          onPress={() => router.push({pathname: '/account', params: {back: '1'}})}
        />
      )}
      {result && <Body danger={result.failed}>{result.text}</Body>}
    </Card>
  );
}
