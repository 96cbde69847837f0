/*
 * Draws a switch in the theme's colours, and a labelled row around it that can be pressed
 * anywhere. A pressable fills the row behind the texts and the switch; the texts let touches fall
 * through to it, while the switch takes its own. Both ways end in the same `onChange`, and the
 * position shown follows the owner's `value`.
 */
import {StyleSheet, Switch, Text, View} from 'react-native';
import {spacing, TAP_MIN, type, useIsLight, usePalette} from '#/ui/theme';
import {Pressable} from './Pressable';

type AppSwitchProps = {
  value: boolean;
  onValueChange: (value: boolean) => void;
  accessibilityLabel: string;
  disabled?: boolean;
};

export function AppSwitch({
  value,
  onValueChange,
  accessibilityLabel,
  disabled = false,
}: AppSwitchProps) {
  const palette = usePalette();
  const isLight = useIsLight();
  // The knob must stand out from the track of the on state, which is bronze in the light theme and
  // muted ink in the dark one.
  const knobOn = isLight ? palette.surface : palette.ink;
  return (
    <Switch
      value={value}
      onValueChange={onValueChange}
      aria-label={accessibilityLabel}
      disabled={disabled}
      trackColor={{true: isLight ? palette.bronze : palette.inkMuted, false: palette.line}}
      thumbColor={value ? knobOn : palette.inkMuted}
      {...{activeThumbColor: knobOn}} // a browser asks for the knob's second colour by this name
      ios_backgroundColor={palette.line}
    />
  );
}

type ToggleProps = {
  label: string;
  hint?: string;
  /** As the head of a card whose content it switches on. */
  bold?: boolean;
  value: boolean;
  /**
   * Gets the value wanted, not the one shown: a press on the row while `value` is true gives
   * false, just as the switch would.
   */
  onChange: (value: boolean) => void;
  disabled?: boolean;
};

/** The whole row acts for the switch; keyboards and screen readers find the switch alone. */
export function Toggle({label, hint, bold, value, onChange, disabled = false}: ToggleProps) {
  const palette = usePalette();
  return (
    <View style={styles.row}>
      <Pressable
        accessible={false}
        focusable={false}
        tabIndex={-1}
        disabled={disabled}
        onPress={() => onChange(!value)}
        style={StyleSheet.absoluteFill}
      />
      <View style={[styles.texts, disabled && styles.disabled]}>
        <Text style={[bold ? type.bodyStrong : type.body, {color: palette.text}]}>{label}</Text>
        {hint ? <Text style={[type.small, {color: palette.textMuted}]}>{hint}</Text> : null}
      </View>
      <AppSwitch
        value={value}
        onValueChange={onChange}
        accessibilityLabel={label}
        disabled={disabled}
      />
    </View>
  );
}

/**
 * `pointerEvents: 'none'` on the texts is what lets a tap on the label reach the pressable, which
 * is their sibling and not their parent. `disabled` dims the texts alone, as the switch is told of
 * it separately.
 */
const styles = StyleSheet.create({
  row: {flexDirection: 'row', alignItems: 'center', gap: spacing.md, minHeight: TAP_MIN},
  texts: {flex: 1, pointerEvents: 'none'},
  disabled: {opacity: 0.55},
});
