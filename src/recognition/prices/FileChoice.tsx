import {ActivityIndicator} from 'react-native';
import {useOnline} from '#/platform/network';
import {appAlert} from '#/ui/dialogs/app-alert';
import type {ActionTile} from '#/ui/kit/ActionTiles';
import {ActionTiles} from '#/ui/kit/ActionTiles';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {ListItem} from '#/ui/kit/ListItem';
import {Screen} from '#/ui/kit/Screen';
import {Muted, Title} from '#/ui/kit/Text';
import {usePalette} from '#/ui/theme';
import type {ChosenFiles} from './useChosenFiles';

type FileChoiceProps = ChosenFiles & {busy: boolean; onComputer: () => void; onCheck: () => void};

const FEW_FILES = 3;

function refuseComputer(): void {
  appAlert(
    'Нет сети',
    'С компьютера по коду - только при связи. Файл или фото можно выбрать и сейчас.',
  );
}

export function FileChoice({
  files,
  pickDocs,
  pickPhotos,
  remove,
  busy,
  onComputer,
  onCheck,
}: FileChoiceProps) {
  const {accent} = usePalette();
  const online = useOnline();
  const tiles: ActionTile[] = [
    {icon: 'monitor', label: 'С компьютера', onPress: online ? onComputer : refuseComputer},
    {icon: 'paperclip', label: 'Файл', onPress: pickDocs},
    {icon: 'image', label: 'Из галереи', onPress: () => pickPhotos('gallery')},
    {icon: 'camera', label: 'Сфотографировать', onPress: () => pickPhotos('camera')},
  ];
  return (
    <Screen>
      <Title>Фото или файл - проверка</Title>
      <Muted>
        Свой прайс, отчёт или смета заказчику в Excel, PDF, Word, фото тетради - можно несколько
        сразу. Возьму цены за единицу, покажу, что изменится, сохраните сами.
      </Muted>
      <ActionTiles tiles={tiles.map(tile => ({...tile, onPress: () => busy || tile.onPress()}))} />
      {files.length > 0 && (
        <Card>
          {files.map((file, index) => (
            <ListItem
              key={index}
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
        onPress={onCheck}
      />
      {!online && (
        <Muted>
          Нужна сеть - файлы разбираются на сервере. Свой Excel-шаблон проверяется и без сети.
        </Muted>
      )}
      {files.length > FEW_FILES && (
        <Muted>Много страниц? Если что-то не разберётся - загрузите по частям.</Muted>
      )}
    </Screen>
  );
}
