/*
 * Opens the wizard by asking for trades, whose presets fill the new database. Cards and the words
 * card add to one set of picked keys, which is applied only when the user goes on. The other ways
 * out, except the restore from a copy, go through the same start with no keys and differ in what
 * follows. If the books turn out to be begun already, all of them end in onBegun instead.
 */
import {router} from 'expo-router';
import {useState} from 'react';
import {StyleSheet, View} from 'react-native';
import {listCachedPresets} from '#/content/pack-store';
import type {Preset} from '#/content/preset-format';
import {appDb, seedDeps} from '#/db/app-db';
import {plural} from '#/domain';
import {applyPresetFromCache} from '#/ledger/trades/onboarding';
import {attempt} from '#/ui/errors/show-error';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Button} from '#/ui/kit/Button';
import {Icon} from '#/ui/kit/Icon';
import {MenuGroup} from '#/ui/kit/MenuGroup';
import {PinnedFooter} from '#/ui/kit/PinnedFooter';
import {fading, Pressable} from '#/ui/kit/Pressable';
import {Screen} from '#/ui/kit/Screen';
import {toggleOne} from '#/ui/kit/selection';
import {Body, Muted, Title} from '#/ui/kit/Text';
import {radius, spacing, tapSelect, usePalette} from '#/ui/theme';
import {EarlierWork} from './EarlierWork';
import {SpecialtyByWords} from './SpecialtyByWords';

/** A damaged trade must not lock the user out at the first start: the app works without one. */
function readTrades(): Preset[] {
  try {
    return listCachedPresets(appDb);
  } catch (error) {
    console.warn('trades', error);
    // With an empty list the cards and the words card vanish and «Дальше» stays disabled, but the
    // menu rows still lead on.
    return [];
  }
}

type TradesPageProps = {
  onPicked: () => void;
  onSkipped: () => void;
  /** There is nothing to ask: the books were begun before, here or on another phone. */
  onBegun: () => void;
};

export function TradesPage({onPicked, onSkipped, onBegun}: TradesPageProps) {
  const [trades] = useDbQuery(readTrades, [], {still: true});
  // Holds preset keys and is replaced, not changed, on every pick, as React compares by reference.
  // Trades found by words are added to the earlier ones: 'electrical' picked by hand and
  // 'plumbing' found make two, and the button then shows the number. A single pick leaves it at
  // «Дальше».
  const [picked, setPicked] = useState<ReadonlySet<string>>(new Set());

  // Applies the presets and takes the next step only if that returned true. Both run inside
  // attempt, so an exception while applying leaves the user on this page with his picks kept. For
  // records found on the server both outcomes are onBegun, as there is nothing more to ask.
  const start = (keys: readonly string[], next: () => void) => {
    attempt(() => (applyPresetFromCache(appDb, keys, seedDeps) ? next() : onBegun()));
  };
  // Moves the wizard to its prices page and opens the import over it, so that Back from the import
  // lands on prices and not on the trades, which are settled by then.
  const importPrices = () => {
    onPicked();
    router.push('/price-import');
  };
  return (
    <>
      <Screen>
        <EarlierWork onFound={() => start([], onBegun)} />
        <View style={styles.intro}>
          <Title>Чем занимаетесь?</Title>
          <Muted>
            Отметьте одну или несколько - подставлю типовой прайс, материалы и нормы расхода, без
            дублей. Всё можно поправить.
          </Muted>
        </View>
        <SpecialtyByWords
          presets={trades}
          onPicked={keys => setPicked(old => new Set([...old, ...keys]))}
        />
        <View style={styles.trades}>
          {trades.map(trade => (
            <TradeCard
              key={trade.key}
              trade={trade}
              picked={picked.has(trade.key)}
              onPress={() => setPicked(old => toggleOne(old, trade.key))}
            />
          ))}
        </View>
        <MenuGroup
          rows={[
            {
              icon: 'settings',
              title: 'Настрою сам',
              hint: 'Пустая база',
              // An empty list of keys still goes through start, so the check for books already
              // begun is made here too. The wizard then passes over the prices page and asks for
              // an object, unless there is one.
              onPress: () => start([], onSkipped),
            },
            {
              icon: 'database',
              title: 'Восстановить данные из копии',
              // Does not go through start: no preset is applied before the user has even chosen a
              // copy.
              onPress: () => router.push('/backup-restore'),
            },
            {
              icon: 'paperclip',
              title: 'Загрузить свой прайс',
              hint: 'Файл или фото',
              // The user brings his own prices, so no preset is applied and importPrices follows.
              onPress: () => start([], importPrices),
            },
          ]}
        />
      </Screen>
      <PinnedFooter>
        <Button
          title={
            picked.size > 1
              ? `Дальше - ${picked.size} ${plural(picked.size, 'специальность', 'специальности', 'специальностей')}`
              : 'Дальше'
          }
          disabled={picked.size === 0}
          onPress={() => start([...picked], onPicked)}
        />
      </PinnedFooter>
    </>
  );
}

type TradeCardProps = {trade: Preset; picked: boolean; onPress: () => void};

/**
 * One trade as a checkbox. It keeps no state: the tick, the border and the accessibility state all
 * follow picked, and a press is only reported to the page. The label joins title and description,
 * so that a screen reader reads the card as one item.
 */
function TradeCard({trade, picked, onPress}: TradeCardProps) {
  const palette = usePalette();
  return (
    <Pressable
      role="checkbox"
      aria-checked={picked}
      aria-label={`${trade.title}. ${trade.description}`}
      onPress={() => {
        tapSelect();
        onPress();
      }}
      style={fading(
        [
          styles.trade,
          {backgroundColor: palette.surface, borderColor: picked ? palette.accent : palette.line},
        ],
        0.7,
      )}
    >
      <Icon
        name={picked ? 'square-check' : 'square'}
        size={24}
        color={picked ? palette.accent : palette.inkMuted}
      />
      <View style={styles.texts}>
        <Body bold>{trade.title}</Body>
        <Muted>{trade.description}</Muted>
      </View>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  intro: {gap: spacing.xs},
  trades: {gap: spacing.sm},
  trade: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: spacing.md,
    padding: 12,
    // As wide when not picked, so that nothing moves.
    borderWidth: 2,
    borderRadius: radius.lg,
  },
  texts: {flex: 1},
});
