import {useState} from 'react';
import {toIsoDate} from '#/domain';
import type {OutputParams} from '#/entry/output/open-output';
import {openOutput} from '#/entry/output/open-output';
import {OutputForm} from '#/entry/output/OutputForm';
import {EmptyScreen} from '#/ui/EmptyScreen';
import {useWorkspaceDb} from '#/ui/workspace';

export function NewOutputScreen(params: OutputParams) {
  const db = useWorkspaceDb();
  const [opened] = useState(() => openOutput(db, params, toIsoDate(new Date())));
  return opened ? (
    <OutputForm opened={opened} />
  ) : (
    <EmptyScreen title="Выработка недоступна" hint="Запись уже удалена." />
  );
}
