/*
 * Shows the owner which crews work on an object: as a plain chip, as dots on an avatar or as a
 * line of names. The dots and the line look the crews up by object id and draw nothing when there
 * are none. The chip looks nothing up, so whoever draws it must know that it applies.
 */
import {StyleSheet, Text, View} from 'react-native';
import type {BrigadeMark} from '#/ledger/crews/brigade-map';
import {type, usePalette} from '#/ui/theme';
import {Dot} from './Dot';
import {CrewChip} from './member-marks';
import {useBrigadeMap} from './useBrigadeMap';

const MOST_CORNER_DOTS = 3;

/**
 * A hook: call it before an early return. An object that is not in the map has an empty list.
 */
function useCrewsOf(objectId: string): readonly BrigadeMark[] {
  return useBrigadeMap().get(objectId) ?? [];
}

function namesOf(crews: readonly BrigadeMark[]): string {
  return crews.map(crew => crew.name).join(', ');
}

/** Says that crews work on an object of the owner. */
export function TeamBadge() {
  return <CrewChip text="Бригада" label="Объект открыт бригадам" />;
}

/** The crews of an object in the corner of its avatar. */
export function TeamCorner({objectId, size = 18}: {objectId: string; size?: number}) {
  const palette = usePalette();
  // Cut before the label is made, so that names the same crews as the dots: of five, the first
  // three.
  const crews = useCrewsOf(objectId).slice(0, MOST_CORNER_DOTS);
  if (crews.length === 0) return null;
  // At size 18 a dot takes 11 of its width and slides 7 under its neighbour. The row runs from
  // right to left, so the negative right margin pulls each later dot towards the first, which has
  // the highest zIndex and lies on top.
  const overlap = size - Math.round(size * 0.6);
  return (
    <View accessible role="img" aria-label={`Бригады: ${namesOf(crews)}`} style={styles.corner}>
      {crews.map((crew, index) => (
        <View
          key={crew.id}
          style={{zIndex: MOST_CORNER_DOTS - index, marginRight: index > 0 ? -overlap : 0}}
        >
          <Dot mark={crew} size={size} ring={palette.surface} />
        </View>
      ))}
    </View>
  );
}

export function TeamCrewLine({objectId}: {objectId: string}) {
  const palette = usePalette();
  const crews = useCrewsOf(objectId);
  if (crews.length === 0) return null;
  return (
    <View accessible role="img" aria-label={`Работают: ${namesOf(crews)}`} style={styles.line}>
      <Text style={[type.small, {color: palette.inkMuted}]}>Работают:</Text>
      {crews.map(crew => (
        <View key={crew.id} style={styles.crew}>
          <Dot mark={crew} size={20} ring={palette.surface} />
          <Text style={[type.small, styles.name, {color: palette.ink}]}>{crew.name}</Text>
        </View>
      ))}
    </View>
  );
}

const styles = StyleSheet.create({
  corner: {position: 'absolute', right: -2, bottom: -2, flexDirection: 'row-reverse'},
  line: {flexDirection: 'row', flexWrap: 'wrap', alignItems: 'center', columnGap: 10, rowGap: 4},
  crew: {flexDirection: 'row', alignItems: 'center', gap: 4, maxWidth: '100%'},
  name: {flexShrink: 1},
});
