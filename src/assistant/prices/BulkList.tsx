/*
 * Draws the screen where works are ticked for a bulk price change, with a search box and a tick
 * for all above the rows. The search text, the filtered rows and the set of selected keys all
 * belong to the caller; typing and ticking only report back through callbacks. Rows and selection
 * meet by row.key, so a key has to be unique in the list and stay the same between renders.
 */
import {memo} from 'react';
import {Keyboard, StyleSheet, Text, View} from 'react-native';
import {formatRub, perUnit} from '#/domain';
import {Card, cardSlices} from '#/ui/kit/Card';
import {Icon} from '#/ui/kit/Icon';
import {IconButton} from '#/ui/kit/IconButton';
import {Input} from '#/ui/kit/Input';
import {LongScreen} from '#/ui/kit/LongScreen';
import {Body, Muted} from '#/ui/kit/Text';
import {TickAll, TickRow} from '#/ui/kit/TickRow';
import {tabular, TAP_MIN, type, usePalette} from '#/ui/theme';
import type {BulkRow} from './price-ops';
import {allSelected} from '#/ui/kit/selection';

type BulkListProps = {
  /** The works that the search leaves. */
  rows: readonly BulkRow[];
  /**
   * Holds the keys of the ticked rows, not their positions, so a search that shortens the list
   * does not shift the ticks.
   */
  selected: ReadonlySet<string>;
  query: string;
  onQuery: (query: string) => void;
  /**
   * Should keep its identity between renders: it is passed on to the memoized rows, and a new
   * function each time would redraw them all.
   */
  onToggle: (key: string) => void;
  onToggleAll: () => void;
};

/** A screen to choose works from; it may be as long as any price list. */
export function BulkList({rows, selected, query, onQuery, onToggle, onToggleAll}: BulkListProps) {
  // Spaces alone do not count as a search, so the texts then speak of the whole price list.
  const isSearch = query.trim() !== '';
  const isAll = allSelected(
    rows.map(row => row.key),
    selected,
  );
  // The rows go to LongScreen as separate slices of a card rather than as children of one Card,
  // while the search and the tick for all form a card of their own.
  return (
    <LongScreen
      rows={cardSlices(
        rows.map(row => (
          <WorkRow key={row.key} row={row} on={selected.has(row.key)} onToggle={onToggle} />
        )),
      )}
    >
      <Card>
        <SearchBox query={query} onQuery={onQuery} />
        <TickAll
          on={isAll}
          title={isAll ? 'Снять все' : isSearch ? 'Выбрать все найденные' : 'Выбрать все'}
          count={String(rows.length)}
          disabled={rows.length === 0}
          onPress={onToggleAll}
        />
        {rows.length === 0 && <Muted>{isSearch ? 'Ничего не нашлось' : 'Прайс пуст'}</Muted>}
      </Card>
    </LongScreen>
  );
}

/**
 * The cross shows for any text, even a lone space that does not count as a search, so the field
 * can always be emptied with one tap.
 */
function SearchBox({query, onQuery}: Pick<BulkListProps, 'query' | 'onQuery'>) {
  const palette = usePalette();
  return (
    <View>
      <Input
        aria-label="Найти работу"
        placeholder="Найти работу"
        value={query}
        onChangeText={onQuery}
        returnKeyType="search"
        onSubmitEditing={Keyboard.dismiss}
        style={styles.search}
      />
      <View style={styles.lens}>
        <Icon name="search" size={20} color={palette.inkMuted} />
      </View>
      {query !== '' && (
        <IconButton
          icon="x"
          label="Очистить поиск"
          onPress={() => onQuery('')}
          style={styles.clear}
        />
      )}
    </View>
  );
}

/**
 * These are the props that memo compares: the row object, its tick and the callback. A row is
 * redrawn when one of them is a new value.
 */
type WorkRowProps = {row: BulkRow; on: boolean; onToggle: (key: string) => void};

/** A tick redraws its own row, not a price list of hundreds. */
const WorkRow = memo(function WorkRow({row, on, onToggle}: WorkRowProps) {
  const palette = usePalette();
  const {key, name, unit, price, base, objectWorkId} = row;
  // For a work of an object the base is the price in the main list; for a work of the main list it
  // is the price it had before.
  const where = objectWorkId ? 'в основном' : 'было';
  // The other price is shown only where it exists and differs: a price of 38_500 with a base of
  // 35_000 shows both, equal ones show a single figure.
  const other = base !== null && base !== price ? ` · ${where} ${formatRub(base)}` : '';
  return (
    <TickRow
      on={on}
      label={`${name}, ${formatRub(price)} ${perUnit(unit)}`}
      onPress={() => onToggle(key)}
      right={
        <Text style={[type.bodyStrong, tabular, {color: palette.ink}]}>{formatRub(price)}</Text>
      }
    >
      <Body>{name}</Body>
      <Muted>{`${perUnit(unit)}${other}`}</Muted>
    </TickRow>
  );
});

/**
 * The lens starts at 12 and is 20 wide, so it ends at 32 and the padding of 42 keeps the text 10
 * away from it. With pointerEvents off, a tap on the lens reaches the input beneath. The right
 * padding keeps text from running under the cross.
 */
const styles = StyleSheet.create({
  search: {paddingLeft: 42, paddingRight: TAP_MIN},
  lens: {
    position: 'absolute',
    left: 12,
    top: 0,
    bottom: 0,
    justifyContent: 'center',
    pointerEvents: 'none',
  },
  clear: {position: 'absolute', right: 0, top: 0},
});
