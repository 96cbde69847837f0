/*
 * Reads which crew stands behind each mirrored object and turns that into a dot colour or a chip.
 * The hook gives the whole map, and the colour lookup takes it as an argument, so a list needs one
 * query for its rows. Both chips end in the same drawing.
 */
import {StyleSheet, Text, View} from 'react-native';
import type {Database} from '#/db/database';
import {brigadeColor} from '#/domain';
import type {MemberBrigadeMark} from '#/ledger/crews/links';
import {memberBrigadeMarks, memberMarkLabel} from '#/ledger/crews/links';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Icon} from '#/ui/kit/Icon';
import {type, usePalette} from '#/ui/theme';
import {useWorkspaceDb} from '#/ui/workspace/context';

export type MemberMarks = ReadonlyMap<string, MemberBrigadeMark>;

/** On a crew member's phone, the crew behind each object that mirrors an owner's. */
export function useMemberMarks(): MemberMarks {
  const db = useWorkspaceDb();
  const [marks] = useDbQuery(() => memberBrigadeMarks(db), [db]);
  return marks;
}

/**
 * No hook, so it can run outside of a render, as in a press handler; it reads the map afresh for
 * this one lookup.
 */
export function memberMarkFor(db: Database, objectId: string): MemberBrigadeMark | undefined {
  return memberBrigadeMarks(db).get(objectId);
}

/** The colour of the dot beside an object's name. */
export function markDot(marks: MemberMarks, objectId: string): string | undefined {
  const mark = marks.get(objectId);
  // An object without a mark gets undefined, not a default colour.
  return mark && brigadeColor(mark.color, mark.id);
}

export function MemberBrigadeChip({mark}: {mark: MemberBrigadeMark}) {
  return <CrewChip text={memberMarkLabel(mark)} />;
}

/** Says that an object has to do with crews. */
export function CrewChip({text, label = text}: {text: string; label?: string}) {
  const palette = usePalette();
  // Icon and text are one element to a screen reader, which gets the label; without one that is
  // the visible text.
  return (
    <View accessible role="img" aria-label={label} style={styles.chip}>
      <Icon name="users" size={14} color={palette.bronzeLink} />
      <Text numberOfLines={1} style={[type.chip, styles.text, {color: palette.bronzeLink}]}>
        {text}
      </Text>
    </View>
  );
}

const styles = StyleSheet.create({
  chip: {flexDirection: 'row', alignItems: 'center', gap: 4, maxWidth: '100%'},
  text: {flexShrink: 1},
});
