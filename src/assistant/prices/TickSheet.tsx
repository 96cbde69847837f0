/*
 * Draws a sheet with a list of ticked lines, a tick for all, a note and a save button. It is
 * generic over the line: textsOf supplies the words, while the key and the tick come from
 * TickedLine. It keeps no state, so each tap builds a new list and passes it to onChange, and the
 * caller has to give that list back as `lines` for the tick to show.
 */
import type {ReactNode} from 'react';
import {FlatList, StyleSheet, useWindowDimensions} from 'react-native';
import {BottomSheet} from '#/ui/kit/BottomSheet';
import {Button} from '#/ui/kit/Button';
import {Body, Muted, Title} from '#/ui/kit/Text';
import {TickAll, TickRow} from '#/ui/kit/TickRow';
import type {TickedLine} from '#/ui/kit/selection';
import {toggleLine, toggleLines} from '#/ui/kit/selection';

type LineTexts = {
  title: string;
  /** Stands under the title. */
  sub: ReactNode;
  /** What a screen reader says for `sub`. */
  spoken: string;
};

type TickSheetProps<Line> = {
  title: string;
  note: string;
  saveTitle: string;
  lines: readonly Line[];
  textsOf: (line: Line) => LineTexts;
  /**
   * Receives the whole list, unticked lines included, not just the line that changed.
   */
  onChange: (lines: Line[]) => void;
  /**
   * Gets no arguments: the caller saves from the lines it holds and has to leave out the unticked
   * ones.
   */
  onSave: () => void;
  onClose: () => void;
};

/** A list to look through before it is carried out. */
export function TickSheet<Line extends TickedLine>({
  title,
  note,
  saveTitle,
  lines,
  textsOf,
  onChange,
  onSave,
  onClose,
}: TickSheetProps<Line>) {
  // The list takes at most half the window but may always reach 220: a height of 800 allows 400,
  // and a height of 400 allows 220 instead of 200.
  const {height} = useWindowDimensions();
  const ticked = lines.filter(line => line.on).length;
  const isAll = ticked === lines.length;
  return (
    <BottomSheet name={title} onClose={onClose}>
      <Title>{title}</Title>
      <TickAll
        on={isAll}
        title={isAll ? 'Снять все' : 'Отметить все'}
        count={`${ticked} из ${lines.length}`}
        onPress={() => onChange(toggleLines(lines))}
      />
      <FlatList
        data={lines}
        keyExtractor={line => line.key}
        renderItem={({item}) => {
          // Renamed to `name`, because `title` is already the title of the sheet.
          const {title: name, sub, spoken} = textsOf(item);
          return (
            <TickRow
              on={item.on}
              label={`${name}: ${spoken}`}
              onPress={() => onChange(toggleLine(lines, item.key))}
            >
              <Body>{name}</Body>
              <Muted>{sub}</Muted>
            </TickRow>
          );
        }}
        style={[styles.list, {maxHeight: Math.max(220, height / 2)}]}
      />
      <Muted>{note}</Muted>
      <Button
        title={ticked > 0 ? `${saveTitle} (${ticked})` : saveTitle}
        disabled={ticked === 0}
        onPress={onSave}
      />
      <Button title="Отмена" kind="secondary" onPress={onClose} />
    </BottomSheet>
  );
}

/**
 * The list does not stretch beyond its lines, and it gives way first so that the note and buttons
 * keep their place.
 */
const styles = StyleSheet.create({
  list: {flexGrow: 0, flexShrink: 1},
});
