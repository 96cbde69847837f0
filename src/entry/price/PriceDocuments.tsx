import {router} from 'expo-router';
import {toIsoDate} from '#/domain';
import {workTypeRefs} from '#/ledger/work-types';
import {sharePricePdf, sharePriceTemplateXlsx, sharePriceXlsx} from '#/reports/prices/price-files';
import type {PriceListDoc} from '#/reports/prices/price-list';
import {defaultPriceList} from '#/reports/prices/price-list';
import {useSharing} from '#/reports/useSharing';
import {appAlert} from '#/ui/dialogs';
import {features} from '#/ui/features';
import {ActionTiles} from '#/ui/kit/ActionTiles';
import {Button} from '#/ui/kit/Button';
import {Muted} from '#/ui/kit/Text';
import {useWorkspaceDb} from '#/ui/workspace';

/** The default price list as files: to send on, and to edit and bring back. */
export function PriceDocuments() {
  const db = useWorkspaceDb();
  const {busy, share} = useSharing();
  const shareBy = (way: (list: PriceListDoc) => Promise<void>) => () => {
    const list = defaultPriceList(db, toIsoDate(new Date()));
    if (list.rows.length > 0) void share(() => way(list));
    else appAlert('Прайс пуст', 'Добавьте работы - тогда прайс можно отправить PDF или Excel.');
  };
  const shareForEditing = shareBy(({date}) => sharePriceTemplateXlsx(workTypeRefs(db), date));
  return (
    <>
      <ActionTiles
        tiles={[
          ...(features.priceImport
            ? [
                {
                  icon: 'paperclip' as const,
                  label: 'Фото или файл',
                  onPress: () => router.push('/price-import'),
                },
              ]
            : []),
          {icon: 'share-2', label: 'PDF', onPress: shareBy(sharePricePdf)},
          {icon: 'file-spreadsheet', label: 'Excel', onPress: shareBy(sharePriceXlsx)},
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
            Поправьте цены в Excel и загрузите файл обратно через «Фото или файл» - покажу, что
            изменится.
          </Muted>
        </>
      )}
    </>
  );
}
