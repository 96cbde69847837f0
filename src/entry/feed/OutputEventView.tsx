/*
 * Shows a day's output as up to three tinted blocks: the works, the purchased material and the
 * consumables. The write-offs are split once by their consumable flag, and each part is turned
 * into a total and printed lines. The blocks share one layout and vanish when they have no lines.
 * Sums stay in kopecks until they are formatted.
 */
import {StyleSheet, Text, View} from 'react-native';
import {formatRub, sumKopecks, timesPrice} from '#/domain';
import type {OutputEvent} from '#/ledger/feeds/events';
import {MoneyText} from '#/ui/kit/Money';
import {Body, Muted} from '#/ui/kit/Text';
import {radius, spacing, tabular, type, usePalette} from '#/ui/theme';
import {qtyText} from './event-texts';

/** The work of a day, with the material that went into it. */
export function OutputEventView({event}: {event: OutputEvent}) {
  const palette = usePalette();
  // This filter and the next are exact opposites, so a write-off lands in one block and is never
  // counted in both.
  const bought = event.writeoffs.filter(writeoff => !writeoff.is_consumable);
  const consumables = event.writeoffs.filter(writeoff => writeoff.is_consumable);
  return (
    <>
      <Body bold>Выработка</Body>
      {event.note ? <Muted>{event.note}</Muted> : null}
      <Block
        title="Работы"
        tint={palette.workTint}
        total={event.total}
        lines={event.items.map(
          item =>
            `${item.name}: ${qtyText(item)}${timesPrice(item.price)} =\u00a0${formatRub(item.amount)}`,
        )}
      />
      <Block title="Материал по закупке" tint={palette.materialTint} {...materialOf(bought)} />
      <Block title="Расходка" tint={palette.surface2} {...materialOf(consumables)} />
    </>
  );
}

/**
 * The total is added up from the same write-offs that make the lines, so the two agree. The works
 * block differs: its total comes from the event. The non-breaking space keeps the equals sign and
 * the sum from being parted at a line end.
 */
function materialOf(writeoffs: OutputEvent['writeoffs']) {
  return {
    total: sumKopecks(writeoffs.map(writeoff => writeoff.cost)),
    lines: writeoffs.map(
      writeoff => `${writeoff.name}: ${qtyText(writeoff)} =\u00a0${formatRub(writeoff.cost)}`,
    ),
  };
}

/**
 * `total` is a number of kopecks, while `lines` are finished texts that are printed as they are.
 */
type BlockProps = {title: string; tint: string; total: number; lines: readonly string[]};

function Block({title, tint, total, lines}: BlockProps) {
  const palette = usePalette();
  // Goes by the lines and not by the total: material that cost nothing is still listed, and a part
  // without entries leaves no empty heading.
  if (lines.length === 0) return null;
  return (
    <View style={[styles.block, {backgroundColor: tint}]}>
      <View style={styles.head}>
        <Text style={[type.small, styles.title, {color: palette.inkMuted}]}>{title}</Text>
        <MoneyText text={formatRub(total)} style={type.small} color={palette.ink} />
      </View>
      {lines.map((line, index) => (
        <Text key={index} style={[type.small, tabular, {color: palette.ink}]}>
          {line}
        </Text>
      ))}
    </View>
  );
}

/**
 * The title takes up the free width of the head, which pushes the sum to the right edge.
 */
const styles = StyleSheet.create({
  block: {
    gap: 2,
    paddingHorizontal: 10,
    paddingVertical: spacing.sm,
    borderRadius: radius.sm,
  },
  head: {flexDirection: 'row', gap: spacing.sm},
  title: {flex: 1},
});
