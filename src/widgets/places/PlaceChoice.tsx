import {useMemo} from 'react';
import {getObject} from '#/ledger/objects/objects';
import type {ChoiceOption} from '#/ui/kit/Choice';
import {Choice} from '#/ui/kit/Choice';
import {Muted} from '#/ui/kit/Text';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {markDot, useMemberMarks} from '#/widgets/crews/member-marks';
import type {ChosenPlace, NamedObject} from './place-options';
import {placeKey, placeOfKey, placeOptions} from './place-options';

type PlaceChoiceProps = {
  label: string;
  /** The objects to choose from; the chosen one is offered in any case. */
  objects: readonly NamedObject[];
  value: ChosenPlace;
  /** Hears of another place only, never of the chosen one tapped again. */
  onChange: (place: string | null) => void;
  /** The name of the place without an object («На склад»), where it can be chosen. */
  none?: string;
  except?: ChosenPlace;
  /** A crew member's objects outside his books, which follow his own. */
  crewObjects?: readonly ChoiceOption<string>[];
};

/** The choice of an object, or of the warehouse. */
export function PlaceChoice({
  label,
  objects,
  value,
  onChange,
  none,
  except,
  crewObjects = [],
}: PlaceChoiceProps) {
  const db = useWorkspaceDb();
  const marks = useMemberMarks();
  // eslint-disable-next-line react-hooks/exhaustive-deps -- the list changes once one was deleted
  const current = useMemo(() => (value ? getObject(db, value) : null), [db, value, objects]);
  const dotOf = (id: string) => markDot(marks, id);
  const crewOf = (id: string) => marks.get(id)?.name;
  const places = placeOptions({objects, current, none, except, dotOf, crewOf});
  const options = [...places, ...crewObjects];
  if (options.length === 0) return <Muted>{`${label}: объектов пока нет`}</Muted>;
  return (
    <Choice
      label={label}
      options={options}
      value={placeKey(value)}
      onChange={key => {
        const place = placeOfKey(key);
        if (place !== value) onChange(place);
      }}
    />
  );
}
