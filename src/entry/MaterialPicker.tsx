/*
 * Lets the user pick one material from a list that is filtered, ordered by use and then narrowed
 * by the query. Materials hidden for the object drop out first, the rest are sorted by frequency,
 * and visibleMaterials decides which of them are shown and how many stay hidden. The query and the
 * "show all" flag live here, while the chosen id belongs to the parent and changes only through
 * onChange.
 */
import {useMemo, useState} from 'react';
import {StyleSheet, View} from 'react-native';
import {byFrequency, materialFrequency} from '#/ledger/usage-frequency';
import {hiddenBrigadeMaterials} from '#/team/member/objects';
import {Button} from '#/ui/kit/Button';
import {Choice} from '#/ui/kit/Choice';
import {Field} from '#/ui/kit/Field';
import {Muted} from '#/ui/kit/Text';
import type {NamedItem} from '#/ui/materials/item-search';
import {isSearching, queryShort, SUGGESTED, visibleMaterials} from '#/ui/materials/item-search';
import {spacing} from '#/ui/theme';
import {useWorkspaceDb} from '#/ui/workspace';

type MaterialPickerProps = {
  materials: readonly NamedItem[];
  value: string | null | undefined;
  onChange: (id: string) => void;
  label?: string;
  /** The object of the record: another owner's material is not offered there. */
  objectId?: string | null;
};

export function MaterialPicker({
  materials,
  value,
  onChange,
  label = 'Материал',
  objectId,
}: MaterialPickerProps) {
  const db = useWorkspaceDb();
  const [query, setQuery] = useState('');
  const [showAll, setShowAll] = useState(false);

  const hidden = useMemo(() => hiddenBrigadeMaterials(db, objectId), [db, objectId]);
  // The chosen material stays on offer even when it is hidden for this object, so an existing
  // record still shows its value. With nothing hidden the same array is passed on, which spares a
  // new sort.
  const offered = useMemo(
    () =>
      hidden.size === 0
        ? materials
        : materials.filter(material => !hidden.has(material.id) || material.id === value),
    [materials, hidden, value],
  );
  const counts = useMemo(() => materialFrequency(db), [db]);
  const ordered = useMemo(() => byFrequency(offered, counts, item => item.id), [offered, counts]);
  const shown = visibleMaterials(ordered, query, value, showAll);

  const searchable = offered.length > SUGGESTED + 1;
  const searching = isSearching(query);
  const missing = queryShort(query);
  // This return has to stay below the hooks, which React needs to run in the same order on every
  // render.
  if (offered.length === 0) return <Muted>{`${label}: номенклатура пока пуста`}</Muted>;
  return (
    <View style={styles.picker}>
      {searchable && (
        <Field
          label={`${label} - поиск, от 3 букв`}
          placeholder="кабель 2,5, гофра 25…"
          value={query}
          onChangeText={setQuery}
        />
      )}
      {shown.items.length > 0 && (
        <Choice
          label={searchable ? caption(searching, showAll) : label}
          options={shown.items.map(({id, name}) => ({value: id, label: name}))}
          value={value}
          onChange={id => {
            // Resetting both brings the list back to its short form once a choice is made.
            setQuery('');
            setShowAll(false);
            onChange(id);
          }}
        />
      )}
      {missing > 0 && (
        <Muted>{`Ещё ${missing} ${missing === 1 ? 'буква' : 'буквы'} - и покажу подходящие.`}</Muted>
      )}
      {searching && shown.items.length === 0 && (
        <Muted>Не нашлось - проверьте название или заведите новый материал.</Muted>
      )}
      {shown.hidden > 0 &&
        (searching ? (
          <Muted>{`И ещё ${shown.hidden} - уточните запрос.`}</Muted>
        ) : (
          <Button
            title={`Показать все (${offered.length})`}
            kind="secondary"
            onPress={() => setShowAll(true)}
          />
        ))}
    </View>
  );
}

/**
 * A search outranks the "show all" flag, which may still be set while the user types.
 */
function caption(searching: boolean, showAll: boolean): string {
  if (searching) return 'Нашлось';
  return showAll ? 'Все материалы' : 'Частые';
}

const styles = StyleSheet.create({
  picker: {gap: spacing.sm},
});
