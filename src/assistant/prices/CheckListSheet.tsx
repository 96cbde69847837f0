import {StyleSheet, Text, View} from 'react-native';
import {Muted} from '#/ui/kit/Text';
import {TickRow} from '#/ui/kit/TickRow';
import {type, usePalette} from '#/ui/theme';
import type {TickedLine} from './selection';
import {toggleLine} from './selection';
import {TickSheet} from './TickSheet';

export interface CheckLine extends TickedLine {
  title: string;
  /** Stands under the title. */
  sub: string;
}

type CheckListSheetProps = {
  title: string;
  note: string;
  saveTitle: string;
  lines: readonly CheckLine[];
  onChange: (lines: CheckLine[]) => void;
  onSave: () => void;
  onClose: () => void;
};

export function CheckListSheet(props: CheckListSheetProps) {
  const palette = usePalette();
  const {lines, onChange} = props;
  return (
    <TickSheet
      {...props}
      renderLine={({key, title, sub, on}) => (
        <TickRow
          on={on}
          label={`${title}: ${sub}`}
          onPress={() => onChange(toggleLine(lines, key))}
        >
          <View style={styles.texts}>
            <Text style={[type.body, {color: palette.ink}]}>{title}</Text>
            <Muted>{sub}</Muted>
          </View>
        </TickRow>
      )}
    />
  );
}

const styles = StyleSheet.create({texts: {flex: 1}});
