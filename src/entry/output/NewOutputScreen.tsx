import {Redirect} from 'expo-router';
import {useState} from 'react';
import {toIsoDate} from '#/domain';
import {parseTeamObjectKey} from '#/ledger/crews/object-key';
import {EmptyScreen} from '#/ui/kit/EmptyScreen';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {memberDraftRoute} from '#/widgets/crews/member-draft-route';
import type {OutputParams} from './open-output';
import {openOutput} from './open-output';
import {OutputForm} from './OutputForm';

export function NewOutputScreen({jobId, ...params}: OutputParams) {
  const db = useWorkspaceDb();
  const [opened] = useState(() => openOutput(db, params, toIsoDate(new Date())));
  const crewObject = params.editId ? null : parseTeamObjectKey(params.objectId);
  if (crewObject) return <Redirect href={memberDraftRoute(crewObject, 'work')} />;
  return opened ? (
    <OutputForm opened={opened} jobId={jobId} />
  ) : (
    <EmptyScreen title="Выработка недоступна" hint="Запись уже удалена." />
  );
}
