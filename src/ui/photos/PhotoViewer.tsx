/*
 * Shows a list of photos full screen, one page to a photo, with buttons to share, delete and
 * close. The space for the photos is measured first, and the paged list is mounted once its height
 * is known. A swipe or an arrow key moves the list, and the scroll offset then sets the page, from
 * which the caption and the actions find their photo. A zoomed image reports itself here, which
 * stops the paging until it is whole again. Deleting asks first, then either closes the viewer or
 * picks a page that still exists.
 */
import {useEffect, useLayoutEffect, useRef, useState} from 'react';
import {FlatList, Modal, StyleSheet, Text, View} from 'react-native';
import {GestureHandlerRootView} from 'react-native-gesture-handler';
import {useSafeAreaInsets} from 'react-native-safe-area-context';
import {onKeys} from '#/platform/keyboard';
import {keepsClicks} from '#/platform/layer-clicks';
import {scrollsSideways} from '#/platform/mouse';
import {shareFile} from '#/platform/share';
import {askBeforeLoss} from '#/ui/dialogs/ask-before-loss';
import {DialogHost} from '#/ui/dialogs/DialogHost';
import {showError} from '#/ui/errors/show-error';
import {useBackCloses} from '#/ui/hooks/useBackCloses';
import {Column, useColumnWidth} from '#/ui/kit/Column';
import type {IconName} from '#/ui/kit/Icon';
import {Icon} from '#/ui/kit/Icon';
import {fading, Pressable} from '#/ui/kit/Pressable';
import {spacing, TAP_MIN, type, usePalette} from '#/ui/theme';
import {ZoomableImage} from './ZoomableImage';

type PhotoViewerProps = {
  /**
   * Each uri is also the key of its page in the list, so the same one must not appear twice.
   */
  uris: readonly string[];
  /** The photo to open at; null while the viewer is closed. */
  index: number | null;
  /**
   * Called by the close button, by going back, and after the last photo has been deleted.
   */
  onClose: () => void;
  /** Takes the photo out of its record and of `uris`; without it the viewer offers no delete. */
  onDelete?: (uri: string) => void;
};

/**
 * Closing unmounts OpenViewer, so page, height and zoom start afresh at the next opening. `index`
 * merely seeds the page: changing it while the viewer is open turns nothing.
 */
export function PhotoViewer({uris, index, ...actions}: PhotoViewerProps) {
  if (index === null || uris.length === 0) return null;
  return <OpenViewer uris={uris} index={index} {...actions} />;
}

function OpenViewer({uris, index, onClose, onDelete}: PhotoViewerProps & {index: number}) {
  const palette = usePalette();
  const insets = useSafeAreaInsets();
  const width = useColumnWidth();
  // Zero until the first layout; the list waits for it, because each page needs the height for its
  // box.
  const [height, setHeight] = useState(0);
  // The page the scroll offset last gave. It may lie outside the list for a moment, so read
  // `shown` instead.
  const [page, setPage] = useState(index);
  const [zoomed, setZoomed] = useState(false);
  const pages = useRef<FlatList<string>>(null);
  const count = uris.length;
  // Holds the page inside the list: pulling the first photo to the right may round to -1, which
  // becomes 0, and page 3 of three photos becomes 2.
  const shown = Math.min(Math.max(page, 0), count - 1);

  useBackCloses(onClose);
  // A deleted image goes without reporting that it is no longer zoomed, and paging would stay
  // locked. `count` is needed beside `shown`: deleting the first of three photos leaves `shown` at
  // 0.
  useEffect(() => setZoomed(false), [shown, count]);
  const isLaidOut = height > 0;
  // A browser's list would show, and let zoom, its first page before it turns to this one. The pages
  // get another width when the phone turns, and the last one may be deleted.
  useLayoutEffect(() => {
    // Offsets are in points, not pages: page 2 lies at 800 while a page is 400 wide, and at 1400
    // once it is 700 wide.
    pages.current?.scrollToOffset({offset: shown * width, animated: false});
    // eslint-disable-next-line react-hooks/exhaustive-deps -- a swipe scrolls by itself
  }, [isLaidOut, width, count]);

  const share = () => {
    shareFile(uris[shown]!, {type: 'image/jpeg', title: 'Фото'}).catch(showError);
  };
  // The uri is taken before the question, so the answer deletes the photo that was asked about,
  // whatever page is shown by then.
  const remove = () => {
    const uri = uris[shown]!;
    askBeforeLoss('Удалить фото?', 'Фото удалится из записи.', 'Удалить', () => {
      onDelete?.(uri);
      // `count` is still the number from before the deletion. With three photos, deleting the last
      // gives min(2, 1) = 1, the new last one; deleting the first stays at 0, where the next photo
      // moves in.
      if (count === 1) onClose();
      else setPage(Math.min(shown, count - 2));
    });
  };
  // Moves the list without setting the page: onScroll does that as the list passes the middle
  // between two photos. While an image is zoomed the arrow keys do nothing, like a swipe.
  const turn = (step: -1 | 1) => {
    if (!zoomed) pages.current?.scrollToOffset({offset: (shown + step) * width});
  };
  const hint = zoomed
    ? 'тяните пальцем, двойное касание - весь документ'
    : 'двойное касание или два пальца - увеличить';
  // The gesture root stands inside the modal because on Android a modal is a native view tree of
  // its own, which a root outside doesn't reach. getItemLayout lets the list open straight at
  // `shown` without measuring the pages before it. The page is the rounded offset: with pages 400
  // wide, 610 / 400 = 1.5 and a bit, so page 2.
  return (
    <Modal
      aria-label="Просмотр фото"
      animationType="fade"
      statusBarTranslucent
      navigationBarTranslucent
      onRequestClose={onClose}
    >
      <View style={styles.viewer} {...keepsClicks}>
        <Column>
          <GestureHandlerRootView
            {...onKeys({ArrowLeft: () => turn(-1), ArrowRight: () => turn(1)})}
            style={[
              styles.viewer,
              {
                backgroundColor: palette.bg,
                paddingTop: insets.top,
                paddingBottom: Math.max(insets.bottom, spacing.sm),
              },
            ]}
          >
            <View
              style={styles.photos}
              onLayout={event => setHeight(Math.floor(event.nativeEvent.layout.height))}
            >
              {isLaidOut && (
                <FlatList
                  ref={pages}
                  data={uris}
                  keyExtractor={uri => uri}
                  renderItem={({item}) => (
                    <ZoomableImage uri={item} box={{width, height}} onZoomChange={setZoomed} />
                  )}
                  horizontal
                  pagingEnabled
                  scrollEnabled={!zoomed}
                  {...(!zoomed && scrollsSideways)}
                  // The count below says which page this is.
                  showsHorizontalScrollIndicator={false}
                  initialScrollIndex={shown}
                  getItemLayout={(_, item) => ({length: width, offset: width * item, index: item})}
                  windowSize={3}
                  scrollEventThrottle={32}
                  onScroll={event => setPage(Math.round(event.nativeEvent.contentOffset.x / width))}
                />
              )}
            </View>
            {/* The longer hint takes two lines, and the photo must not jump for it. */}
            <Text
              style={[
                type.small,
                styles.caption,
                {color: palette.inkMuted, minHeight: 2 * type.small.lineHeight},
              ]}
            >
              {/* It asks for a touch, which a photo without its place yet would not take. */}
              {isLaidOut && (count > 1 ? `${shown + 1} из ${count} · ${hint}` : hint)}
            </Text>
            <View style={styles.actions}>
              <Action icon="share-2" label="Поделиться" onPress={share} />
              {onDelete && <Action icon="trash-2" label="Удалить" danger onPress={remove} />}
              <Action icon="x" label="Закрыть" onPress={onClose} />
            </View>
            {/* iOS would not show a dialog of the app under this layer. */}
            <DialogHost />
          </GestureHandlerRootView>
        </Column>
      </View>
    </Modal>
  );
}

type ActionProps = {icon: IconName; label: string; danger?: boolean; onPress: () => void};

/**
 * `danger` colours the icon alone; the label keeps the usual ink.
 */
function Action({icon, label, danger, onPress}: ActionProps) {
  const palette = usePalette();
  return (
    <Pressable role="button" onPress={onPress} style={fading(styles.action)}>
      <Icon name={icon} size={24} color={danger ? palette.danger : palette.ink} />
      <Text style={[type.small, {color: palette.ink}]}>{label}</Text>
    </Pressable>
  );
}

/**
 * The photos take the height that the caption and the actions leave, so anything that makes those
 * taller shrinks the image box.
 */
const styles = StyleSheet.create({
  viewer: {flex: 1},
  photos: {flex: 1},
  caption: {textAlign: 'center', marginHorizontal: spacing.md, marginVertical: spacing.sm},
  actions: {flexDirection: 'row', justifyContent: 'space-evenly'},
  action: {
    flex: 1,
    minHeight: TAP_MIN,
    alignItems: 'center',
    justifyContent: 'center',
    gap: 2,
  },
});
