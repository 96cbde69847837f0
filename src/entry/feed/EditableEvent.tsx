/*
 * Lays out one feed event as a line with its picture, content and optional signs, and makes the
 * line pressable when there is somewhere to go. The opening worked out for the event steers it
 * all: the edge, the note, the chevron, the hint and the route. The same content is used with and
 * without the tap, so both kinds of line look alike.
 */
import {router} from 'expo-router';
import {StyleSheet, View} from 'react-native';
import {RecordStatus} from '#/crews/records/BrigadeRecordStatus';
import type {RecordChipState} from '#/ledger/crews/record-status';
import type {FeedEvent} from '#/ledger/feeds/events';
import {Icon} from '#/ui/kit/Icon';
import {PressRow} from '#/ui/kit/PressRow';
import {Muted} from '#/ui/kit/Text';
import {spacing, TAP_MIN, usePalette} from '#/ui/theme';
import {CategoryDot} from './CategoryDot';
import {eventOpening} from './event-opening';
import {eventLine} from './event-texts';
import {eventMark} from './feed-marks';
import {FeedEventView} from './FeedEventView';

type EditableEventProps = {
  e: FeedEvent;
  /** Of a record that a crew member has entered for an owner. */
  state?: RecordChipState;
  /**
   * Passed on to the opening. A report takes this object before its own, and with neither it can't
   * be opened.
   */
  objectId: string | null;
};

/** An event as a line that opens what stands behind it. */
export function EditableEvent({e, state, objectId}: EditableEventProps) {
  const palette = usePalette();
  const opening = eventOpening(e, objectId);
  // Built before the null check below, hence the optional chaining on `opening`.
  const line = (
    <>
      {opening?.waits && <View style={[styles.edge, {backgroundColor: palette.statusArchived}]} />}
      <CategoryDot mark={eventMark(e)} size={28} />
      <View style={styles.content}>
        <FeedEventView e={e} />
        {state && <RecordStatus state={state} />}
        {opening?.note && <Muted>{opening.note}</Muted>}
      </View>
      {opening?.chevron && (
        <View style={styles.chevron}>
          <Icon name="chevron-right" size={20} color={palette.inkMuted} />
        </View>
      )}
    </>
  );
  if (!opening) return <View style={styles.line}>{line}</View>;
  // The label is joined from the parts that are there, so an event without a value leaves no
  // trailing comma.
  const {label, value} = eventLine(e);
  return (
    <PressRow
      label={[label, value].filter(Boolean).join(', ')}
      hint={opening.hint}
      onPress={() => router.push({pathname: opening.pathname, params: opening.params})}
      style={styles.line}
    >
      {line}
    </PressRow>
  );
}

/**
 * The edge is positioned absolutely, 10 to the left of the line, so a waiting event doesn't push
 * its picture or text aside.
 */
const styles = StyleSheet.create({
  line: {flexDirection: 'row', gap: 10, minHeight: TAP_MIN, paddingVertical: spacing.sm},
  edge: {position: 'absolute', left: -10, top: spacing.sm, bottom: spacing.sm, width: 3},
  // The first line stands level with the picture.
  content: {flex: 1, gap: 6, paddingTop: 3},
  chevron: {justifyContent: 'center'},
});
