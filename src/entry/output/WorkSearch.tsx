/*
 * Offers the works that the list above doesn't show, as a search field with tappable suggestions.
 * The query belongs to the parent, and a tap hands the work's id back. What doesn't fit is
 * counted: while searching the user is asked to narrow the query, otherwise a button opens the
 * full list.
 */
import {tellApart} from '#/domain';
import {Button} from '#/ui/kit/Button';
import {Choice} from '#/ui/kit/Choice';
import {Field} from '#/ui/kit/Field';
import {Muted} from '#/ui/kit/Text';
import {isSearching, visibleMaterials} from '#/widgets/materials/item-search';
import {LettersMissing} from '#/widgets/materials/LettersMissing';
import type {WorkRow} from './output-works';

type WorkSearchProps = {
  /** The works that are not shown yet. */
  works: readonly WorkRow[];
  query: string;
  onSearch: (query: string) => void;
  onOpen: (lineId: string) => void;
  onShowAll: () => void;
};

export function WorkSearch({works, query, onSearch, onOpen, onShowAll}: WorkSearchProps) {
  if (works.length === 0) return null;
  // The helpers work on rows with an id, so object_work_id is renamed; onOpen therefore gets the
  // object work's id back.
  const named = tellApart(
    works.map(({object_work_id: id, ...work}) => ({id, ...work})),
    work => work.unit,
  );
  const offered = visibleMaterials(named, query, null, false);
  const searching = isSearching(query);
  return (
    <>
      <Field {...WORK_QUERY} value={query} onChangeText={onSearch} />
      {offered.items.length > 0 && (
        <Choice
          label={`${searching ? 'Нашлось' : 'Частые'} - тап, чтобы вписать объём`}
          options={offered.items.map(({id, name}) => ({value: id, label: name}))}
          value={null}
          onChange={id => {
            // Clears the query as the work is opened, so the next search starts empty.
            onSearch('');
            onOpen(id);
          }}
        />
      )}
      <LettersMissing query={query} promise="покажу подходящие" />
      {searching && offered.items.length === 0 && (
        <Muted>Не нашлось - добавьте работу кнопкой ниже.</Muted>
      )}
      {offered.hidden > 0 &&
        (searching ? (
          <Muted>{`И ещё ${offered.hidden} - уточните запрос.`}</Muted>
        ) : (
          <Button
            title={`Показать все работы (${works.length})`}
            kind="secondary"
            onPress={onShowAll}
          />
        ))}
    </>
  );
}

/** The labels of a field that searches works by name. */
export const WORK_QUERY = {
  label: 'Найти работу - от 3 букв',
  placeholder: 'прокладка, штроба, монтаж…',
};
