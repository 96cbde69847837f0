/*
 * Offers the two ways of closing a stored item: marking it as bought, and removing it. The first
 * either leads on to a new purchase or ticks the item off, whichever closingTexts offers, and both
 * variants write the typed changes first through store. Removal asks for confirmation and leaves
 * the form's contents alone, so it stays possible while store is null.
 */
import {router} from 'expo-router';
import {seedDeps} from '#/db/app-db';
import type {BuyRow} from '#/ledger/buying/buy-list';
import {deleteBuyItem, setBuyDone} from '#/ledger/buying/buy-list';
import {askBeforeLoss} from '#/ui/dialogs/ask-before-loss';
import {useSave} from '#/ui/hooks/useSave';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Title} from '#/ui/kit/Text';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {closingTexts} from './buy-form';

type CloseBuyProps = {
  /** As it is stored, whatever the form says by now. */
  item: BuyRow;
  /** Writes what was typed over it; null while that can't be written. */
  store: (() => void) | null;
  save: (write: () => void) => void;
};

/** The ways in which an item leaves the buy list. */
export function CloseBuy({item, store, save}: CloseBuyProps) {
  const db = useWorkspaceDb();
  const {id, name} = item;
  const {question, purchase} = closingTexts(item);
  // The form is stored before the purchase screen opens, since that screen gets only buyId and not
  // the typed values.
  const buy = useSave(
    () => store?.(),
    () => router.replace({pathname: '/purchase/new', params: {buyId: id}}),
  );
  // The typed values go in before the mark, and both run inside the one write handed to save. A
  // null store is skipped here, but the button is disabled then.
  const tickOff = () => {
    store?.();
    setBuyDone(db, id, true, seedDeps);
  };
  const askToRemove = () =>
    askBeforeLoss('Убрать из списка?', name, 'Убрать', () =>
      save(() => deleteBuyItem(db, id, seedDeps)),
    );
  return (
    <Card>
      <Title>{question}</Title>
      {purchase ? (
        <Button title={purchase} icon="camera" kind="secondary" disabled={!store} onPress={buy} />
      ) : (
        <Button
          title="Отметить выполненным"
          icon="check"
          kind="secondary"
          disabled={!store}
          onPress={() => save(tickOff)}
        />
      )}
      <Button title="Убрать из списка" icon="trash-2" kind="danger" onPress={askToRemove} />
    </Card>
  );
}
