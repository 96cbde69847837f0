import {useState} from 'react';
import {StyleSheet} from 'react-native';
import type {PhotoSource} from '#/platform/image-picker';
import {isPdf, keepFile} from '#/platform/kept-files';
import {showError} from '#/ui/errors/show-error';
import {useLatest} from '#/ui/hooks/useLatest';
import {Button} from '#/ui/kit/Button';
import {ButtonRow} from '#/ui/kit/ButtonRow';
import {Muted} from '#/ui/kit/Text';
import {PdfTile} from '#/ui/photos/PdfTile';
import {PhotoViewer} from '#/ui/photos/PhotoViewer';
import {Thumbnail} from '#/ui/photos/Thumbnail';
import {SidewaysScroll} from '#/ui/tabs/SidewaysScroll';
import {spacing} from '#/ui/theme';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {usePhotoErrand} from './photo-errand';
import type {PhotoKeeping} from './take-photo';
import {takePhoto} from './take-photo';
import {deleteUnusedPhoto} from './unused-photo';
import type {ComingPhotos} from './useComingPhotos';
import {PHOTO_COMING} from './useComingPhotos';

type PhotoStripProps = Partial<PhotoKeeping> & {
  uris: readonly string[];
  /** Of the whole form: what writes it must wait. */
  coming: ComingPhotos;
  /**
   * Takes the whole new list. A photo may be ready only after the form has gone on to another
   * record, or has closed: the function of the record it was taken for is called even then.
   */
  onChange: (uris: string[]) => void;
  /** The most files the record takes. */
  max?: number;
  hint?: string;
  /** What leads back to the record, where the screen was opened without it. */
  params?: Record<string, string>;
  /** They can only be looked at. */
  locked?: boolean;
};

/** The photos and documents of a record. Give it a `key` where one form serves several records. */
export function PhotoStrip({
  uris,
  coming,
  onChange,
  max = Infinity,
  hint = 'Фото попадут в отчёт заказчику.',
  folder = 'photos',
  quality = 0.5,
  params,
  locked = false,
}: PhotoStripProps) {
  const db = useWorkspaceDb();
  const [open, setOpen] = useState<number | null>(null);
  const photos = uris.filter(uri => !isPdf(uri));

  // A copy takes a while: its photo joins the list as it is by then.
  const latest = useLatest({uris, onChange});
  const change = (edit: (old: readonly string[]) => string[]) => {
    const next = edit(latest.current.uris);
    latest.current.uris = next;
    latest.current.onChange(next);
  };

  const ask = usePhotoErrand({
    params,
    held: uris,
    onReturn: ({photos: taken, held}) => {
      const keep = async () => {
        const kept = await Promise.all(taken.map(({uri}) => keepFile(uri, folder, 'jpg')));
        change(old => [...new Set([...old, ...held, ...kept])]);
      };
      void coming.add(keep()).catch(showError);
    },
  });
  const add = async (source: PhotoSource) => {
    await coming.add(
      takePhoto(ask, source, {folder, quality}).then(kept => {
        if (kept) change(old => [...old, kept]);
      }),
    );
  };
  const remove = (uri: string) => {
    change(old => old.filter(other => other !== uri));
    deleteUnusedPhoto(db, uri);
  };
  return (
    <>
      <PhotoViewer
        uris={photos}
        index={open}
        onClose={() => setOpen(null)}
        onDelete={locked ? undefined : remove}
      />
      {uris.length > 0 ? (
        <SidewaysScroll contentContainerStyle={styles.strip}>
          {uris.map(uri =>
            isPdf(uri) ? (
              <PdfTile key={uri} uri={uri} onDelete={locked ? undefined : remove} />
            ) : (
              <Thumbnail key={uri} uri={uri} onPress={() => setOpen(photos.indexOf(uri))} />
            ),
          )}
        </SidewaysScroll>
      ) : (
        <Muted>{hint}</Muted>
      )}
      {coming.count > 0 && <Muted>{PHOTO_COMING}</Muted>}
      {!locked && uris.length + coming.count < max && (
        <ButtonRow>
          <Button
            title="Снять"
            icon="camera"
            kind="secondary"
            onPress={() => void add('camera').catch(showError)}
          />
          <Button
            title="Из галереи"
            icon="image"
            kind="secondary"
            onPress={() => void add('gallery').catch(showError)}
          />
        </ButtonRow>
      )}
    </>
  );
}

const styles = StyleSheet.create({
  strip: {gap: spacing.sm},
});
