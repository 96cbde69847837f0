/*
 * Shows what material lies on an object as a card that folds down to a one-line summary. The
 * summary governs the card: without one the header cannot be pressed, the arrow is gone and a text
 * says that nothing lies here. Unfolded, it lists each stock line with its notes. The two buttons
 * below depend on their own lists, so they can be used while the card is folded.
 */
import {useState} from 'react';
import {StyleSheet, View} from 'react-native';
import {reserveOf} from '#/ledger/crews/reserve';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Icon} from '#/ui/kit/Icon';
import {fading, Pressable} from '#/ui/kit/Pressable';
import {Body, Muted, Title} from '#/ui/kit/Text';
import {spacing, TAP_MIN, usePalette} from '#/ui/theme';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {stockNotes, stockSummary} from './object-card';
import type {ObjectCardData} from './object-card-data';
import {RETURN_TO_CUSTOMER, returnLeftovers} from './return-leftovers';

type LyingMaterialProps = {
  data: Pick<
    ObjectCardData,
    'object' | 'stock' | 'movable' | 'returnable' | 'incoming' | 'lying' | 'unpriced' | 'crews'
  >;
  /**
   * Moving is left to the parent, while the return to the customer is started in this component.
   */
  onMoveAll: () => void;
};

/** The material that lies on the object, folded until it is asked for. */
export function LyingMaterial({data, onMoveAll}: LyingMaterialProps) {
  const palette = usePalette();
  const db = useWorkspaceDb();
  const [isOpen, setOpen] = useState(false);
  const {object, stock, movable, returnable, incoming, lying, unpriced} = data;
  // A member is told only that nothing lies here; others also read how material gets onto the
  // object.
  const {member} = data.crews;
  const summary = stockSummary(stock.length, lying, unpriced);
  // isOpen keeps the last choice even when the summary disappears, so both are checked. Otherwise
  // an empty card would be announced as expanded, with its arrow turned. If material comes back,
  // the card is unfolded again.
  const showsLines = isOpen && summary !== null;
  return (
    <Card>
      <Pressable
        role="button"
        aria-label={`${showsLines ? 'Свернуть' : 'Развернуть'} материал на объекте`}
        aria-expanded={showsLines}
        disabled={!summary}
        onPress={() => setOpen(!isOpen)}
        style={fading(styles.head)}
      >
        <View style={styles.texts}>
          <Title>Материал на объекте</Title>
          {summary && <Muted>{summary}</Muted>}
        </View>
        {summary && (
          <View style={showsLines && styles.turned}>
            <Icon name="chevron-right" size={22} color={palette.inkMuted} />
          </View>
        )}
      </Pressable>
      {!summary && (
        <Muted>
          {member
            ? 'Ничего не лежит.'
            : 'Ничего не лежит. Приход с этим объектом или перемещение со склада - появится здесь.'}
        </Muted>
      )}
      {showsLines &&
        stock.map(line => {
          const {material_id: id, name} = line;
          // Looked up line by line, and only while the card is unfolded, so a folded card costs no
          // such queries. It comes from the database rather than from data, unlike the incoming
          // quantity, which counts as 0 for a material that has no entry.
          const reserve = reserveOf(db, object.id, id);
          return (
            <View key={id} style={styles.line}>
              <Body bold>{name}</Body>
              {stockNotes(line, incoming.get(id) ?? 0, reserve).map(note => (
                <Muted key={note}>{note}</Muted>
              ))}
            </View>
          );
        })}
      {movable.length > 0 && (
        <Button
          title="Переместить остатки"
          icon="arrow-left-right"
          kind="secondary"
          onPress={onMoveAll}
        />
      )}
      {returnable.length > 0 && (
        <Button
          title={RETURN_TO_CUSTOMER}
          icon="undo-2"
          kind="secondary"
          onPress={() => returnLeftovers(db, object.id, returnable)}
        />
      )}
    </Card>
  );
}

const styles = StyleSheet.create({
  head: {flexDirection: 'row', alignItems: 'center', minHeight: TAP_MIN, gap: spacing.sm},
  texts: {flex: 1},
  turned: {transform: [{rotate: '90deg'}]},
  line: {gap: 2, paddingVertical: spacing.xs},
});
