/*
 * Offers materials that run low in two steps: a short card with the first names, then a list of
 * checkboxes whose choice goes to the buy list. One state value decides which step is drawn, and
 * both adding and cancelling lead back to the first.
 */
import {useState} from 'react';
import {StyleSheet, View} from 'react-native';
import {seedDeps} from '#/db/app-db';
import type {lowNotInList} from '#/ledger/buying/buy-list';
import {addBuyItem} from '#/ledger/buying/buy-list';
import {attempt} from '#/ui/errors/show-error';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {fading, Pressable} from '#/ui/kit/Pressable';
import {toggleOne} from '#/ui/kit/selection';
import {Body, Muted} from '#/ui/kit/Text';
import {spacing, TAP_MIN, usePalette} from '#/ui/theme';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {CheckCircle} from './BuyRow';

/**
 * With six materials low, the short card names four and ends in an ellipsis; with exactly four
 * there is none.
 */
const NAMED = 4;

/** Offers what runs low for the buy list. */
export function LowMaterials({low}: {low: ReturnType<typeof lowNotInList>}) {
  const palette = usePalette();
  const db = useWorkspaceDb();
  // Null means the short card; a set, even an empty one, means that the user is choosing. Clearing
  // it to an empty set would therefore not close the list.
  const [picked, setPicked] = useState<ReadonlySet<string> | null>(null);

  // Filtered from the current list and not taken from the ticks, so a material that has left the
  // list meanwhile is neither counted nor added.
  const chosen = low.filter(material => picked?.has(material.id));
  const add = () => {
    // The choice goes in as a whole: if one item fails, the transaction takes back those before
    // it. The ticks are dropped only after success, so the user can try again without choosing
    // anew.
    const isAdded = attempt(() =>
      db.transaction(tx => {
        for (const {id} of chosen) {
          addBuyItem(tx, {name: '', material_id: id, who: 'self'}, seedDeps);
        }
      }),
    );
    if (isAdded) setPicked(null);
  };

  const head = <Body bold>{`Заканчивается: ${low.length}`}</Body>;
  if (!picked) {
    const names = low.slice(0, NAMED).map(material => material.name);
    return (
      <Card>
        {head}
        <Muted>{names.join(', ') + (low.length > NAMED ? '…' : '')}</Muted>
        <Button
          title="Выбрать, что добавить в «Купить»"
          kind="secondary"
          onPress={() => setPicked(new Set())}
        />
      </Card>
    );
  }
  return (
    <Card>
      {head}
      {low.map(({id, name}) => (
        <Pressable
          key={id}
          role="checkbox"
          aria-checked={picked.has(id)}
          onPress={() => setPicked(toggleOne(picked, id))}
          style={fading(styles.material)}
        >
          <CheckCircle on={picked.has(id)} color={palette.bronze} mark={palette.onBronze} />
          <View style={styles.name}>
            <Body>{name}</Body>
          </View>
        </Pressable>
      ))}
      <Button
        title={chosen.length > 0 ? `Добавить выбранные: ${chosen.length}` : 'Отметьте, что купить'}
        disabled={chosen.length === 0}
        onPress={add}
      />
      <Button title="Отмена" kind="secondary" onPress={() => setPicked(null)} />
    </Card>
  );
}

const styles = StyleSheet.create({
  material: {flexDirection: 'row', alignItems: 'center', gap: spacing.sm, minHeight: TAP_MIN},
  name: {flex: 1},
});
