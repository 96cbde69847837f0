import type {ReactElement} from 'react';
import {FlatList, StyleSheet, useWindowDimensions} from 'react-native';
import {BottomSheet} from '#/ui/kit/BottomSheet';
import {Button} from '#/ui/kit/Button';
import {Muted, Title} from '#/ui/kit/Text';
import {TickAll} from '#/ui/kit/TickRow';
import type {TickedLine} from './selection';
import {toggleLines} from './selection';

type TickSheetProps<Line> = {
  title: string;
  note: string;
  saveTitle: string;
  lines: readonly Line[];
  renderLine: (line: Line) => ReactElement;
  onChange: (lines: Line[]) => void;
  onSave: () => void;
  onClose: () => void;
};

/** A list to look through before it is carried out. */
export function TickSheet<Line extends TickedLine>({
  title,
  note,
  saveTitle,
  lines,
  renderLine,
  onChange,
  onSave,
  onClose,
}: TickSheetProps<Line>) {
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
        renderItem={({item}) => renderLine(item)}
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

const styles = StyleSheet.create({
  list: {flexGrow: 0, flexShrink: 1},
});
