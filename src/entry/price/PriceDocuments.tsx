/*
 * Groups the ways in and out for the default price list. The first tile only opens the import
 * route; the PDF, the spreadsheet and the copy for editing come from usePriceSharing. It returns a
 * fragment, so its parts become direct siblings in the host's layout.
 */
import {router} from 'expo-router';
import {usePriceSharing} from '#/reports/documents/prices/usePriceSharing';
import {ActionTiles} from '#/ui/kit/ActionTiles';
import {Button} from '#/ui/kit/Button';
import {Muted} from '#/ui/kit/Text';

/** The default price list as files: to send on, and to edit and bring back. */
export function PriceDocuments() {
  const {busy, sharePdf, shareXlsx, shareForEditing} = usePriceSharing();
  return (
    <>
      <ActionTiles
        tiles={[
          {icon: 'paperclip', label: 'Фото или файл', onPress: () => router.push('/price-import')},
          {icon: 'share-2', label: 'PDF', onPress: sharePdf},
          {icon: 'file-spreadsheet', label: 'Excel', onPress: shareXlsx},
        ]}
      />
      <Button
        title="Скачать для правки в Excel"
        icon="download"
        kind="secondary"
        disabled={busy}
        onPress={shareForEditing}
      />
      <Muted>
        Поправьте цены в Excel и загрузите файл обратно через «Фото или файл» - покажу, что
        изменится.
      </Muted>
    </>
  );
}
