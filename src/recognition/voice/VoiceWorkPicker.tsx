/*
 * Lets the user settle which work was meant by choosing from a short list of likely ones, from
 * search results or from the full list. The full list wins over a search, and a search over the
 * candidates; choosing a work returns to the short list.
 */
import {useMemo, useState} from 'react';
import {workCandidates} from '#/recognition/matching';
import {Button} from '#/ui/kit/Button';
import {Choice} from '#/ui/kit/Choice';
import {Field} from '#/ui/kit/Field';
import {Muted} from '#/ui/kit/Text';
import type {NamedItem} from '#/widgets/materials/item-search';
import {isSearching, visibleMaterials} from '#/widgets/materials/item-search';
import {LettersMissing} from '#/widgets/materials/LettersMissing';

type Work = NamedItem & {label: string};

type VoiceWorkPickerProps = {
  said: string;
  works: readonly Work[];
  value: string | null;
  onChange: (id: string) => void;
};

/** The work that was meant: those like the words at once, the others by name. */
export function VoiceWorkPicker({said, works, value, onChange}: VoiceWorkPickerProps) {
  const [query, setQuery] = useState('');
  const [showAll, setShowAll] = useState(false);
  // Typing changes only the query held here, so the memo spares ranking all works again on each
  // keystroke.
  const candidates = useMemo(() => workCandidates(said, works, value), [said, works, value]);
  // Clears the query both ways, so that folding the full list does not bring back an old search.
  const show = (all: boolean) => {
    setQuery('');
    setShowAll(all);
  };
  const choiceOf = (offered: readonly Work[]) =>
    offered.length > 0 && (
      <Choice
        options={offered.map(({id, label}) => ({value: id, label}))}
        value={value}
        onChange={id => {
          show(false);
          onChange(id);
        }}
      />
    );
  // With at most one work outside the candidates, search would save nothing: 4 works and 3
  // candidates show all 4, while 5 works and 3 candidates get the search field. The return must
  // stay below the hooks.
  if (works.length <= candidates.length + 1) return choiceOf(works);

  // Null means no search is under way and the candidates stay; an empty result is still a search
  // and gets its own message.
  const found = isSearching(query) ? visibleMaterials(works, query, value, false) : null;
  return (
    <>
      {choiceOf(showAll ? works : (found?.items ?? candidates))}
      {!showAll && (
        <>
          {!found && candidates.length === 0 && (
            <Muted>Похожих работ в прайсе нет - найдите ниже или добавьте.</Muted>
          )}
          <Field
            label="Не та работа? Найти - от 3 букв"
            placeholder="прокладка, штроба, монтаж…"
            value={query}
            onChangeText={setQuery}
          />
          <LettersMissing query={query} promise="покажу подходящие" />
          {found?.items.length === 0 && <Muted>Не нашлось - уточните или добавьте работу.</Muted>}
          {found && found.hidden > 0 && <Muted>{`И ещё ${found.hidden} - уточните запрос.`}</Muted>}
        </>
      )}
      <Button
        title={showAll ? 'Свернуть список' : `Показать все работы (${works.length})`}
        kind="secondary"
        onPress={() => show(!showAll)}
      />
    </>
  );
}
