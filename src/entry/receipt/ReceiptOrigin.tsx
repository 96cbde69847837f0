/*
 * Renders what a receipt was read from, so that it can be compared with the lines: the transcript
 * of a voice receipt, the pages, a card for data from ФНС, and the warnings. Each block has its
 * own condition, so several can stand together, and with none of them nothing is drawn. The only
 * state is which photo is open; the rest follows from the receipt passed in.
 */
import {memo, useState} from 'react';
import {StyleSheet} from 'react-native';
import {isPdf} from '#/platform/kept-files';
import {Card} from '#/ui/kit/Card';
import {Body, IconText, Muted, Warning} from '#/ui/kit/Text';
import {PdfTile} from '#/ui/photos/PdfTile';
import {PhotoViewer} from '#/ui/photos/PhotoViewer';
import {Thumbnail} from '#/ui/photos/Thumbnail';
import {SidewaysScroll} from '#/ui/tabs/SidewaysScroll';
import {spacing, usePalette} from '#/ui/theme';
import type {OpenedReceipt} from './open-receipt';

/** What was said or photographed, to check the lines against, and what the server remarked. */
export const ReceiptOrigin = memo(function ReceiptOrigin({opened}: {opened: OpenedReceipt}) {
  const {accent} = usePalette();
  const {result, from, files} = opened;
  return (
    <>
      {from === 'voice' && result.transcript ? (
        <Card>
          <Muted>Вы сказали</Muted>
          <Body>{`«${result.transcript}»`}</Body>
        </Card>
      ) : null}
      {files.length > 0 && <Pages files={files} />}
      {result.source === 'fns' && (
        <Card style={[styles.exact, {borderColor: accent}]}>
          <IconText icon="check" bold>
            Чек из ФНС - позиции, цены и итог точные
          </IconText>
          <Muted>Проверьте только сопоставление со складом.</Muted>
        </Card>
      )}
      {result.warnings.map((warning, index) => (
        <Warning key={index} text={warning} />
      ))}
    </>
  );
});

const PAGE = {width: 150, height: 200};

function Pages({files}: {files: readonly string[]}) {
  const [open, setOpen] = useState<number | null>(null);
  // The viewer gets photos alone, so the open index counts only them. With a.pdf, b.jpg and c.jpg
  // a tap on c opens index 1, though it is third in the strip; an index into all files would be
  // off by one for every PDF before it.
  const photos = files.filter(uri => !isPdf(uri));
  return (
    <>
      <PhotoViewer uris={photos} index={open} onClose={() => setOpen(null)} />
      <SidewaysScroll contentContainerStyle={styles.strip}>
        {files.map(uri =>
          isPdf(uri) ? (
            <PdfTile key={uri} uri={uri} {...PAGE} />
          ) : (
            <Thumbnail
              key={uri}
              uri={uri}
              label="Открыть фото чека"
              onPress={() => setOpen(photos.indexOf(uri))}
              {...PAGE}
            />
          ),
        )}
      </SidewaysScroll>
    </>
  );
}

const styles = StyleSheet.create({
  exact: {borderWidth: 1},
  strip: {gap: spacing.sm},
});
