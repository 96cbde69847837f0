/*
 * Draws the buy list: what the user buys himself, what each customer is to bring, and below them
 * the latest done items. The component keeps no state of its own: what it shows comes from one
 * query, and a tap on a checkbox writes the mark to the database. The share buttons send a text
 * made from the same items that their card shows.
 */
import {router} from 'expo-router';
import {StyleSheet, View} from 'react-native';
import {seedDeps} from '#/db/app-db';
import {groupBy, toIsoDate} from '#/domain';
import type {BuyRow as BuyItem} from '#/ledger/buying/buy-list';
import {
  listDoneBuy,
  listOpenBuy,
  lowNotInList,
  setBuyDone,
  unenteredBuy,
} from '#/ledger/buying/buy-list';
import {customerRequestText, selfListText} from '#/ledger/buying/buy-texts';
import {sendText} from '#/ui/dialogs/send-text';
import {attempt} from '#/ui/errors/show-error';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {IconButton} from '#/ui/kit/IconButton';
import {Muted, Title} from '#/ui/kit/Text';
import {tapLight} from '#/ui/theme';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {BuyRow} from './BuyRow';
import {LowMaterials} from './LowMaterials';
import {buySubtitle} from './stock-texts';

export function BuyList() {
  const db = useWorkspaceDb();
  // All four lists are read in one callback, so a render never mixes lists from different reads.
  // Of the unentered items only the ids are kept, as the done rows just test whether theirs is
  // among them.
  const [{open, done, unentered, low}] = useDbQuery(() => {
    const unentered = unenteredBuy(db).map(({id}) => id);
    return {open: listOpenBuy(db), done: listDoneBuy(db), unentered, low: lowNotInList(db)};
  }, [db]);
  // The new mark is the opposite of the one drawn: an item with done_at null is passed true, one
  // with a date false. It relies on the row handing back the item it was drawn from.
  const toggle = (item: BuyItem) => {
    tapLight();
    attempt(() => setBuyDone(db, item.id, item.done_at === null, seedDeps));
  };
  const own = open.filter(item => item.who === 'self');
  // Groups are made from the items themselves, so none is empty and items[0] below can name the
  // object in the card's title.
  const ofCustomers = groupBy(
    open.filter(item => item.who === 'customer'),
    item => item.object_id,
  );
  // The note about an empty list looks at open items alone, so it can stand above a card of done
  // ones.
  return (
    <>
      <Button title="Добавить в список" icon="plus" onPress={() => router.push('/buy/edit')} />
      {low.length > 0 && <LowMaterials low={low} />}
      {open.length === 0 && (
        <Card>
          <Muted>
            Список пуст. Добавьте, что купить завтра, или что должен привезти заказчик - вечером
            напомню, а позиция закроется сама, когда проведёте чек.
          </Muted>
        </Card>
      )}
      {own.length > 0 && (
        <Card>
          <View style={styles.head}>
            <View style={styles.title}>
              <Title>Куплю сам</Title>
            </View>
            <IconButton
              icon="share-2"
              label="Поделиться списком"
              onPress={() => sendText(selfListText(own))}
              style={styles.share}
            />
          </View>
          {own.map(item => (
            <BuyRow key={item.id} b={item} sub={buySubtitle(item)} onToggle={toggle} />
          ))}
        </Card>
      )}
      {[...ofCustomers].map(([object_id, items]) => (
        <Card key={object_id}>
          <Title>{`Привезёт заказчик · ${items[0].object_name}`}</Title>
          {items.map(item => (
            <BuyRow
              key={item.id}
              b={item}
              sub={buySubtitle(item, {underObject: true})}
              onToggle={toggle}
            />
          ))}
          <Button
            title="Попросить заказчика"
            kind="secondary"
            icon="send"
            onPress={() => sendText(customerRequestText(items, toIsoDate(new Date())))}
          />
        </Card>
      ))}
      {done.length > 0 && (
        <Card>
          <Muted>Куплено и привезено - последние</Muted>
          {done.map(item => (
            <BuyRow
              key={item.id}
              b={item}
              sub={buySubtitle(item, {isUnentered: unentered.includes(item.id)})}
              onToggle={toggle}
            />
          ))}
        </Card>
      )}
    </>
  );
}

/**
 * The negative margins let the share button keep its size without making the title row taller or
 * moving the icon away from the card's edge.
 */
const styles = StyleSheet.create({
  head: {flexDirection: 'row', alignItems: 'center'},
  title: {flex: 1},
  share: {marginVertical: -12, marginRight: -15},
});
