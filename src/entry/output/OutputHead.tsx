/*
 * Draws the top card of an output form: the object, the date and the zone note, with remarks on a
 * move or a draft. It keeps no state of its own; what it shows comes from the state passed in, and
 * edits go back through the callbacks. An object that was given on opening is shown as plain text,
 * otherwise it can be chosen.
 */
import {router} from 'expo-router';
import {parseRuDate} from '#/domain';
import {parseTeamObjectKey} from '#/ledger/crews/object-key';
import {teamObjectChoices} from '#/team/member/routing/targets';
import {DateField} from '#/ui/dates/DateField';
import {dateState} from '#/ui/dates/useRuDate';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Card} from '#/ui/kit/Card';
import {Muted} from '#/ui/kit/Text';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {memberDraftRoute} from '#/widgets/crews/member-draft-route';
import type {useNewObject} from '#/widgets/forms/created-object';
import {NewWorkNotes} from '#/widgets/forms/NewWorkNotes';
import {DraftNote} from '#/widgets/forms/DraftNote';
import {ZoneField} from '#/widgets/forms/ZoneField';
import type {NamedObject} from '#/widgets/places/place-options';
import {ObjectName} from '#/widgets/places/ObjectName';
import {PlaceChoice} from '#/widgets/places/PlaceChoice';
import type {OpenedOutput} from './open-output';
import type {OutputEntry, OutputState} from './output-state';

type OutputHeadProps = {
  opened: OpenedOutput;
  state: OutputState;
  objects: readonly NamedObject[];
  /** The record can't go to another object. */
  isFixed: boolean;
  /** Why it can't go to some. */
  note: string | null;
  /**
   * Only a request: for an edited record the form asks before moving, and the choice shows the old
   * object until the state changes.
   */
  onObject: (objectId: string) => void;
  onNewObject: ReturnType<typeof useNewObject>;
  /**
   * Takes just the changed fields, which the form merges into the entry.
   */
  onChange: (changed: Partial<OutputEntry>) => void;
};

/** Where and when the work was done. */
export function OutputHead(props: OutputHeadProps) {
  const {opened, state, objects, isFixed, note, onObject, onNewObject, onChange} = props;
  const {objectId, entry, draft, move} = state;
  const isEdit = opened.mode === 'edit';
  const db = useWorkspaceDb();
  // Crew objects are offered for a new output only. An edit gets an empty list without querying,
  // since choosing one would leave the record for another route.
  const [crewObjects] = useDbQuery(() => (isEdit ? [] : teamObjectChoices(db)), [db, isEdit], {
    still: true,
  });
  // Sorts the choice by its key. A crew object's key replaces this screen with the member's draft
  // route and never reaches onObject; an ordinary id is passed on; null does nothing.
  const choose = (id: string | null) => {
    const crewObject = parseTeamObjectKey(id);
    if (crewObject) router.replace(memberDraftRoute(crewObject, 'work'));
    else if (id) onObject(id);
  };
  return (
    <Card>
      {opened.objectIsGiven && objectId ? (
        <ObjectName id={objectId} />
      ) : (
        <PlaceChoice
          label={isEdit && !isFixed ? 'Объект (можно перенести на другой)' : 'Объект'}
          objects={objects}
          value={objectId ?? undefined}
          empty="сначала создайте его"
          crewObjects={crewObjects}
          onChange={choose}
          onNewObject={isFixed ? undefined : onNewObject}
        />
      )}
      {note && <Muted>{note}</Muted>}
      {isEdit && !isFixed && !note && objects.every(({id}) => id === objectId) && (
        <Muted>Других объектов в работе нет. Завершённый сначала верните в работу.</Muted>
      )}
      {move && <Muted>{move.note}</Muted>}
      {draft && objectId && <DraftNote savedAt={draft.saved_at} />}
      <DateField label="Дата работ" state={dateState(entry.date, date => onChange({date}))} />
      <ZoneField objectId={objectId} value={entry.note} onChange={note => onChange({note})} />
      {!isEdit && (
        <NewWorkNotes objectId={objectId} day={parseRuDate(entry.date)} note={entry.note} />
      )}
    </Card>
  );
}
