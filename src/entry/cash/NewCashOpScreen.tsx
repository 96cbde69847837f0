/*
 * Prepares the form for a new cash operation or a stored one and draws it, or explains why it
 * can't be edited.
 */
import {recordNow} from '#/ledger/trash/versions';
import {EmptyScreen} from '#/ui/kit/EmptyScreen';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {withDate} from '#/widgets/forms/form-state';
import {useFollowedForm} from '#/widgets/forms/useFollowedForm';
import {CashForm} from './CashForm';
import type {CashParams} from './open-cash';
import {newCash, openCash} from './open-cash';

export function NewCashOpScreen({editId, site, payer, ...start}: CashParams) {
  const db = useWorkspaceDb();
  // A refusal becomes null here, because the form can only be built from real fields.
  const form = useFollowedForm(today => {
    if (!editId) return withDate(newCash(db, start, today));
    const opened = openCash(db, recordNow(db, 'cash', editId), start);
    return 'refusal' in opened ? null : withDate(opened);
  });
  if (form) return <CashForm form={form} site={site} payer={payer} />;
  // Asked again just for the reason, as the form kept only null. Without a refusal to show, the
  // general hint is used.
  const refused = editId ? openCash(db, editId) : null;
  return (
    <EmptyScreen
      title="Эту операцию здесь не править"
      hint={refused && 'refusal' in refused ? refused.refusal : 'Операция недоступна'}
    />
  );
}
