/*
 * Lets a member attach photos and PDFs to a purchase, both kept in one list of files and told
 * apart by their mime type. A photo change replaces the pictures through withPhotos, and a PDF is
 * copied into kept storage before it is appended. Photos, PDFs and files still on their way share
 * one limit.
 */
import {seedDeps} from '#/db/app-db';
import {pickDocuments} from '#/platform/document-picker';
import {deleteFile, keepFile} from '#/platform/kept-files';
import {RECEIPT_PHOTOS} from '#/recognition/receipts/receipt-files';
import type {DraftFile} from '#/team/member/drafts/draft-format';
import {draftFile, PDF, REQUEST_FILES_LIMIT} from '#/team/member/drafts/draft-format';
import {FormError} from '#/ui/errors/form-error';
import {showError} from '#/ui/errors/show-error';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Muted, Title} from '#/ui/kit/Text';
import {PhotoStrip} from '#/widgets/photos/PhotoStrip';
import type {ComingPhotos} from '#/widgets/photos/useComingPhotos';
import {withPhotos} from './attached-files';

/**
 * 10 MB counted in binary, 10 485 760 bytes; a file of exactly that size passes.
 */
const PDF_MAX_BYTES = 10 * 1024 * 1024;

/**
 * Null means that no document was picked, which is no error. One that is too large throws, and the
 * button shows it through showError.
 */
async function pickPdf(): Promise<DraftFile | null> {
  const [picked] = await pickDocuments([PDF]);
  if (!picked) return null;
  try {
    if (picked.size > PDF_MAX_BYTES) throw new FormError('Документ больше 10 МБ');
    // The copy must be finished before the finally block deletes its source, hence the await.
    const uri = await keepFile(picked.uri, RECEIPT_PHOTOS.folder, 'pdf');
    return {...draftFile(uri, seedDeps.newId()), name: picked.name || 'document.pdf'};
  } finally {
    // Runs after a refusal as well as after a copy, so the picked file isn't left behind either
    // way.
    deleteFile(picked.uri);
  }
}

type DraftFilesProps = {
  files: readonly DraftFile[];
  coming: ComingPhotos;
  /**
   * Takes an edit and not a finished list, because files may be added while the picker is open or
   * a copy is being made.
   */
  change: (edit: (old: DraftFile[]) => DraftFile[]) => void;
};

/** The documents of a purchase, photographed or as files. */
export function DraftFiles({files, coming, change}: DraftFilesProps) {
  // PDFs aren't shown in the photo strip, but they reduce its maximum: with two of them it may
  // hold two photos fewer.
  const pdfs = files.filter(({mime}) => mime === PDF);
  const addPdf = async () => {
    const pdf = await pickPdf();
    // Appended to the list as it is now, not as it was when the button was pressed.
    if (pdf) change(old => [...old, pdf]);
  };
  return (
    <Card>
      <Title>Чек, накладная</Title>
      <PhotoStrip
        coming={coming}
        uris={files.flatMap(({mime, uri}) => (mime === PDF ? [] : uri))}
        onChange={uris => change(old => withPhotos(old, uris, seedDeps))}
        max={REQUEST_FILES_LIMIT - pdfs.length}
        hint="Фото увидит владелец."
        {...RECEIPT_PHOTOS}
      />
      {pdfs.map(({file_id, name}) => (
        <Muted key={file_id}>{`PDF: ${name}`}</Muted>
      ))}
      <Button
        title="+ PDF"
        kind="secondary"
        disabled={files.length + coming.count >= REQUEST_FILES_LIMIT}
        onPress={() => void coming.add(addPdf()).catch(showError)}
      />
    </Card>
  );
}
