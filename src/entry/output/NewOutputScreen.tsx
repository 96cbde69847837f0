import {useState} from 'react';
import {toIsoDate} from '#/domain';
import {EmptyScreen} from '#/ui/kit/EmptyScreen';
import {useWorkspaceDb} from '#/ui/workspace/context';
import type {OutputParams} from './open-output';
import {openOutput} from './open-output';
import {OutputForm} from './OutputForm';

export function NewOutputScreen({jobId, ...params}: OutputParams) {
  const db = useWorkspaceDb();
  const [opened] = useState(() => openOutput(db, params, toIsoDate(new Date())));
  return opened ? (
    <OutputForm opened={opened} jobId={jobId} />
  ) : (
    <EmptyScreen title="Выработка недоступна" hint="Запись уже удалена." />
  );
}
