import {router} from 'expo-router';
import {useState} from 'react';
import {appDb, seedDeps} from '#/db/app-db';
import {sharedSessionClient} from '#/server/clients';
import {failureReason} from '#/sync/pass/failures';
import {normalizeInviteCode, typedInviteCode} from '#/team/crews/codes';
import {requestMemberSync} from '#/team/hosts/team-sync';
import {refreshMemberObjects} from '#/team/member/pass/refresh-objects';
import {useBusy} from '#/ui/hooks/useBusy';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Field} from '#/ui/kit/Field';
import {Body, Muted, Title} from '#/ui/kit/Text';
import {useWorkspace} from '#/ui/workspace/context';

/** Gives the number of objects that the member now has in all his crews. */
async function joinCrew(code: string): Promise<number> {
  const {team} = sharedSessionClient();
  await team.join(code);
  const objects = await refreshMemberObjects(appDb, team, () => seedDeps.now());
  requestMemberSync();
  return objects;
}

type MemberJoinProps = {initialCode?: string; onCodeChange?: (code: string) => void};

export function MemberJoin({initialCode = '', onCodeChange}: MemberJoinProps) {
  const {account} = useWorkspace();
  const [code, setCode] = useState(initialCode);
  const [result, setResult] = useState<{text: string; failed?: boolean} | null>(null);
  const [busy, run] = useBusy();

  const enter = (text: string) => {
    setCode(text);
    onCodeChange?.(text);
  };
  const join = async () => {
    setResult(null);
    try {
      const objects = await joinCrew(code);
      enter('');
      setResult({text: `Приглашение принято. Объектов: ${objects}. Они во вкладке «Объекты».`});
    } catch (error) {
      setResult({text: failureReason(error), failed: true});
    }
  };

  return (
    <Card>
      <Title>Присоединиться к бригаде</Title>
      <Muted>
        Войдите в свой аккаунт и введите код от владельца. Будут видны только его объекты для вас:
        работы и материалы, без денег владельца.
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
      <Button
        title="Присоединиться"
        disabled={busy || !normalizeInviteCode(code)}
        onPress={() => run(join)}
      />
      {account === null && (
        <Button title="Войти в аккаунт" kind="secondary" onPress={() => router.push('/account')} />
      )}
      {result && <Body danger={result.failed}>{result.text}</Body>}
    </Card>
  );
}
