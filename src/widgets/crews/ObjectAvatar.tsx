import {StyleSheet, View} from 'react-native';
import type {MemberBrigadeMark} from '#/ledger/crews/links';
import {memberMarkLabel} from '#/ledger/crews/links';
import {LetterAvatar} from '#/ui/kit/LetterAvatar';
import {usePalette} from '#/ui/theme';
import {Dot} from './Dot';
import {TeamCorner} from './owner-badges';

type ObjectAvatarProps = {
  name: string;
  objectId: string;
  size?: number;
  square?: boolean;
  /** On the owner's phone: show the crews that work on the object. */
  team?: boolean;
  /** On a crew member's phone: the crew that the object belongs to. */
  mark?: MemberBrigadeMark;
};

export function ObjectAvatar({name, objectId, size = 44, square, team, mark}: ObjectAvatarProps) {
  const palette = usePalette();
  return (
    <View style={{width: size, height: size}}>
      <LetterAvatar name={name} size={size} square={square} />
      {mark ? (
        <View accessible role="img" aria-label={memberMarkLabel(mark)} style={styles.corner}>
          <Dot mark={mark} size={18} ring={palette.surface} />
        </View>
      ) : (
        team && <TeamCorner objectId={objectId} />
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  corner: {position: 'absolute', right: -2, bottom: -2},
});
