/*
 * Shows a card over the app when a downloaded script is pending, with its notes and the choice to
 * restart now or later. OtaToast decides whether there is anything to show and remembers which
 * script was put off; Toast draws it and keeps only whether the notes are expanded. Agreeing goes
 * through leaveAllScreens to restart, which flushes the pending delete before it reloads.
 */
import {useEffect, useState} from 'react';
import {ScrollView, StyleSheet, Text, View} from 'react-native';
import {useSafeAreaInsets} from 'react-native-safe-area-context';
import {announce} from '#/platform/announce';
import {scriptUpdates, usePendingScript} from '#/platform/script-updates';
import {showError} from '#/ui/errors/show-error';
import {leaveAllScreens} from '#/ui/hooks/held-screens';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {IconButton} from '#/ui/kit/IconButton';
import {IconText} from '#/ui/kit/Text';
import {TextLink} from '#/ui/kit/TextLink';
import {spacing, type, usePalette} from '#/ui/theme';
import {flushPendingDelete} from '#/ui/undo/pending-delete';
import {otaNotes, shownNotes} from './texts';

const TITLE = 'Доступно обновление';

/** Floats over every screen while a downloaded script waits for a restart. */
export function OtaToast() {
  const pending = usePendingScript();
  const [putOff, setPutOff] = useState<string>();
  // A script without an id must still show: putOff starts undefined, and a bare comparison would
  // match it at once.
  if (!pending || (pending.id && pending.id === putOff)) return null;
  // The id is kept in memory only, and a later script with another id shows again.
  return <Toast message={pending.message} onPutOff={() => setPutOff(pending.id)} />;
}

function restart(): void {
  // Or what the user has just deleted would be there again.
  flushPendingDelete();
  // Nobody awaits this promise, so a failed reload is reported here.
  scriptUpdates.reload().catch(showError);
}

function Toast({message, onPutOff}: {message: string; onPutOff: () => void}) {
  const {inkMuted} = usePalette();
  const {top, bottom} = useSafeAreaInsets();
  const [expanded, setExpanded] = useState(false);
  // Collapsed, two notes of one line each; expanded, up to eight of three lines each.
  const {notes, toggle} = shownNotes(otaNotes(message), expanded);
  // Once per appearance: the empty list keeps a press on the toggle from announcing it again.
  useEffect(() => announce(TITLE), []);
  return (
    <View aria-live="polite" style={[styles.place, {top, bottom}]}>
      <Card style={styles.card}>
        <View style={styles.head}>
          <View style={styles.title}>
            <IconText icon="download" bold>
              {TITLE}
            </IconText>
          </View>
          <IconButton icon="x" label="Скрыть" quiet onPress={onPutOff} />
        </View>
        {notes.length > 0 && (
          <ScrollView style={styles.notes}>
            {notes.map((note, index) => (
              <Text
                key={index}
                numberOfLines={expanded ? 3 : 1}
                style={[type.small, {color: inkMuted}]}
              >
                {`• ${note}`}
              </Text>
            ))}
          </ScrollView>
        )}
        {toggle && (
          <TextLink title={toggle} expanded={expanded} onPress={() => setExpanded(!expanded)} />
        )}
        <View style={styles.buttons}>
          <Button title="Позже" kind="secondary" onPress={onPutOff} />
          <Button title="Обновить" onPress={() => leaveAllScreens(restart)} />
        </View>
      </Card>
    </View>
  );
}

/**
 * The place fills the height between the insets, and box-none lets touches beside the card reach
 * the screen below. Card and notes may shrink, so long notes scroll instead of pushing the buttons
 * away.
 */
const styles = StyleSheet.create({
  place: {
    position: 'absolute',
    left: spacing.md,
    right: spacing.md,
    alignItems: 'center',
    paddingVertical: spacing.sm,
    pointerEvents: 'box-none',
  },
  card: {width: '100%', maxWidth: 520, flexShrink: 1, boxShadow: '0 4px 16px rgba(0,0,0,0.25)'},
  // The cross has its room to tap in the card's padding.
  head: {flexDirection: 'row', alignItems: 'center', margin: -spacing.sm, marginLeft: 0},
  title: {flex: 1},
  notes: {flexGrow: 0, flexShrink: 1},
  buttons: {flexDirection: 'row', flexWrap: 'wrap', justifyContent: 'flex-end', gap: spacing.sm},
});
