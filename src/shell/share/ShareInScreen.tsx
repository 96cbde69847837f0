/*
 * Asks what to do with files shared into the app and sends the user to the purchase or the price
 * import, or discards them. The files wait in a store outside React, by workspace key; this screen
 * shows them without taking them out, and only a refusal empties the store here. Leaving the
 * screen by any way runs `answered`.
 */
import {router, useIsFocused} from 'expo-router';
import {useEffect, useRef, useState, useSyncExternalStore} from 'react';
import {appDb, seedDeps} from '#/db/app-db';
import {deleteFile} from '#/platform/kept-files';
import {guessKind, priceAccepts, receiptAccepts, sizeText} from '#/recognition/file-kinds';
import type {SharedFile} from '#/recognition/shared-files';
import {
  markShareScreenOpened,
  peekIncoming,
  subscribeIncoming,
  takeIncoming,
} from '#/recognition/shared-files';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Screen} from '#/ui/kit/Screen';
import {Body, Muted, Title} from '#/ui/kit/Text';
import {leave} from '#/ui/navigation/leave';
import type {RoutePath} from '#/ui/navigation/route-path';
import {useWorkspace} from '#/ui/workspace/context';
import {logShare} from './share-log';
import {answered} from './taken-shares';

const GUESSES = {
  price:
    'Похоже на прайс - расценки добавятся в прайс по умолчанию, перед сохранением покажу, что меняется.',
  receipt:
    'Похоже на закупку - разберу позиции, на следующем экране выберите, куда пришёл материал: склад или объект.',
  unknown: 'Выберите, куда отправить файл.',
};

export function ShareInScreen() {
  const {key} = useWorkspace();
  const files = useFilesToDirect(key);
  useEffect(() => () => answered(appDb, seedDeps), []);
  if (files.length === 0) {
    return (
      <Screen>
        <Card>
          <Title>Файл не пришёл</Title>
          <Muted>Попробуйте поделиться ещё раз.</Muted>
        </Card>
        <Button title="Закрыть" kind="secondary" onPress={() => leave('/')} />
      </Screen>
    );
  }

  // The guess merely picks the hint, the order of the buttons and the primary one. Whether a
  // button can be pressed depends on what each import accepts, so a wrong guess can be overruled.
  const kind = guessKind(files);
  const forReceipt = receiptAccepts(files);
  const forPrice = priceAccepts(files);
  // Both buttons are rendered as an array whose order changes with the guess, so they need keys.
  const receipt = (
    <Button
      key="receipt"
      title="УПД, накладная или чек → в закупку"
      kind={kind === 'receipt' ? 'primary' : 'secondary'}
      disabled={!forReceipt}
      onPress={() => handOver('/receipt')}
    />
  );
  const price = (
    <Button
      key="price"
      title="Прайс работ → в мой прайс"
      kind={kind === 'price' ? 'primary' : 'secondary'}
      disabled={!forPrice}
      onPress={() => handOver('/price-import')}
    />
  );
  const refuse = () => {
    // Nobody will take the files after a refusal, so their copies are deleted along with the entry
    // in the store.
    takeIncoming(key).forEach(({uri}) => deleteFile(uri));
    leave('/');
  };
  return (
    <Screen>
      <Card>
        <Title>Что это за файл?</Title>
        {files.map(({uri, name, size}) => (
          <Body key={uri}>{name + sizeText(size)}</Body>
        ))}
        <Muted>{GUESSES[kind]}</Muted>
      </Card>
      {kind === 'price' ? [price, receipt] : [receipt, price]}
      {!forReceipt && (
        <Muted>В закупку - один PDF или фото чека (несколько фото - один длинный чек).</Muted>
      )}
      {!forReceipt && !forPrice && (
        <Muted>Такой файл приложение не разбирает: нужен PDF, фото, Excel или CSV.</Muted>
      )}
      <Button title="Отмена" kind="secondary" onPress={refuse} />
    </Screen>
  );
}

/** The files last shared; they stay on the screen while it hands them over and closes. */
function useFilesToDirect(key: string): readonly SharedFile[] {
  // React compares snapshots by identity, so the store has to return the same array until its
  // content changes; the comparison below relies on that too.
  const waiting = useSyncExternalStore(subscribeIncoming, () => peekIncoming(key));
  const [files, setFiles] = useState(waiting);
  // An empty list is ignored, which keeps the last files visible once the next screen has taken
  // them. A new share replaces them at once, during rendering.
  if (waiting.length > 0 && waiting !== files) setFiles(waiting);

  const focused = useIsFocused();
  const shown = useRef<readonly SharedFile[]>(null);
  useEffect(() => {
    // Remembers which list was reported, so coming back to the same files isn't logged twice,
    // while a new share is. It starts as null, so opening with no files is logged as well.
    if (!focused || shown.current === files) return;
    shown.current = files;
    markShareScreenOpened(key);
    logShare(appDb, `экран открыт, файлов ${files.length}`, seedDeps);
  }, [focused, files, key]);
  return files;
}

/**
 * Passes just a mark that files were shared; the files themselves are still in the store.
 * `replace` puts the next screen in place of this one, so going back doesn't ask the question
 * again.
 */
function handOver(pathname: RoutePath): void {
  router.replace({pathname, params: {shared: '1'}});
}
