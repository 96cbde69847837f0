import {useState} from 'react';
import {ScrollView, StyleSheet, Text, View} from 'react-native';
import {Icon} from '#/ui/kit/Icon';
import {type, usePalette} from '#/ui/theme';

/** Less than a line that is out of sight is only padding. */
const HIDDEN_MIN = 8;

/** The text of a dialog. An arrow shows that it goes on: it may be cut off between two paragraphs. */
export function DialogMessage({text}: {text: string}) {
  const palette = usePalette();
  const [room, setRoom] = useState(Infinity);
  const [height, setHeight] = useState(0);
  const [offset, setOffset] = useState(0);
  return (
    <View style={styles.message}>
      <ScrollView
        onLayout={event => setRoom(event.nativeEvent.layout.height)}
        onContentSizeChange={(_, content) => setHeight(content)}
        onScroll={event => setOffset(event.nativeEvent.contentOffset.y)}
        scrollEventThrottle={32}
      >
        <Text style={[type.body, {color: palette.inkMuted}]}>{text}</Text>
      </ScrollView>
      {height - room - offset > HIDDEN_MIN && (
        <View style={[styles.more, {backgroundColor: palette.surface2}]}>
          <Icon name="chevron-down" size={20} color={palette.ink} />
        </View>
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  message: {flexGrow: 0, flexShrink: 1},
  more: {
    position: 'absolute',
    // In the gap above the answers, where it hides the least of the text.
    bottom: -14,
    alignSelf: 'center',
    padding: 2,
    borderRadius: 14,
    pointerEvents: 'none',
  },
});
