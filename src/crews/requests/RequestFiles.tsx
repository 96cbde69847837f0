/*
 * Fetches a request's attachments on demand and then shows them as tiles. At first there is one
 * button with their number; when the whole set has arrived, the uris take its place, PDFs as their
 * own tiles and the rest as thumbnails that open a shared viewer.
 */
import {useState} from 'react';
import {StyleSheet, View} from 'react-native';
import {isPdf} from '#/platform/kept-files';
import type {RequestFile} from '#/server/formats/team/requests';
import {previewRequestFile} from '#/sync/files/attachments';
import {useBusy} from '#/ui/hooks/useBusy';
import {Button} from '#/ui/kit/Button';
import {PdfTile} from '#/ui/photos/PdfTile';
import {PhotoViewer} from '#/ui/photos/PhotoViewer';
import {Thumbnail} from '#/ui/photos/Thumbnail';
import {spacing} from '#/ui/theme';
import type {OwnerSession} from './owner-session';

type RequestFilesProps = {session: OwnerSession; files: readonly RequestFile[]; busy: boolean};

/** A request's attachments, fetched only when the owner wants to see them. */
export function RequestFiles({session: {client, space}, files, busy}: RequestFilesProps) {
  // Null until every file has been fetched, which keeps the button in place.
  const [uris, setUris] = useState<string[] | null>(null);
  // An index among the photos, not among all uris; null keeps the viewer closed.
  const [open, setOpen] = useState<number | null>(null);
  const [isLoading, run] = useBusy();
  // Files are fetched one after another, so the tiles keep the order of the request. If one fails,
  // nothing is set, and the next press goes through the files again from the first.
  const load = async () => {
    const loaded = [];
    for (const {id, mime} of files) {
      loaded.push(await previewRequestFile(client.razu, space, id, mime));
    }
    setUris(loaded);
  };
  if (!uris) {
    return (
      <Button
        title={`Посмотреть файлы (${files.length})`}
        kind="secondary"
        disabled={busy || isLoading}
        onPress={() => run(load)}
      />
    );
  }
  // The viewer gets photos alone, so positions are counted in this list: of photo, PDF, photo, the
  // last tile opens index 1, not 2.
  const photos = uris.filter(uri => !isPdf(uri));
  return (
    <View style={styles.files}>
      <PhotoViewer uris={photos} index={open} onClose={() => setOpen(null)} />
      {uris.map(uri =>
        isPdf(uri) ? (
          <PdfTile key={uri} uri={uri} />
        ) : (
          <Thumbnail key={uri} uri={uri} onPress={() => setOpen(photos.indexOf(uri))} />
        ),
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  files: {flexDirection: 'row', flexWrap: 'wrap', gap: spacing.sm},
});
