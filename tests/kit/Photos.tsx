/*
 * Takes photos from the gallery through keeping, viewing and deleting. `uris` is the one list
 * behind the buttons and the viewer, and it holds the addresses of the kept files, not of the
 * picked ones.
 */
import {useState} from 'react';
import {deleteFile, keepFile} from '#/platform/kept-files';
import {pickPhotos} from '#/platform/image-picker';
import {Button} from '#/ui/kit/Button';
import {Screen} from '#/ui/kit/Screen';
import {PdfTile} from '#/ui/photos/PdfTile';
import {PhotoViewer} from '#/ui/photos/PhotoViewer';

export function Photos() {
  const [uris, setUris] = useState<string[]>([]);
  // Null means closed. Zero is the first photo, so a test for a falsy value would be wrong here.
  const [open, setOpen] = useState<number | null>(null);
  const add = async () => {
    for (const photo of await pickPhotos('gallery', {quality: 0.5, limit: 9})) {
      const kept = await keepFile(photo.uri, 'photos', 'jpg');
      // Adds to the latest list, as `uris` in this closure is still the one from before the
      // waiting.
      setUris(old => [...old, kept]);
    }
  };
  return (
    <Screen>
      <Button title="Из галереи" onPress={() => void add()} />
      {uris.map((uri, index) => (
        <Button
          key={uri}
          kind="secondary"
          title={`Фото ${index + 1}`}
          onPress={() => setOpen(index)}
        />
      ))}
      <PdfTile uri="file:///documents/receipts/1.pdf" onDelete={() => {}} />
      <PdfTile uri="file:///documents/receipts/1.pdf" wide />
      <PhotoViewer
        uris={uris}
        index={open}
        onClose={() => setOpen(null)}
        onDelete={uri => {
          // File and list entry go together, or a button would remain for a deleted photo.
          deleteFile(uri);
          setUris(old => old.filter(other => other !== uri));
        }}
      />
    </Screen>
  );
}
