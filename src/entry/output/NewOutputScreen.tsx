/*
 * Turns the route params into a screen. The params are read into a followed form; if that gives a
 * form, it is shown, and if not, an empty screen tells a deleted record from a draft that is
 * already posted or deleted. A crew object goes to its own draft route before either.
 */
import {Redirect} from 'expo-router';
import {parseTeamObjectKey} from '#/ledger/crews/object-key';
import {EmptyScreen} from '#/ui/kit/EmptyScreen';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {memberDraftRoute} from '#/widgets/crews/member-draft-route';
import {useFollowedForm} from '#/widgets/forms/useFollowedForm';
import type {OutputParams} from './open-output';
import {enteredOutput} from './output-state';
import {OutputForm} from './OutputForm';
import {readOutput} from './read-output';

export function NewOutputScreen(params: OutputParams) {
  const db = useWorkspaceDb();
  const form = useFollowedForm(readOutput(db, params), enteredOutput);
  // With editId the object key is ignored, so an edit is never redirected.
  const crewObject = params.editId ? null : parseTeamObjectKey(params.objectId);
  if (crewObject) return <Redirect href={memberDraftRoute(crewObject, 'work')} />;
  if (form) return <OutputForm form={form} jobId={params.jobId} toChange={params.toChange} />;
  return params.editId || params.copyId ? (
    <EmptyScreen title="Выработка недоступна" hint="Запись уже удалена." />
  ) : (
    <EmptyScreen title="Выработка недоступна" hint="Этот черновик уже проведён или удалён." />
  );
}
