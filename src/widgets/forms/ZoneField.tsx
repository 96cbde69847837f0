import {useState} from 'react';
import {crewInNote, roomKey} from '#/domain';
import {roomsOfObject} from '#/ledger/bills/room-prices';
import {NOTE_MAX} from '#/ledger/output/outputs';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Choice} from '#/ui/kit/Choice';
import {Field} from '#/ui/kit/Field';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {visibleMaterials} from '#/widgets/materials/item-search';

const SUGGESTED_ROOMS = 5;
/** Whoever writes whole sentences here would have to scroll past them to the works. */
const LONGEST_NAME = 60;

type ZoneFieldProps = {
  objectId: string | null;
  value: string;
  onChange: (zone: string) => void;
};

/** Where the work was done: its report can be split by that. */
export function ZoneField({objectId, value, onChange}: ZoneFieldProps) {
  const db = useWorkspaceDb();
  const [rooms] = useDbQuery(
    () =>
      (objectId ? roomsOfObject(db, objectId) : [])
        .map(name => ({id: roomKey(name)!, name}))
        .filter(({name}) => name.length <= LONGEST_NAME),
    [db, objectId],
    {still: true},
  );
  // A room that was told may be one of the object's by another name: only what is typed is a search.
  const [told] = useState(value);
  const chosen = rooms.find(({id}) => id === roomKey(value));
  const sought = chosen || value === told ? '' : value;
  // Beside a chosen room the others stay, and a crew's name its record would lose.
  const offered = crewInNote(value)
    ? []
    : visibleMaterials(rooms, sought, chosen?.id, false, SUGGESTED_ROOMS).items;
  return (
    <>
      <Field
        label="Зона / место - попадёт в отчёт"
        placeholder="2-й этаж, подъезд 3…"
        value={value}
        onChangeText={onChange}
        maxLength={NOTE_MAX}
      />
      {offered.length > 0 && (
        <Choice
          label="Недавние"
          options={offered.map(({id, name}) => ({value: id, label: name}))}
          value={chosen?.id}
          onChange={id => onChange(rooms.find(room => room.id === id)!.name)}
        />
      )}
    </>
  );
}
