/*
 * Offers a button for picking a screenshot or, once there is one, its thumbnail with a button for
 * removing it. The address belongs to the parent, which passes `uri` and learns of changes through
 * `onChange`. A picked photo goes through `take`, which checks its size, copies it and reports the
 * address of the copy.
 */
import {Image, StyleSheet, View} from 'react-native';
import {useDisplayUri} from '#/platform/display-uri';
import {fileSize} from '#/platform/files';
import type {PickedPhoto} from '#/platform/image-picker';
import {appAlert} from '#/ui/dialogs/app-alert';
import {showError} from '#/ui/errors/show-error';
import {Button} from '#/ui/kit/Button';
import {radius, spacing, usePalette} from '#/ui/theme';
import {usePhotoErrand} from '#/widgets/photos/photo-errand';
import {copyScreenshot, FEEDBACK_MAX_IMAGE_BYTES} from './screenshots';

type ScreenshotFieldProps = {
  uri: string | null;
  disabled: boolean;
  onChange: (uri: string | null) => void;
};

export function ScreenshotField({uri, disabled, onChange}: ScreenshotFieldProps) {
  // Only the first photo counts. An empty list returns early and leaves the form as it was.
  const take = async ([picture]: readonly PickedPhoto[]) => {
    if (!picture) return;
    // The picker itself tells the size of the original, and gives a smaller copy.
    if ((await fileSize(picture.uri)) > FEEDBACK_MAX_IMAGE_BYTES) {
      appAlert(
        'Скриншот слишком большой',
        'Нужен файл до 5 МБ. Выберите другой или отправьте без скриншота.',
      );
      // Returning before the copy keeps the current screenshot. The limit is 5 * 1024 * 1024 =
      // 5242880 bytes, and a file of exactly that size is accepted.
      return;
    }
    onChange(await copyScreenshot(picture));
  };
  // Photos may come through this callback or through the promise of `ask`; both lead to `take`,
  // and a failed check or copy reaches `showError` either way.
  const ask = usePhotoErrand({onReturn: ({photos}) => void take(photos).catch(showError)});
  if (!uri) {
    return (
      <Button
        title="Прикрепить скриншот"
        icon="image"
        kind="secondary"
        disabled={disabled}
        onPress={() => void ask('gallery', {quality: 0.8}).then(take).catch(showError)}
      />
    );
  }
  return (
    <View style={styles.picked}>
      <Thumbnail uri={uri} />
      <View style={styles.button}>
        <Button
          title="Убрать скриншот"
          kind="secondary"
          disabled={disabled}
          onPress={() => onChange(null)}
        />
      </View>
    </View>
  );
}

function Thumbnail({uri}: {uri: string}) {
  const {line, surface2} = usePalette();
  // While there is no address to display, the frame keeps its fixed 64 by 96 size, so the row
  // doesn't shift when the image appears.
  const address = useDisplayUri(uri);
  return (
    <View
      accessible
      role="img"
      aria-label="Скриншот"
      style={[styles.thumbnail, {borderColor: line, backgroundColor: surface2}]}
    >
      {address && (
        <Image source={{uri: address}} resizeMethod="resize" style={StyleSheet.absoluteFill} />
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  picked: {flexDirection: 'row', alignItems: 'center', gap: spacing.md},
  thumbnail: {
    width: 64,
    height: 96,
    borderWidth: StyleSheet.hairlineWidth,
    borderRadius: radius.md,
    overflow: 'hidden',
  },
  button: {flex: 1},
});
