import {useState} from 'react';
import {ActivityIndicator} from 'react-native';
import type {ReviewRow} from '#/domain';
import {pickDocuments} from '#/platform/document-picker';
import {readBytes} from '#/platform/files';
import {usePriceSharing} from '#/reports/documents/prices/usePriceSharing';
import {appAlert} from '#/ui/dialogs/app-alert';
import {showError} from '#/ui/errors/show-error';
import {ActionTiles} from '#/ui/kit/ActionTiles';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {ListItem} from '#/ui/kit/ListItem';
import {Screen} from '#/ui/kit/Screen';
import {Muted, Title} from '#/ui/kit/Text';
import {usePalette} from '#/ui/theme';
import {useWorkspaceActions, useWorkspaceDb} from '#/ui/workspace/context';
import {ImportReview} from './ImportReview';
import type {PriceFile} from './price-files';
import {FILE_LIMIT_BYTES, PRICE_FILE_TYPES, readTemplates} from './price-files';
import {planRows} from './price-import';
import {useChosenFiles} from './useChosenFiles';
import type {SourceNames} from './Variants';

interface ImportPlan {
  rows: readonly ReviewRow[];
  files: SourceNames;
}

/** Brings an edited price list back; `shared` takes the files that another app has shared. */
export function PriceImportScreen({shared}: {shared: boolean}) {
  const db = useWorkspaceDb();
  const screen = useWorkspaceActions();
  const {accent} = usePalette();
  const {shareForEditing} = usePriceSharing();
  const {files, add, remove} = useChosenFiles(shared);
  const [busy, setBusy] = useState(false);
  const [plan, setPlan] = useState<ImportPlan | null>(null);

  const pick = async () => {
    try {
      const picked = await pickDocuments(PRICE_FILE_TYPES, {several: true});
      const tooLarge = picked.filter(({size}) => size > FILE_LIMIT_BYTES);
      if (tooLarge.length > 0) appAlert('Файл больше 10 МБ', namesOf(tooLarge));
      add(picked.filter(file => !tooLarge.includes(file)));
    } catch (error) {
      showError(error);
    }
  };
  const check = async () => {
    setBusy(true);
    try {
      const {rows, foreign} = await readTemplates(files, readBytes);
      if (foreign.length > 0) {
        screen.appAlert(
          'Такой файл пока не разобрать',
          `${foreign.join('\n')}\n\nПрочитаю только прайс, скачанный кнопкой «Скачать для правки». Перенесите цены в него и загрузите сюда.`,
        );
      } else {
        const names = new Map(files.map(({name}, index) => [index + 1, name]));
        setPlan({rows: planRows(db, rows, 'excel'), files: names});
      }
    } catch (error) {
      showError(error);
    } finally {
      setBusy(false);
    }
  };

  if (plan) return <ImportReview {...plan} onCancel={() => setPlan(null)} />;
  return (
    <Screen>
      <Title>Прайс из Excel - проверка</Title>
      <Muted>
        Скачайте прайс для правки, поменяйте в нём цены или допишите работы и загрузите файл сюда.
        Покажу, что изменится, сохраните сами.
      </Muted>
      <ActionTiles
        tiles={[
          {icon: 'paperclip', label: 'Файл', onPress: () => void (busy || pick())},
          {icon: 'download', label: 'Скачать для правки', onPress: shareForEditing},
        ]}
      />
      {files.length > 0 && (
        <Card>
          {files.map(file => (
            <ListItem
              key={file.uri}
              title={file.name}
              right="убрать"
              onPress={() => busy || remove(file)}
            />
          ))}
        </Card>
      )}
      {busy && <ActivityIndicator color={accent} />}
      <Button
        title={busy ? 'Разбираю…' : files.length > 1 ? `Проверить (${files.length})` : 'Проверить'}
        disabled={busy || files.length === 0}
        onPress={() => void check()}
      />
      <Muted>Фото, PDF и другие таблицы приложение пока не разбирает.</Muted>
    </Screen>
  );
}

function namesOf(files: readonly PriceFile[]): string {
  return files.map(({name}) => name).join('\n');
}
