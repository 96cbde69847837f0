/*
 * Shows the crews of other owners in which the user works, read from the workspace database and
 * not from the owner's team. MemberBrigades runs the query and draws a BrigadeCard for each
 * membership, with its state, its owner and its objects. The card gets its way of opening an
 * object as a prop, and the smaller InfoRow and AccessChip are exported, so they can be used apart
 * from this list.
 */
import {router} from 'expo-router';
import {StyleSheet, Text, View} from 'react-native';
import type {MemberBrigadeMark} from '#/ledger/crews/links';
import type {Membership} from '#/ledger/crews/memberships';
import {memberBrigades} from '#/ledger/crews/memberships';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Card} from '#/ui/kit/Card';
import type {IconName} from '#/ui/kit/Icon';
import {Icon} from '#/ui/kit/Icon';
import {ListItem} from '#/ui/kit/ListItem';
import {Pill} from '#/ui/kit/Pill';
import {Muted, Title} from '#/ui/kit/Text';
import {spacing, type, usePalette} from '#/ui/theme';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {Dot} from '#/widgets/crews/Dot';
import {ObjectAvatar} from '#/widgets/crews/ObjectAvatar';
import {toneColors} from '#/widgets/crews/SoftChip';

/**
 * Stands both for a whole crew that the user is no longer joined to and for a single object that
 * isn't active.
 */
const CLOSED = 'доступ закрыт';
/**
 * For a crew that he is still joined to, but in which nothing is open to him at present.
 */
const NONE_OPEN = 'нет открытых объектов';

const openObject = (id: string) => router.push({pathname: '/object/[id]', params: {id}});

/** The crews of other owners in which the user works. */
export function MemberBrigades() {
  const db = useWorkspaceDb();
  const [crews] = useDbQuery(() => memberBrigades(db), [db]);
  // The heading goes too, so a user who works for nobody sees no empty section.
  if (crews.length === 0) return null;
  return (
    <>
      <Title>Я в бригадах</Title>
      {crews.map(crew => (
        <BrigadeCard key={crew.space} b={crew} open={openObject} />
      ))}
    </>
  );
}

/**
 * Joined and active are separate marks. Active shows the chip for access; joined without active
 * means waiting for the owner and adds the explanation; neither of them means that access is
 * closed.
 */
export function BrigadeCard({b, open}: {b: Membership; open: (objectId: string) => void}) {
  const palette = usePalette();
  const {owner_name: owner, color, active, joined} = b;
  // A name of blanks alone counts as none, so "  " becomes null and doesn't end up as empty
  // quotes.
  const brigade = b.brigade?.trim() || null;
  // The crew's own name goes first, then the owner's, then a general word. A crew named
  // "Электрики" is headed «Электрики» in quotes; without that name the owner's stands there with
  // no quotes.
  const name = brigade ?? owner ?? 'Бригада';
  // One mark serves the dot in the heading and the avatars of the objects, so they show the same
  // crew. It carries the name after the fallbacks, but the owner and the crew's name as they are,
  // null included.
  const mark: MemberBrigadeMark = {id: b.mark_id, name, color, owner, brigade, active};
  // Objects that aren't active stay in the list and in the count, are marked as closed and can
  // still be opened.
  return (
    <Card>
      <View style={styles.row}>
        <Dot mark={mark} size={24} ring={palette.surface} />
        <Text style={[type.heading, styles.text, {color: palette.ink}]}>
          {brigade ? `«${brigade}»` : name}
        </Text>
      </View>
      {/* Beside the name it would break long words. */}
      <AccessChip active={active} closed={joined ? NONE_OPEN : CLOSED} />
      {owner && <InfoRow icon="user">{`Пригласил: ${owner}`}</InfoRow>}
      <InfoRow icon="building-2">{`Объектов: ${b.objects.length}`}</InfoRow>
      {joined && !active && (
        <Muted>
          Вы в бригаде, но ни один объект вам сейчас не открыт. Когда заказчик откроет доступ,
          объект появится здесь сам.
        </Muted>
      )}
      {b.objects.length > 0 && (
        <View style={[styles.objects, {borderColor: palette.line}]}>
          {b.objects.map(object => (
            <ListItem
              key={object.id}
              title={object.name}
              right={object.active ? null : CLOSED}
              leading={
                <ObjectAvatar
                  name={object.name}
                  objectId={object.id}
                  size={36}
                  square
                  mark={mark}
                />
              }
              onPress={() => open(object.id)}
            />
          ))}
        </View>
      )}
    </Card>
  );
}

/**
 * The children must be one string, so callers build the text with a template; a text and a value
 * side by side in JSX wouldn't fit the type.
 */
export function InfoRow({icon, children}: {icon: IconName; children: string}) {
  const {inkMuted} = usePalette();
  return (
    <View style={styles.row}>
      <Icon name={icon} size={18} color={inkMuted} />
      <Text style={[type.small, styles.text, {color: inkMuted}]}>{children}</Text>
    </View>
  );
}

/**
 * The closed text is used only when active is false, so the caller chooses the reason without
 * checking that first.
 */
export function AccessChip({active, closed}: {active: boolean; closed: string}) {
  const {bg, fg} = toneColors(usePalette(), active ? 'ok' : 'muted');
  return <Pill label={active ? 'активен' : closed} fill={bg} ink={fg} />;
}

const styles = StyleSheet.create({
  row: {flexDirection: 'row', alignItems: 'center', gap: spacing.sm},
  text: {flex: 1},
  objects: {borderTopWidth: StyleSheet.hairlineWidth},
});
