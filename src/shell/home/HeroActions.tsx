/*
 * Draws the main actions of the home screen: a large dictation button and two tiles, one for a
 * receipt and one for money. Each press goes through open, which calls tapLight before the router
 * pushes the route. The isNext flag changes only the colours of the large button, not what it
 * does.
 */
import type {Href} from 'expo-router';
import {router} from 'expo-router';
import {StyleSheet, Text, View} from 'react-native';
import type {IconName} from '#/ui/kit/Icon';
import {Icon} from '#/ui/kit/Icon';
import {fading, Pressable} from '#/ui/kit/Pressable';
import {Muted} from '#/ui/kit/Text';
import {radius, spacing, tapLight, type, usePalette} from '#/ui/theme';

/**
 * Used both as the visible heading and as the label a screen reader speaks, so the two can't drift
 * apart.
 */
const DICTATE = 'Надиктовать выработку';

function open(route: Href): void {
  tapLight();
  router.push(route);
}

/** What the user came for, within reach of the thumb. Only the next step on the screen is filled. */
export function HeroActions({isNext}: {isNext: boolean}) {
  const {bronze, onBronze, surface, line, ink} = usePalette();
  // When filled, the border takes the colour of the fill instead of being left out, so the button
  // keeps its size when isNext changes.
  const [fill, border, text] = isNext ? [bronze, bronze, onBronze] : [surface, line, ink];
  return (
    <View style={styles.actions}>
      <Pressable
        role="button"
        aria-label={DICTATE}
        onPress={() => open('/voice')}
        style={fading([styles.hero, {backgroundColor: fill, borderColor: border}], 0.7)}
      >
        <Icon name="mic" size={32} color={text} />
        <View style={styles.texts}>
          <Text style={[type.heading, {color: text}]}>{DICTATE}</Text>
          <Text style={[type.small, {color: text}]}>Без сети сохранится и разберётся позже</Text>
        </View>
      </Pressable>
      <View style={styles.tiles}>
        <Tile icon="camera" title="Чек на склад" hint="фото или на потом" route="/receipt" />
        <Tile icon="wallet" title="Деньги ДДС" hint="приход и расход" route="/cash" />
      </View>
    </View>
  );
}

type TileProps = {icon: IconName; title: string; hint: string; route: Href};

function Tile({icon, title, hint, route}: TileProps) {
  const {ink, surface, line} = usePalette();
  return (
    <Pressable
      role="button"
      aria-label={title}
      onPress={() => open(route)}
      style={fading([styles.tile, {backgroundColor: surface, borderColor: line}], 0.7)}
    >
      <Icon name={icon} size={24} color={ink} />
      <Text style={[type.bodyStrong, {color: ink}]}>{title}</Text>
      <Muted>{hint}</Muted>
    </Pressable>
  );
}

/**
 * flex: 1 gives the two tiles equal widths whatever their texts. The large button has a least
 * height and not a fixed one, so it can grow with larger system text.
 */
const styles = StyleSheet.create({
  actions: {gap: spacing.sm},
  hero: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: spacing.md,
    minHeight: 84,
    padding: spacing.md,
    borderWidth: 1,
    borderRadius: radius.lg,
  },
  texts: {flex: 1, gap: 2},
  tiles: {flexDirection: 'row', gap: spacing.sm},
  tile: {
    flex: 1,
    gap: 2,
    padding: spacing.md,
    borderWidth: 1,
    borderRadius: radius.lg,
  },
});
