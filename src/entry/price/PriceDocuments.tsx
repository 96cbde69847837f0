import {router} from 'expo-router';
import {usePriceSharing} from '#/reports/documents/prices/usePriceSharing';
import {features} from '#/ui/features';
import type {ActionTile} from '#/ui/kit/ActionTiles';
import {ActionTiles} from '#/ui/kit/ActionTiles';
import {Button} from '#/ui/kit/Button';
import {Muted} from '#/ui/kit/Text';

const wayBack: ActionTile = {
  icon: 'paperclip',
  label: features.priceRecognition ? 'Фото или файл' : 'Загрузить Excel',
  onPress: () => router.push('/price-import'),
};

/** The default price list as files: to send on, and to edit and bring back. */
export function PriceDocuments() {
  const {busy, sharePdf, shareXlsx, shareForEditing} = usePriceSharing();
  return (
    <>
      <ActionTiles
        tiles={[
          ...(features.priceImport ? [wayBack] : []),
          {icon: 'share-2', label: 'PDF', onPress: sharePdf},
          {icon: 'file-spreadsheet', label: 'Excel', onPress: shareXlsx},
        ]}
      />
      {features.priceImport && (
        <>
          <Button
            title="Скачать для правки в Excel"
            icon="download"
            kind="secondary"
            disabled={busy}
            onPress={shareForEditing}
          />
          <Muted>
            {`Поправьте цены в Excel и загрузите файл обратно через «${wayBack.label}» - покажу, что изменится.`}
          </Muted>
        </>
      )}
    </>
  );
}
