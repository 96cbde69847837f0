/*
 * Lets the user gather files for a price import, start reading them and go on after a partly
 * failed reading. The file list and its pickers come from `ChosenFiles`, while `busy` and
 * `progress` come from the parent's import. From these two the screen derives whether it is
 * waiting to start, reading, or stopped with some parts read, and words its main button to suit.
 */
import {ActivityIndicator} from 'react-native';
import {useOnline} from '#/platform/network';
import {appAlert} from '#/ui/dialogs/app-alert';
import type {ActionTile} from '#/ui/kit/ActionTiles';
import {ActionTiles} from '#/ui/kit/ActionTiles';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {ListItem} from '#/ui/kit/ListItem';
import {Screen} from '#/ui/kit/Screen';
import {Body, Muted, Title} from '#/ui/kit/Text';
import {WarnCard} from '#/ui/kit/WarnCard';
import {usePalette} from '#/ui/theme';
import {partsRead} from './review-texts';
import type {ChosenFiles} from './useChosenFiles';
import type {ReadingProgress} from './usePriceImport';

type FileChoiceProps = ChosenFiles & {
  busy: boolean;
  /** Of these files, while they are read and when some of it has failed. */
  progress: ReadingProgress | null;
  onComputer: () => void;
  onCheck: () => void;
  /** Goes on with what was read so far. */
  onCheckRead: () => void;
};

/**
 * Answers a tap on the computer tile when offline. The tile stays active, so the user learns the
 * reason and that files can still be chosen.
 */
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
  progress,
  onComputer,
  onCheck,
  onCheckRead,
}: FileChoiceProps) {
  const {accent} = usePalette();
  const online = useOnline();
  // True only after reading has stopped with something done: 2 parts of 5 bring the warning and
  // «Дочитать», while 0 of 5 leaves the plain check button.
  const isPartlyRead = !busy && progress !== null && progress.done > 0;
  const tiles: ActionTile[] = [
    {icon: 'monitor', label: 'С компьютера', onPress: online ? onComputer : refuseComputer},
    {icon: 'paperclip', label: 'Файл', onPress: pickDocs},
    {icon: 'image', label: 'Из галереи', onPress: () => pickPhotos('gallery')},
    {icon: 'camera', label: 'Сфотографировать', onPress: () => pickPhotos('camera')},
  ];
  // While busy, taps on tiles and on listed files are swallowed by `busy ||`, so the list can't
  // change under a running read. Being offline doesn't disable the check button, because the
  // user's own Excel template is checked without a network.
  return (
    <Screen>
      <Title>Фото или файл - проверка</Title>
      <Muted>
        Свой прайс, отчёт или смета заказчику в Excel, PDF, Word, фото тетради - можно несколько
        сразу. Возьму цены работ за единицу и список материалов, покажу, что изменится, сохраните
        сами.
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
      {busy && progress && (
        <Muted>
          {progress.total > 1 && `${partsRead(progress)}. `}
          Не закрывайте экран.
        </Muted>
      )}
      {isPartlyRead && (
        <WarnCard>
          <Body bold>{partsRead(progress)}</Body>
          <Body>Остальные не прочитались. «Дочитать» возьмёт только их.</Body>
        </WarnCard>
      )}
      <Button
        title={busy ? 'Разбираю…' : isPartlyRead ? 'Дочитать' : checkTitle(files.length)}
        disabled={busy || files.length === 0}
        onPress={onCheck}
      />
      {isPartlyRead && (
        <Button title="Проверить прочитанное" kind="secondary" onPress={onCheckRead} />
      )}
      {!online && (
        <Muted>
          Нужна сеть - файлы разбираются на сервере. Свой Excel-шаблон проверяется и без сети.
        </Muted>
      )}
    </Screen>
  );
}

/**
 * The number appears from two files on: 3 give «Проверить (3)», 1 gives «Проверить».
 */
function checkTitle(files: number): string {
  return files > 1 ? `Проверить (${files})` : 'Проверить';
}
