import {StyleSheet, Text, View} from 'react-native';
import type {Database} from '#/db/database';
import {brigadeColor} from '#/domain';
import {readBrigadeMap} from '#/ledger/crews/brigade-map';
import {MoneyText} from '#/ui/kit/Money';
import {fontOf, spacing, type, usePalette} from '#/ui/theme';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {brigadeTitle} from './brigade-title';

/** The colour that the owner gave the crew; a crew unknown here keeps one of its own. */
export function ownerBrigadeColor(
  db: Database,
  memberId: string | null | undefined,
): string | null {
  if (!memberId) return null;
  const marks = [...readBrigadeMap(db).values()].flat();
  return brigadeColor(marks.find(mark => mark.id === memberId)?.color, memberId);
}

type BrigadeTagProps = {
  name: string | null;
  memberId: string | null;
  /** An amount, for the most part. */
  right?: string;
};

export function BrigadeTag({name, memberId, right}: BrigadeTagProps) {
  const palette = usePalette();
  const color = ownerBrigadeColor(useWorkspaceDb(), memberId) ?? palette.inkMuted;
  return (
    <View style={styles.tag}>
      <View style={styles.crew}>
        <View style={[styles.dot, {backgroundColor: color}]} />
        <Text style={[type.body, fontOf(type.bodyStrong), styles.name, {color: palette.ink}]}>
          {brigadeTitle(name)}
        </Text>
      </View>
      {right ? <MoneyText text={right} style={type.bodyStrong} color={palette.ink} /> : null}
    </View>
  );
}

const styles = StyleSheet.create({
  // The amount takes a line of its own rather than the room of the name.
  tag: {
    flexDirection: 'row',
    flexWrap: 'wrap',
    justifyContent: 'flex-end',
    alignItems: 'center',
    columnGap: spacing.sm,
  },
  crew: {
    flexGrow: 1,
    maxWidth: '100%',
    flexDirection: 'row',
    alignItems: 'center',
    gap: spacing.sm,
  },
  dot: {width: 10, height: 10, borderRadius: 5},
  name: {flexShrink: 1},
});
