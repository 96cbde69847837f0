/*
 * Shows one toggle per object and reports the whole new list of ids at each change; the list
 * itself is held by the parent.
 */
import type {TeamObject} from '#/team/crews/owner-team';
import {Muted} from '#/ui/kit/Text';
import {Toggle} from '#/ui/kit/Toggle';

type ObjectAccessProps = {
  objects: readonly TeamObject[];
  selected: readonly string[];
  onChange: (ids: string[]) => void;
};

/** Which of the owner's objects a crew sees. */
export function ObjectAccess({objects, selected, onChange}: ObjectAccessProps) {
  if (objects.length === 0) {
    return (
      <Muted>
        Объекты появятся здесь после синхронизации. Если объектов нет - создайте первый на вкладке
        «Объекты».
      </Muted>
    );
  }
  // With ['a', 'b'] selected, switching a off gives ['b'], and switching it on again gives ['b',
  // 'a']: the order is that of ticking. Selected ids that aren't among the objects have no toggle,
  // but stay in the list.
  return objects.map(({id, name}) => (
    <Toggle
      key={id}
      label={name}
      value={selected.includes(id)}
      onChange={on => onChange(on ? [...selected, id] : selected.filter(other => other !== id))}
    />
  ));
}
