import {Pressable, StyleSheet} from 'react-native';
import {Icon} from '#/ui/kit/Icon';
import {leave} from '#/ui/navigation';
import {TAP_MIN, usePalette} from '#/ui/theme';

/** The router's button has an English name and is missing on a page opened by its address. */
export const backButton = () => <BackButton />;

function BackButton() {
  const {ink} = usePalette();
  return (
    <Pressable role="button" aria-label="Назад" onPress={() => leave('/')} style={styles.button}>
      <Icon name="arrow-left" size={24} color={ink} />
    </Pressable>
  );
}

const styles = StyleSheet.create({
  button: {width: TAP_MIN, height: TAP_MIN, alignItems: 'center', justifyContent: 'center'},
});
