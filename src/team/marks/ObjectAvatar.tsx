import {StyleSheet, View} from 'react-native';
import {Dot} from '#/team/marks/Dot';
import {TeamCorner} from '#/team/marks/owner-badges';
import type {MemberBrigadeMark} from '#/team/member/objects';
import {memberMarkLabel} from '#/team/member/objects';
import {LetterAvatar} from '#/ui/LetterAvatar';
import {usePalette} from '#/ui/theme';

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
