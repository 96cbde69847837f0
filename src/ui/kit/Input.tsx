/*
 * Wraps the platform's text input with the look of the forms and ties it to the other fields of
 * its screen. While mounted it is joined to the `ScreenFieldsContext`, which is told when the
 * field gains focus and when Enter should leave it. Without that context it works as a plain
 * input.
 */
import type {Ref} from 'react';
import {useContext, useEffect, useImperativeHandle, useRef, useState} from 'react';
import type {TextInputProps} from 'react-native';
import {StyleSheet, TextInput} from 'react-native';
import {useLatest} from '#/ui/hooks/useLatest';
import {fontOf, fs, TAP_MIN, type, useIsLight, usePalette} from '#/ui/theme';
import {ScreenFieldsContext} from './screen-fields';

type InputProps = TextInputProps & {ref?: Ref<TextInput>};

/** The bare input of every form; `Field` puts a label above it. */
export function Input({ref, style, onFocus, onBlur, ...props}: InputProps) {
  const palette = usePalette();
  const isLight = useIsLight();
  const fields = useContext(ScreenFieldsContext);
  const [focused, setFocused] = useState(false);
  const input = useRef<TextInput>(null);
  // The component needs a ref of its own for the calls below, so the caller's `ref` is handed the
  // same input here.
  useImperativeHandle(ref, () => input.current as TextInput);
  const latest = useLatest(props);
  // What `join` returns becomes the effect's cleanup. The effect depends on `latest` and not on
  // `props`, which is a new object at every render.
  useEffect(
    () => (input.current ? fields?.join(input.current, latest) : undefined),
    [fields, latest],
  );

  const {multiline, onSubmitEditing} = props;
  const isEmail = props.keyboardType === 'email-address';
  // A field with an action of its own on Enter keeps it; the others hand on to the next one.
  const handsOn = fields && !multiline && !onSubmitEditing;
  // The order of the spreads matters: a caller may override the defaults above `props`, but not
  // the ref and handlers below. `submit` keeps the focus on Enter, so that `leave` decides where
  // it goes.
  return (
    <TextInput
      autoCapitalize={isEmail ? 'none' : 'sentences'}
      autoCorrect={!isEmail}
      placeholderTextColor={palette.textMuted}
      cursorColor={palette.ink}
      selectionColor={palette.info}
      keyboardAppearance={isLight ? 'light' : 'dark'}
      {...props}
      ref={input}
      {...(handsOn && {
        submitBehavior: 'submit',
        blurOnSubmit: false,
        onSubmitEditing: () => input.current && void fields.leave(input.current),
      })}
      onFocus={event => {
        // `onFocus` and `onBlur` are taken out of `props` and called from here, so the border
        // colour and the caller's handler both get their turn.
        setFocused(true);
        fields?.reveal();
        onFocus?.(event);
      }}
      onBlur={event => {
        setFocused(false);
        onBlur?.(event);
      }}
      style={[
        fontOf(type.body),
        styles.input,
        multiline && styles.multiline,
        {
          fontSize: fs(16),
          color: palette.text,
          backgroundColor: palette.field,
          borderColor: focused ? palette.ink : palette.control,
        },
        style,
      ]}
    />
  );
}

/**
 * The browser's outline is switched off because the border colour already shows the focus.
 */
const styles = StyleSheet.create({
  input: {
    minHeight: TAP_MIN,
    paddingHorizontal: 12,
    paddingVertical: 8,
    borderWidth: 1,
    borderRadius: 14,
    outlineWidth: 0,
  },
  multiline: {
    minHeight: 2 * TAP_MIN,
    paddingVertical: 14,
    textAlignVertical: 'top',
    ...{fieldSizing: 'content'}, // so that it grows with its text in a browser too
  },
});
