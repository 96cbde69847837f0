import {useState} from 'react';
import {toIsoDate} from '#/domain';
import {EmptyScreen} from '#/ui/kit/EmptyScreen';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {DraftWriteoff} from './DraftWriteoff';
import {newWriteoff, openUse, openWriteoff} from './open-writeoff';
import {SingleWriteoff} from './SingleWriteoff';

/** The parameters of the route. */
export interface WriteoffParams {
  /** What the assistant proposes. */
  draft?: string;
  editId?: string;
  useId?: string;
}

export function NewWriteoffScreen({draft, ...records}: WriteoffParams) {
  return draft ? <DraftWriteoff draft={draft} /> : <RecordScreen {...records} />;
}

function RecordScreen({editId, useId}: Omit<WriteoffParams, 'draft'>) {
  const db = useWorkspaceDb();
  const [opened] = useState(() => {
    if (editId) return openWriteoff(db, editId);
    return useId ? openUse(db, useId) : newWriteoff(toIsoDate(new Date()));
  });
  if (opened) return <SingleWriteoff opened={opened} />;
  return editId ? (
    <EmptyScreen
      title="Списание недоступно"
      hint="Запись уже удалена или правится в другом месте (списание по выработке - в самой выработке)."
    />
  ) : (
    <EmptyScreen title="Использование недоступно" hint="Запись уже удалена." />
  );
}
