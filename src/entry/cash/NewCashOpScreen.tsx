import {useState} from 'react';
import {toIsoDate} from '#/domain';
import {EmptyScreen} from '#/ui/kit/EmptyScreen';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {CashForm} from './CashForm';
import type {CashParams} from './open-cash';
import {newCash, openCash} from './open-cash';

export function NewCashOpScreen({editId, ...start}: CashParams) {
  const db = useWorkspaceDb();
  const [opened] = useState(() =>
    editId ? openCash(db, editId) : newCash(db, start, toIsoDate(new Date())),
  );
  return 'refusal' in opened ? (
    <EmptyScreen title="Эту операцию здесь не править" hint={opened.refusal} />
  ) : (
    <CashForm opened={opened} />
  );
}
