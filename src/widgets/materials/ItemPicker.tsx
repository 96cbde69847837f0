import {useEffect, useState} from 'react';
import {StyleSheet, View} from 'react-native';
import {Button} from '#/ui/kit/Button';
import {Choice} from '#/ui/kit/Choice';
import {Field} from '#/ui/kit/Field';
import {Muted} from '#/ui/kit/Text';
import {spacing} from '#/ui/theme';
import type {NamedItem} from './item-search';
import {isSearching, missingName, SUGGESTED, visibleMaterials} from './item-search';
import {LettersMissing} from './LettersMissing';

/** What becomes of a name that wasn't found. */
export interface MissingName {
  verb: 'Завести' | 'Записать';
  onPress: (name: string) => void;
  /** Hears of it while it stands in the search, and of none once it doesn't. The same function on each drawing. */
  onSearch?: (name: string) => void;
}

type ItemPickerProps = {
  /** The most used first. */
  items: readonly (NamedItem & {dot?: string})[];
  /** How many are offered before any search. */
  suggested?: number;
  value: string | null | undefined;
  onChange: (id: string) => void;
  label: string;
  texts: {
    /** Names to search by, for example. */
    placeholder: string;
    /** Stands over those that are offered before any search. */
    first?: string;
    /** Stands over the whole list. */
    all: string;
    /** Follows the label when there is nothing to choose from. */
    empty: string;
    notFound: string;
  };
  missing?: MissingName;
};

/** One out of a long list: the frequent ones at once, the others by name. */
export function ItemPicker({
  items,
  suggested = SUGGESTED,
  value,
  onChange,
  label,
  texts,
  missing,
}: ItemPickerProps) {
  const [search, setSearch] = useState({typed: '', beside: value});
  // Once the form has got what was searched for, the search is over.
  const query = search.beside === value ? search.typed : '';
  const setQuery = (typed: string) => setSearch({typed, beside: value});
  const [showAll, setShowAll] = useState(false);
  const unfound = missing ? missingName(items, query) : '';
  const onSearch = missing?.onSearch;
  useEffect(() => {
    if (!unfound) return undefined;
    onSearch?.(unfound);
    return () => onSearch?.('');
  }, [onSearch, unfound]);
  const shown = visibleMaterials(items, query, value, showAll, suggested);
  const isEmpty = items.length === 0;
  // A name that is typed into the first search leads on to a new item.
  const searchable = isEmpty || items.length > suggested + 1;
  const searching = isSearching(query);
  const caption = searching ? 'Нашлось' : showAll ? texts.all : (texts.first ?? 'Частые');
  if (isEmpty && !missing) return <Muted>{`${label}: ${texts.empty}`}</Muted>;
  return (
    <View style={styles.picker}>
      {searchable && (
        <Field
          label={`${label} - поиск, от 3 букв`}
          placeholder={texts.placeholder}
          value={query}
          onChangeText={setQuery}
        />
      )}
      {shown.items.length > 0 && (
        <Choice
          label={searchable ? caption : label}
          options={shown.items.map(({id, name, dot}) => ({value: id, label: name, dot}))}
          value={value}
          onChange={id => {
            setQuery('');
            setShowAll(false);
            onChange(id);
          }}
        />
      )}
      <LettersMissing query={query} promise="покажу подходящие" />
      {searching && shown.items.length === 0 && (
        <>
          <Muted>{texts.notFound}</Muted>
          {missing && (
            <Button
              title={`${missing.verb} «${query.trim()}»`}
              kind="secondary"
              onPress={() => {
                setQuery('');
                missing.onPress(query.trim());
              }}
            />
          )}
        </>
      )}
      {shown.hidden > 0 &&
        (searching ? (
          <Muted>{`И ещё ${shown.hidden} - уточните запрос.`}</Muted>
        ) : (
          <Button
            title={`Показать все (${items.length})`}
            kind="secondary"
            onPress={() => setShowAll(true)}
          />
        ))}
    </View>
  );
}

const styles = StyleSheet.create({
  picker: {gap: spacing.sm},
});
