/*
 * Gives a screen three ways to share the current price list, with one busy flag for all of them. A
 * press reads the list from the database, and an empty one brings up a message in place of a file.
 */
import {toIsoDate} from '#/domain';
import {workTypeRefs} from '#/ledger/prices/work-types';
import {useSharing} from '#/reports/documents/useSharing';
import {appAlert} from '#/ui/dialogs/app-alert';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {sharePricePdf, sharePriceTemplateXlsx, sharePriceXlsx} from './price-files';
import type {PriceListDoc} from './price-list';
import {defaultPriceList} from './price-list';

/** The default price list as files: to send on, and to edit and bring back. */
export function usePriceSharing() {
  const db = useWorkspaceDb();
  const {busy, share} = useSharing();
  // Returns the handler without running it, so prices and date are those of the moment of the
  // press.
  const shareBy = (way: (list: PriceListDoc) => Promise<void>) => () => {
    const list = defaultPriceList(db, toIsoDate(new Date()));
    if (list.rows.length > 0) share(() => way(list));
    else appAlert('Прайс пуст', 'Добавьте работы - тогда прайс можно отправить PDF или Excel.');
  };
  // The list for editing takes just the date from the document and reads the works again, with the
  // ids that its hidden column needs.
  return {
    busy,
    sharePdf: shareBy(sharePricePdf),
    shareXlsx: shareBy(sharePriceXlsx),
    shareForEditing: shareBy(({date}) => sharePriceTemplateXlsx(workTypeRefs(db), date)),
  };
}
