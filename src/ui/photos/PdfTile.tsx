/*
 * Shows a PDF document as a small tile or as a full-width row, without drawing its pages. A tap on
 * either hands the file to the share function, and a failure there goes to the error display. The
 * tile can also carry a remove button, which asks first and then leaves the removal to the owner.
 */
import {StyleSheet, Text, View} from 'react-native';
import {shareFile} from '#/platform/share';
import {askBeforeLoss} from '#/ui/dialogs/ask-before-loss';
import {showError} from '#/ui/errors/show-error';
import {Icon} from '#/ui/kit/Icon';
import {fading, Pressable} from '#/ui/kit/Pressable';
import {radius, spacing, TAP_MIN, type, usePalette} from '#/ui/theme';

type PdfTileProps = {
  uri: string;
  width?: number;
  height?: number;
  /**
   * Without it the tile has no remove button.
   */
  onDelete?: (uri: string) => void;
  /** A row as wide as its place, without a way to remove the document. */
  wide?: boolean;
};

/** Stands for a PDF document; a tap offers the apps that can show it. */
export function PdfTile({uri, width = 84, height = 84, onDelete, wide}: PdfTileProps) {
  const palette = usePalette();
  // Not awaited, so the `catch` is what keeps a failed share from ending as an unhandled
  // rejection.
  const open = () => {
    shareFile(uri, {type: 'application/pdf', uti: 'com.adobe.pdf', title: 'Документ PDF'}).catch(
      showError,
    );
  };
  // Nothing is deleted here: the callback handed to the dialog passes the `uri` on, and the
  // deletion that the dialog's text promises is up to `onDelete`.
  const remove = () =>
    askBeforeLoss('Убрать документ?', 'PDF удалится с телефона.', 'Убрать', () => onDelete?.(uri));

  // Returns before `width`, `height` and `onDelete` are used, so they have no effect on a wide
  // row.
  if (wide) {
    return (
      <Pressable
        role="button"
        aria-label="Открыть документ PDF"
        onPress={open}
        style={fading(styles.row)}
      >
        <Icon name="file-text" size={22} color={palette.ink} />
        <Text style={[type.body, styles.title, {color: palette.ink}]}>Документ PDF</Text>
        <Text style={[type.small, {color: palette.inkMuted}]}>открыть</Text>
        <Icon name="chevron-right" size={20} color={palette.inkMuted} />
      </Pressable>
    );
  }
  // `height` is that of the tile alone; with a remove button the whole grows by at least
  // `TAP_MIN`. That button stands beside the tile's pressable and not inside it, so pressing it
  // doesn't open the document.
  return (
    <View style={{width}}>
      <Pressable
        role="button"
        aria-label="Открыть документ PDF"
        onPress={open}
        style={fading([
          styles.tile,
          {height, borderColor: palette.line, backgroundColor: palette.surface},
        ])}
      >
        <Text style={[type.bodyStrong, {color: palette.ink}]}>PDF</Text>
        <Text style={[type.small, {color: palette.inkMuted}]}>открыть</Text>
      </Pressable>
      {onDelete && (
        <Pressable
          role="button"
          aria-label="Убрать документ PDF"
          hitSlop={{left: 8, right: 8}}
          onPress={remove}
          style={fading(styles.remove)}
        >
          <Text style={[type.small, {color: palette.bronzeLink}]}>убрать</Text>
        </Pressable>
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  row: {flexDirection: 'row', alignItems: 'center', gap: spacing.sm, minHeight: TAP_MIN},
  title: {flex: 1},
  tile: {
    alignItems: 'center',
    justifyContent: 'center',
    borderWidth: StyleSheet.hairlineWidth,
    borderRadius: radius.md,
  },
  remove: {minHeight: TAP_MIN, alignItems: 'center', justifyContent: 'center'},
});
