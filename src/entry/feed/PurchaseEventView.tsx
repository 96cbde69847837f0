/*
 * Shows a purchase: its main row, what was bought, and the papers kept with it. The attached files
 * are split by type, a PDF going to a tile and the images to a preview that opens a viewer.
 * Whether the viewer is open is the only state here, and it lives beside the preview.
 */
import {useState} from 'react';
import {Image, StyleSheet, View} from 'react-native';
import type {PurchaseEvent} from '#/ledger/feeds/events';
import {useDisplayUri} from '#/platform/display-uri';
import {isPdf} from '#/platform/kept-files';
import {fading, Pressable} from '#/ui/kit/Pressable';
import {Row} from '#/ui/kit/Row';
import {Body, Muted} from '#/ui/kit/Text';
import {PdfTile} from '#/ui/photos/PdfTile';
import {PhotoViewer} from '#/ui/photos/PhotoViewer';
import {radius, usePalette} from '#/ui/theme';
import {eventLine, qtyText} from './event-texts';

export function PurchaseEventView({event}: {event: PurchaseEvent}) {
  // `line` and `items` may both be missing, and each is drawn only when present.
  const {line, items} = event;
  // PDFs are also filtered out of the list for the photos below, since that part draws its entries
  // as images.
  const document = event.photos.find(isPdf);
  return (
    <>
      <Row {...eventLine(event)} />
      {line && <Body>{`+${qtyText(line)} ${line.name} → ${line.place}`}</Body>}
      {items && (
        <View>
          {items.lines.map((item, index) => (
            <Muted key={index}>{`• ${item.name} - ${qtyText(item)}`}</Muted>
          ))}
          {items.more > 0 && <Muted>{`и ещё ${items.more}`}</Muted>}
        </View>
      )}
      {document && <PdfTile uri={document} wide />}
      <ReceiptPhotos uris={event.photos.filter(uri => !isPdf(uri))} />
    </>
  );
}

function ReceiptPhotos({uris}: {uris: readonly string[]}) {
  // Holds the index of the photo to show, and null means closed. Zero is a real index, so a check
  // for a falsy value would take the first photo for a closed viewer.
  const [open, setOpen] = useState<number | null>(null);
  const [first, ...others] = uris;
  // Three photos give one preview and "ещё фото: 2"; the viewer gets all three.
  if (!first) return null;
  return (
    <>
      <Preview uri={first} onPress={() => setOpen(0)} />
      {others.length > 0 && <Muted>{`ещё фото: ${others.length}`}</Muted>}
      <PhotoViewer uris={uris} index={open} onClose={() => setOpen(null)} />
    </>
  );
}

function Preview({uri, onPress}: {uri: string; onPress: () => void}) {
  const palette = usePalette();
  // Until there is an address the box stays empty but keeps its height of 140, so nothing below
  // moves when the photo appears.
  const address = useDisplayUri(uri);
  return (
    <Pressable
      role="button"
      aria-label="Открыть фото чека"
      onPress={onPress}
      style={fading([styles.preview, {backgroundColor: palette.surface2}], 0.7)}
    >
      {address && <Image source={{uri: address}} resizeMode="cover" style={styles.photo} />}
    </Pressable>
  );
}

/**
 * The hidden overflow clips the photo to the rounded corners of the box.
 */
const styles = StyleSheet.create({
  preview: {height: 140, borderRadius: radius.md, overflow: 'hidden'},
  photo: {width: '100%', height: '100%'},
});
