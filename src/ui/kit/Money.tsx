/*
 * Draws amounts of money with the kopecks smaller than the roubles. `Money` picks a text style and
 * a colour from the tone and hands the text to `MoneyText`, which splits it and draws the parts in
 * one line of text.
 */
import type {ColorValue, TextStyle} from 'react-native';
import {Text, View} from 'react-native';
import type {Tone} from '#/ui/numbers/money-text';
import {splitMoney} from '#/ui/numbers/money-text';
import {tabular, type, usePalette} from '#/ui/theme';
import {FittedText} from './FittedText';

type MoneyTextProps = {
  text: string;
  style?: TextStyle;
  color: ColorValue;
  /** Keeps a large amount on one line by drawing it smaller. */
  fitted?: boolean;
};

/** An amount with quieter kopecks; any other text is drawn whole. */
export function MoneyText({text, style = type.body, color, fitted}: MoneyTextProps) {
  const palette = usePalette();
  const money = splitMoney(text);
  // Plain ink has a muted partner for the kopecks; any other colour is kept for the whole amount.
  const quiet = color === palette.ink ? palette.inkMuted : color;
  const Line = fitted ? FittedText : Text;
  // Kopecks take 0.72 of the style's font size: without a size, 15 gives 10.8, rounded to 11.
  return (
    <Line style={[style, tabular, {color}]}>
      {money ? money.sign + money.rub : text}
      {money && (
        <Text style={{fontSize: Math.round((style.fontSize ?? 15) * 0.72), color: quiet}}>
          {`${money.kop}\u00a0₽`}
        </Text>
      )}
    </Line>
  );
}

type MoneyProps = {value: string; size?: 'xl' | 'lg'; tone?: Tone; caption?: string | null};

export function Money({value, size = 'xl', tone, caption}: MoneyProps) {
  const palette = usePalette();
  // A given tone wins, even over a minus sign. Otherwise a leading U+2212 or hyphen means 'minus',
  // and a leading plus stays neutral.
  const meaning = tone ?? (/^[\u2212-]/.test(value) ? 'minus' : 'neutral');
  return (
    <View>
      <MoneyText
        fitted
        text={value}
        style={size === 'xl' ? type.moneyXl : type.moneyLg}
        color={meaning === 'neutral' ? palette.ink : palette[meaning]}
      />
      {caption ? <Text style={[type.small, {color: palette.inkMuted}]}>{caption}</Text> : null}
    </View>
  );
}
