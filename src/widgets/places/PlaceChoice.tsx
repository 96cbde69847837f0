import {useMemo, useState} from 'react';
import {StyleSheet, View} from 'react-native';
import {byFrequency, objectFrequency} from '#/ledger/output/usage-frequency';
import {getObject} from '#/ledger/objects/objects';
import type {ChoiceOption} from '#/ui/kit/Choice';
import {SquareButton} from '#/ui/kit/SquareButton';
import {spacing, TAP_MIN} from '#/ui/theme';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {markDot, useMemberMarks} from '#/widgets/crews/member-marks';
import type {useNewObject} from '#/widgets/forms/created-object';
import type {MissingName} from '#/widgets/materials/ItemPicker';
import {ItemPicker} from '#/widgets/materials/ItemPicker';
import type {ChosenPlace, NamedObject} from './place-options';
import {placeKey, placeOfKey, placeOptions} from './place-options';

type PlaceChoiceProps = {
  label: string;
  /** The objects to choose from; the chosen one, and the one that the form came with, are offered in any case. */
  objects: readonly NamedObject[];
  value: ChosenPlace;
  /** Hears of another place only, never of the chosen one tapped again. */
  onChange: (place: string | null) => void;
  /** The name of the place without an object («На склад»), where it can be chosen. */
  none?: string;
  except?: ChosenPlace;
  /** Said where none is offered. */
  empty?: string;
  /** Further objects, by id, which follow the others. */
  further?: readonly string[];
  /** A crew member's objects outside his books, which follow his own. */
  crewObjects?: readonly ChoiceOption<string>[];
  /** Leads to the form of one that isn't there yet. */
  onNewObject?: ReturnType<typeof useNewObject>;
};

const NONE: readonly string[] = [];

/** More buttons would push the rest of the form out of sight. */
const MOST_AT_ONCE = 8;
/** Of more places, so many are offered before any search. */
const SUGGESTED = 4;

const TEXTS = {
  placeholder: 'название или заказчик',
  all: 'Все объекты',
  notFound: 'Не нашлось - проверьте название.',
};

/** The choice of an object, or of the warehouse. */
export function PlaceChoice({
  label,
  objects,
  value,
  onChange,
  none,
  except,
  empty = 'объектов пока нет',
  further = NONE,
  crewObjects = [],
  onNewObject,
}: PlaceChoiceProps) {
  const db = useWorkspaceDb();
  const marks = useMemberMarks();
  const [first] = useState(value);
  const [searched, setSearched] = useState('');
  const kept = useMemo(
    () => [...new Set([...further, first, value])].flatMap(id => (id && getObject(db, id)) || []),
    // eslint-disable-next-line react-hooks/exhaustive-deps -- the list changes once one was deleted
    [db, first, value, objects, further],
  );
  const ordered = useMemo(
    () => byFrequency(objects, objectFrequency(db), object => object.id),
    [db, objects],
  );
  const dotOf = (id: string) => markDot(marks, id);
  const crewOf = (id: string) => marks.get(id)?.name;
  const places = placeOptions({objects: ordered, kept, none, except, dotOf, crewOf});
  const ofCrews = crewObjects.map(({value: id, label: name, dot}) => ({id, name, dot}));
  const items = [...places, ...ofCrews];
  const missing: MissingName | undefined =
    onNewObject && items.length > 0
      ? {
          verb: 'Завести',
          onPress: name => onNewObject(undefined, name),
          onSearch: setSearched,
        }
      : undefined;
  const picker = (
    <ItemPicker
      label={label}
      items={items}
      suggested={items.length > MOST_AT_ONCE ? SUGGESTED : items.length}
      texts={{...TEXTS, empty}}
      value={placeKey(value)}
      onChange={key => {
        const place = placeOfKey(key);
        if (place !== value) onChange(place);
      }}
      missing={missing}
    />
  );
  if (!onNewObject) return picker;
  return (
    <View style={styles.row}>
      <View style={styles.picker}>{picker}</View>
      <SquareButton
        icon="plus"
        label="Новый объект"
        onPress={() => onNewObject(undefined, searched)}
      />
    </View>
  );
}

const styles = StyleSheet.create({
  row: {flexDirection: 'row', alignItems: 'flex-end', gap: spacing.sm},
  picker: {flex: 1, minHeight: TAP_MIN, justifyContent: 'center'},
});
