/*
 * Lets the user try a text size and weight before they reach the rest of the app. The sliders
 * change only a local choice, which the preview draws with its own type styles; the apply button
 * then hands that choice to the shared preferences. The haptics toggle skips this path and writes
 * to the preferences directly.
 */
import {useState} from 'react';
import {StyleSheet, Text, View} from 'react-native';
import {formatRub, timesPrice} from '#/domain';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {StepSlider} from '#/ui/kit/StepSlider';
import {Title} from '#/ui/kit/Text';
import {Toggle} from '#/ui/kit/Toggle';
import type {TextPrefs, TextWeight} from '#/ui/theme';
import {
  buildType,
  DEFAULT_TEXT_SIZE,
  radius,
  spacing,
  TEXT_SIZES,
  usePalette,
  useUiPrefs,
} from '#/ui/theme';

/**
 * The order is the order of the slider's steps. Each weight that can be applied needs an entry: a
 * missing one would give index -1, and reading its name would throw.
 */
const WEIGHTS: readonly {value: TextWeight; name: string}[] = [
  {value: 'regular', name: 'Тонкий'},
  {value: 'medium', name: 'Средний'},
  {value: 'bold', name: 'Плотный'},
];

type Look = Pick<TextPrefs, 'scale' | 'weight'>;

/**
 * The button that returns to this look spells out its size and weight in the title, so the two
 * have to be changed together.
 */
const USUAL: Look = {scale: DEFAULT_TEXT_SIZE, weight: 'regular'};

const isSame = (a: Look, b: Look) => a.scale === b.scale && a.weight === b.weight;

/** Size and weight are tried out on a preview first; haptics change at once. */
export function TextPrefsCard() {
  const applied = useUiPrefs();
  // Starts from the applied look and is not synced afterwards. Returning to the usual look also
  // changes just this state, so it still has to be applied.
  const [chosen, setChosen] = useState<Look>({scale: applied.scale, weight: applied.weight});
  // Gives -1 for a size that is not among the steps; the slider then stands at the first step,
  // while its label still shows the real size.
  const size = TEXT_SIZES.findIndex(step => step === chosen.scale);
  const weight = WEIGHTS.findIndex(({value}) => value === chosen.weight);
  // Looks at scale and weight alone, so flipping haptics never enables the apply button.
  const changed = !isSame(chosen, applied);
  return (
    <Card>
      <Title>Размер текста</Title>
      <StepSlider
        name="Размер текста"
        steps={TEXT_SIZES.length}
        index={Math.max(size, 0)}
        onChange={step => setChosen(old => ({...old, scale: TEXT_SIZES[step]!}))}
        label={String(chosen.scale)}
      />
      <Title>Толщина</Title>
      <StepSlider
        name="Толщина"
        steps={WEIGHTS.length}
        index={weight}
        onChange={step => setChosen(old => ({...old, weight: WEIGHTS[step]!.value}))}
        label={WEIGHTS[weight]!.name}
      />
      <Preview {...chosen} />
      <Button
        title={changed ? 'Применить' : 'Применено'}
        disabled={!changed}
        onPress={() => applied.set(chosen)}
      />
      {!isSame(chosen, USUAL) && (
        <Button title="Как было (15, тонкий)" kind="secondary" onPress={() => setChosen(USUAL)} />
      )}
      <Toggle
        label="Виброотклик"
        hint="Лёгкая вибрация при нажатии на меню, кнопки и галочки."
        value={applied.haptics}
        onChange={haptics => applied.set({haptics})}
      />
    </Card>
  );
}

/**
 * Sample figures in the chosen look. buildType is called with the tried values, which is why this
 * text changes while the rest of the card keeps the applied size. The sums are fixed and should
 * stay consistent: 120 × 9000 = 1 080 000.
 */
function Preview({scale, weight}: Look) {
  const {bg, line, ink, inkMuted} = usePalette();
  const {small, moneyLg, heading, body} = buildType(scale, weight);
  return (
    <View style={[styles.preview, {backgroundColor: bg, borderColor: line}]}>
      <Text style={[small, {color: inkMuted}]}>Маржа · октябрь</Text>
      <Text style={[moneyLg, {color: ink}]}>{formatRub(6_393_400)}</Text>
      <Text style={[heading, {color: ink}]}>Красная, 15</Text>
      <Text style={[body, {color: ink}]}>
        Прокладка кабеля: 120&nbsp;м{timesPrice(9000)} =&nbsp;{formatRub(1_080_000)}
      </Text>
      <Text style={[small, {color: inkMuted}]}>заказчик Андрей · долг {formatRub(2_800_000)}</Text>
    </View>
  );
}

const styles = StyleSheet.create({
  preview: {gap: spacing.xs, padding: spacing.md, borderWidth: 1, borderRadius: radius.md},
});
