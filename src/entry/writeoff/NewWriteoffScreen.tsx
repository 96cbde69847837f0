import {recordNow} from '#/ledger/trash/versions';
import {EmptyScreen} from '#/ui/kit/EmptyScreen';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {withDate} from '#/widgets/forms/form-state';
import {useFollowedForm} from '#/widgets/forms/useFollowedForm';
import {DraftWriteoff} from './DraftWriteoff';
import {LyingWriteoff} from './LyingWriteoff';
import {newWriteoff, openUse, openWriteoff} from './open-writeoff';
import {SingleWriteoff} from './SingleWriteoff';

/** The parameters of the route. */
export interface WriteoffParams {
  /** What the assistant proposes. */
  draft?: string;
  editId?: string;
  /** What its quantity is to be. */
  qty?: string;
  /** The same in words, for the owner who has accepted the record. */
  toChange?: string;
  useId?: string;
  /** The object on which everything that lies there may have been used up, until this day. */
  lying?: string;
  date?: string;
}

export function NewWriteoffScreen({draft, lying, date, ...records}: WriteoffParams) {
  if (lying) return <LyingWriteoff objectId={lying} date={date} />;
  return draft ? <DraftWriteoff draft={draft} /> : <RecordScreen {...records} />;
}

function RecordScreen({editId, useId, qty, toChange}: Omit<WriteoffParams, 'draft'>) {
  const db = useWorkspaceDb();
  const open = (today: string) => {
    if (editId) return openWriteoff(db, recordNow(db, 'writeoff', editId), qty);
    return useId ? openUse(db, recordNow(db, 'use', useId)) : newWriteoff(today);
  };
  const form = useFollowedForm(today => {
    const opened = open(today);
    return opened && withDate(opened);
  });
  if (form) return <SingleWriteoff form={form} toChange={toChange} />;
  return editId ? (
    <EmptyScreen
      title="Списание недоступно"
      hint="Запись уже удалена или правится в другом месте (списание по выработке - в самой выработке)."
    />
  ) : (
    <EmptyScreen title="Использование недоступно" hint="Запись уже удалена." />
  );
}
