import {StyleSheet, Text} from 'react-native';
import {spacing, TAP_MIN, type, usePalette} from '#/ui/theme';
import {fading, Pressable} from './Pressable';

type TextLinkProps = {
  title: string;
  onPress: () => void;
  /** For a link that opens and folds what stands beside it. */
  expanded?: boolean;
  /** "link" for one that leads out of the app. */
  role?: 'button' | 'link';
};

/** A quiet action that reads as part of the text; its room to tap is that of any button. */
export function TextLink({title, onPress, expanded, role = 'button'}: TextLinkProps) {
  const {bronzeLink} = usePalette();
  return (
    <Pressable role={role} aria-expanded={expanded} onPress={onPress} style={fading(styles.link)}>
      <Text style={[type.small, styles.text, {color: bronzeLink}]}>{title}</Text>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  // The space between it and its neighbours is its own to tap.
  link: {
    alignSelf: 'flex-start',
    minHeight: TAP_MIN,
    justifyContent: 'center',
    marginVertical: -spacing.sm,
  },
  text: {textDecorationLine: 'underline'},
});
