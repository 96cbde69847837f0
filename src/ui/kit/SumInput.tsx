/*
 * Adds plus, minus and equals keys to a text input and replaces a typed sum by its result. The
 * owner holds the text: keys and results alike go out through `onChangeText` and come back as
 * `value`. While the field has the focus, a watcher from `open-sum` can also ask for the result;
 * `touchField` here and `touchAround` on the screens and layers report touches to that module.
 */
import type {ReactNode} from 'react';
import {useEffect, useRef, useState} from 'react';
import type {KeyboardTypeOptions, TextInput} from 'react-native';
import {StyleSheet, Text, View} from 'react-native';
import {keepsFocus} from '#/platform/keyboard';
import {useLatest} from '#/ui/hooks/useLatest';
import {evalSum, holdsOperator} from '#/ui/numbers/sum';
import {fontOf, fs, spacing, TAP_MIN, type, usePalette} from '#/ui/theme';
import {Icon} from './Icon';
import {Input} from './Input';
import {touchField, watchSum} from './open-sum';
import {fading, Pressable} from './Pressable';

type SumInputProps = {
  'aria-label': string;
  value: string;
  onChangeText: (text: string) => void;
  onBlur?: () => void;
  placeholder?: string;
  keyboardType?: KeyboardTypeOptions;
  autoFocus?: boolean;
  maxLength?: number;
};

/** An input with the keys for a sum, worked out on «=» and whenever the field is left. */
export function SumInput({value, onChangeText, onBlur, ...input}: SumInputProps) {
  const palette = usePalette();
  const field = useRef<TextInput>(null);
  // Set by the calculator key. The sign keys also show without it as long as the text holds an
  // operator.
  const [opened, setOpened] = useState(false);
  const stopWatching = useRef<() => void>(undefined);

  // Where `evalSum` gives null the text stays as typed, so an unfinished sum isn't lost.
  const workOut = () => {
    const sum = evalSum(value);
    if (sum !== null) onChangeText(sum);
  };
  // The watcher is set on focus, but the text changes afterwards. Going through the latest
  // function keeps it from working out the text of the moment of focus.
  const latestWorkOut = useLatest(workOut);
  // A field may be unmounted while it has the focus; the watcher must not outlive it.
  useEffect(() => () => stopWatching.current?.(), []);

  // The sign goes to the end of the text, wherever the cursor is, and the focus returns so that
  // typing can go on.
  const append = (sign: string) => {
    onChangeText(value + sign);
    field.current?.focus();
  };
  return (
    <View style={styles.line} onTouchStart={touchField}>
      <Input
        {...input}
        ref={field}
        value={value}
        onChangeText={onChangeText}
        onFocus={() => {
          stopWatching.current = watchSum(() => latestWorkOut.current());
        }}
        onBlur={() => {
          // The watcher goes first, as the blur works out the sum itself. The owner's `onBlur`
          // comes last, after the result has been handed over.
          stopWatching.current?.();
          workOut();
          onBlur?.();
        }}
        style={styles.sum}
      />
      {opened || holdsOperator(value) ? (
        <>
          <Key name="Плюс" onPress={() => append('+')}>
            +
          </Key>
          <Key name="Минус" onPress={() => append('\u2212')}>
            {'\u2212'}
          </Key>
          <Key
            name="Посчитать"
            onPress={() => {
              workOut();
              // Folds the keys away, unless the text still holds an operator because it couldn't
              // be worked out.
              setOpened(false);
            }}
          >
            =
          </Key>
        </>
      ) : (
        <Key
          name="Калькулятор"
          onPress={() => {
            setOpened(true);
            field.current?.focus();
          }}
        >
          <Icon name="calculator" size={20} color={palette.ink} />
        </Key>
      )}
    </View>
  );
}

type KeyProps = {name: string; onPress: () => void; children: ReactNode};

/**
 * A string child is drawn as a large sign; anything else, such as the calculator icon, is drawn as
 * it is. The name is what a screen reader says in place of the sign.
 */
function Key({name, onPress, children}: KeyProps) {
  const palette = usePalette();
  return (
    <Pressable
      {...keepsFocus}
      role="button"
      aria-label={name}
      onPress={onPress}
      style={fading(
        [styles.key, {backgroundColor: palette.surface2, borderColor: palette.control}],
        0.7,
      )}
    >
      {typeof children === 'string' ? (
        <Text style={[fontOf(type.bodyStrong), {fontSize: fs(20), color: palette.ink}]}>
          {children}
        </Text>
      ) : (
        children
      )}
    </Pressable>
  );
}

const styles = StyleSheet.create({
  line: {flexDirection: 'row', gap: spacing.xs},
  sum: {flex: 1, minWidth: 96},
  key: {
    width: 44,
    minHeight: TAP_MIN,
    alignItems: 'center',
    justifyContent: 'center',
    borderWidth: 1,
    borderRadius: 10,
  },
});
