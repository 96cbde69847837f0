/*
 * Lists the objects that crew owners share with the user, and below them a link to his records
 * whose object he can no longer reach. One query supplies both, and each part appears only when it
 * has something to show, so a user without crews sees nothing at all. Every card is a link built
 * by the same small wrapper.
 */
import type {Href} from 'expo-router';
import {router} from 'expo-router';
import type {ReactNode} from 'react';
import {StyleSheet, Text, View} from 'react-native';
import {inLine} from '#/domain';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Card} from '#/ui/kit/Card';
import {LetterAvatar} from '#/ui/kit/LetterAvatar';
import {fading, Pressable} from '#/ui/kit/Pressable';
import {Body, Muted, Title} from '#/ui/kit/Text';
import {fs, type, usePalette} from '#/ui/theme';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {TeamBadge} from '#/widgets/crews/owner-badges';
import type {MemberObjectList} from './member-objects';
import {readMemberObjects} from './member-objects';

/** The objects that owners share with the user's crew, and his records for those he has lost. */
export function MemberObjectsSection() {
  const db = useWorkspaceDb();
  // orphans is a count, not a list; the records themselves are on the drafts route. It is tested
  // apart from objects, so the link remains when the last shared object is gone.
  const [{objects, orphans}] = useDbQuery(() => readMemberObjects(db), [db]);
  return (
    <>
      {objects.length > 0 && (
        <>
          <Title>Объекты бригад</Title>
          <Muted>
            Записи по этим объектам уходят владельцу на проверку - в ваш учёт не попадают.
          </Muted>
        </>
      )}
      {objects.map(object => (
        <SharedObject key={`${object.space}:${object.object_id}`} object={object} />
      ))}
      {orphans > 0 && (
        <LinkCard to="/team/drafts">
          <Body bold>Мои записи для бригад</Body>
          <Muted>
            {`Записей без доступа к объекту: ${orphans}. Они сохранены у вас черновиками.`}
          </Muted>
        </LinkCard>
      )}
    </>
  );
}

/**
 * An object is addressed by its space together with its object_id. Both go into the route and into
 * the list key, so equal ids in two spaces do not collide.
 */
function SharedObject({object}: {object: MemberObjectList['objects'][number]}) {
  const palette = usePalette();
  const {space, object_id, name, space_name, address, unsent} = object;
  return (
    <LinkCard to={{pathname: '/team/[space]/[object]', params: {space, object: object_id}}}>
      <View style={styles.row}>
        <LetterAvatar name={name} square />
        <View style={[styles.names, {minWidth: fs(140)}]}>
          <Text style={[type.bodyStrong, {color: palette.ink}]}>{name}</Text>
          <Text numberOfLines={1} style={[type.small, {color: palette.inkMuted}]}>
            {inLine(space_name, address)}
          </Text>
          <TeamBadge />
        </View>
        {unsent > 0 && (
          <Text style={[type.chip, styles.unsent, {color: palette.statusArchived}]}>
            {`не отправлено: ${unsent}`}
          </Text>
        )}
      </View>
    </LinkCard>
  );
}

/**
 * Takes any route the router accepts, a plain path or a pathname with params, and makes the whole
 * card one button.
 */
function LinkCard({to, children}: {to: Href; children: ReactNode}) {
  return (
    <Pressable role="button" onPress={() => router.push(to)} style={fading(null, 0.7)}>
      <Card>{children}</Card>
    </Pressable>
  );
}

/**
 * The names have a minimum width, so when space is short the unsent count wraps to the next line
 * instead of squeezing them. Its automatic left margin keeps it at the right edge on either line.
 */
const styles = StyleSheet.create({
  row: {flexDirection: 'row', flexWrap: 'wrap', alignItems: 'center', columnGap: 12},
  names: {flex: 1},
  unsent: {marginLeft: 'auto'},
});
