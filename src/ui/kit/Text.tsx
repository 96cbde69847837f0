/*
 * Gives pages their common texts: headings, body and muted text, lines with an icon, and a
 * coloured status. Each component takes its colours from the palette at render time. `Warning` is
 * built on `IconText`; the others stand alone and keep no state.
 */
import type {ReactNode} from 'react';
import {StyleSheet, Text, View} from 'react-native';
import {fontOf, spacing, type, usePalette} from '#/ui/theme';
import type {IconName} from './Icon';
import {Icon} from './Icon';

/**
 * A heading of level 2, below the level 1 that `SheetHeader` gives its title.
 */
export function Title({children}: {children: ReactNode}) {
  const palette = usePalette();
  return (
    <Text role="heading" aria-level={2} style={[type.heading, {color: palette.text}]}>
      {children}
    </Text>
  );
}

export function Muted({children}: {children: ReactNode}) {
  const palette = usePalette();
  return <Text style={[type.small, {color: palette.textMuted}]}>{children}</Text>;
}

type BodyProps = {children: ReactNode; bold?: boolean; danger?: boolean};

/**
 * Bold changes the font alone and danger the colour alone, so the two can be combined.
 */
export function Body({children, bold, danger}: BodyProps) {
  const palette = usePalette();
  return (
    <Text
      style={[
        type.body,
        bold && fontOf(type.bodyStrong),
        {color: danger ? palette.danger : palette.text},
      ]}
    >
      {children}
    </Text>
  );
}

type IconTextProps = {
  icon: IconName;
  tone?: 'default' | 'ok' | 'warn' | 'muted';
  bold?: boolean;
  children: ReactNode;
};

export function IconText({icon, tone = 'default', bold, children}: IconTextProps) {
  const palette = usePalette();
  // One colour serves both the icon and the text.
  const color = {
    default: palette.ink,
    ok: palette.plus,
    warn: palette.minus,
    muted: palette.inkMuted,
  }[tone];
  // Muted text is also smaller. The icon's box takes the line height of the chosen style, so the
  // icon is centred on the first line even where the text wraps.
  const style = tone === 'muted' ? type.small : type.body;
  return (
    <View style={styles.iconText}>
      <View style={[styles.firstLine, {height: style.lineHeight}]}>
        <Icon name={icon} size={18} color={color} />
      </View>
      <Text style={[style, bold && fontOf(type.bodyStrong), styles.beside, {color}]}>
        {children}
      </Text>
    </View>
  );
}

/** Nothing without a text. */
export function Warning({text}: {text: string | false | null | undefined}) {
  // An empty string counts as no text too, so callers can pass `condition && text` without an icon
  // left standing alone.
  return text ? (
    <IconText icon="triangle-alert" tone="warn">
      {text}
    </IconText>
  ) : null;
}

export function StatusBadge({status, label}: {status: string; label: string}) {
  const palette = usePalette();
  // Any status other than 'active' and 'done', even an unknown one, gets the archived colour.
  const color =
    status === 'active'
      ? palette.statusActive
      : status === 'done'
        ? palette.statusDone
        : palette.statusArchived;
  return <Text style={[type.body, fontOf(type.bodyStrong), {color}]}>{label}</Text>;
}

/**
 * With `flex: 1` and no minimum width the text wraps beside the icon instead of pushing past the
 * row's edge.
 */
const styles = StyleSheet.create({
  iconText: {flexDirection: 'row', alignItems: 'flex-start', gap: spacing.sm},
  firstLine: {justifyContent: 'center'},
  beside: {flex: 1, minWidth: 0},
});
