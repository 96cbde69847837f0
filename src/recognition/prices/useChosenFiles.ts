import {useEffect, useState} from 'react';
import {peekIncoming, takeIncoming} from '#/recognition/shared-files';
import {appAlert} from '#/ui/dialogs/app-alert';
import {useWorkspace} from '#/ui/workspace/context';
import type {PriceFile} from './price-files';
import {PRICE_FILES_LIMIT, sharedPriceFile} from './price-files';

function refuseRest(): void {
  appAlert(
    'Много файлов',
    `За раз - не больше ${PRICE_FILES_LIMIT}. Остальные загрузите следующим заходом.`,
  );
}

/** The files to be read together; with `shared`, those that another app has shared come first. */
export function useChosenFiles(shared: boolean) {
  const {key} = useWorkspace();
  const [files, setFiles] = useState<readonly PriceFile[]>(() =>
    shared ? peekIncoming(key).slice(0, PRICE_FILES_LIMIT).map(sharedPriceFile) : [],
  );
  useEffect(() => {
    if (shared && takeIncoming(key).length > PRICE_FILES_LIMIT) refuseRest();
  }, [shared, key]);
  return {
    files,
    add: (added: readonly PriceFile[]) => {
      const all = [...files, ...added];
      if (all.length > PRICE_FILES_LIMIT) refuseRest();
      setFiles(all.slice(0, PRICE_FILES_LIMIT));
    },
    remove: (file: PriceFile) => setFiles(files.filter(other => other !== file)),
  };
}
