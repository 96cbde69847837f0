/*
 * Lays out a list row: something leading, the texts, and an amount at the right. The same content
 * is put into one of three wrappers, chosen by whether the row can be pressed and whether it has
 * `extra` content.
 */
import type {ReactNode} from 'react';
import {StyleSheet, Text, View} from 'react-native';
import type {Tone} from '#/ui/numbers/money-text';
import {fs, spacing, type, usePalette} from '#/ui/theme';
import {MoneyText} from './Money';
import {fading, Pressable} from './Pressable';
import {LONG_PRESS_MS, PressRow} from './PressRow';

type ListItemProps = {
  title: string;
  subtitle?: string | null;
  right?: string | null;
  onPress?: () => void;
  onLongPress?: () => void;
  danger?: boolean;
  /** An avatar or a dot before the texts. */
  leading?: ReactNode;
  rightTone?: Tone;
  /** Stands under the subtitle; may hold buttons of its own. */
  extra?: ReactNode;
};

/** Where less than this is left beside the amount, the amount takes a line of its own. */
const TEXTS_WIDTH = 130;

/**
 * `danger` colours both the title and the amount, and overrides `rightTone`. Any tone but
 * `neutral` is looked up in the palette under its own name.
 */
export function ListItem({
  title,
  subtitle,
  right,
  onPress,
  onLongPress,
  danger,
  leading,
  rightTone = 'neutral',
  extra,
}: ListItemProps) {
  const palette = usePalette();
  const rightColor = danger
    ? palette.danger
    : rightTone === 'neutral'
      ? palette.text
      : palette[rightTone];
  const content = (
    <>
      {leading}
      <View style={[styles.texts, {minWidth: fs(TEXTS_WIDTH)}]}>
        <Text style={[type.bodyStrong, {color: danger ? palette.danger : palette.text}]}>
          {title}
        </Text>
        {subtitle ? <Text style={[type.small, {color: palette.textMuted}]}>{subtitle}</Text> : null}
        {extra}
      </View>
      {right ? (
        <MoneyText text={right} style={{...type.bodyStrong, ...styles.right}} color={rightColor} />
      ) : null}
    </>
  );
  // Either handler is enough to make the row pressable; with neither it is a plain view that
  // announces no button.
  if (!onPress && !onLongPress) return <View style={styles.item}>{content}</View>;
  if (extra) {
    // Empty parts are dropped before joining, so «Roof» with no subtitle and an amount of «120» is
    // read as «Roof, 120».
    const label = [title, subtitle, right].filter(Boolean).join(', ');
    return (
      <PressRow label={label} onPress={onPress} onLongPress={onLongPress} style={styles.item}>
        {content}
      </PressRow>
    );
  }
  return (
    <Pressable
      role="button"
      onPress={onPress}
      onLongPress={onLongPress}
      delayLongPress={LONG_PRESS_MS}
      style={fading(styles.item)}
    >
      {content}
    </Pressable>
  );
}

/**
 * `flexWrap` together with the texts' `minWidth` is what sends the amount to the next line, and
 * the automatic left margin keeps it at the right edge there. Only `columnGap` is set, so a
 * wrapped amount gets no extra space above it.
 */
const styles = StyleSheet.create({
  item: {
    flexDirection: 'row',
    flexWrap: 'wrap',
    alignItems: 'center',
    alignContent: 'center',
    columnGap: spacing.md,
    minHeight: 56,
    paddingVertical: spacing.sm,
  },
  texts: {flex: 1},
  right: {marginLeft: 'auto'},
});
