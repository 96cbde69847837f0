/*
 * Shows the objects that could take over changed prices and lets the user tick which of them do.
 * The ticks live in `groups`, which come in as props: a tap builds new groups with toggleOffer or
 * setAllOffer and hands them to onChange, and the sheet shows the change once they come back. No
 * price is written here. onApply tells only whether recorded work is to be corrected too, so the
 * ticked rows have to be taken from the groups last given to onChange.
 */
import {FlatList, StyleSheet, Text, View} from 'react-native';
import {formatRub} from '#/domain';
import type {OfferGroup, OfferRow} from '#/ledger/prices/object-offer';
import type {workInOffer} from '#/ledger/prices/object-offer';
import {setAllOffer, toggleOffer} from '#/ledger/prices/object-offer';
import {BottomSheet} from '#/ui/kit/BottomSheet';
import {Button} from '#/ui/kit/Button';
import {Body, Muted, Title} from '#/ui/kit/Text';
import {TickAll, TickRow} from '#/ui/kit/TickRow';
import {fs, spacing, tabular, type, usePalette} from '#/ui/theme';
import {wasMistyped} from './old-price';

type OfferSheetProps = {
  groups: readonly OfferGroup[];
  /** Work on the ticked objects that can be corrected along with the price. */
  recorded: ReturnType<typeof workInOffer>;
  onChange: (groups: OfferGroup[]) => void;
  onApply: (options: {withRecorded: boolean}) => void;
  onClose: () => void;
};

const TITLE = 'Обновить на объектах, где была такая же цена:';

export function OfferSheet({groups, recorded, onChange, onApply, onClose}: OfferSheetProps) {
  const rows = groups.flatMap(group => group.rows);
  const ticked = rows.filter(row => row.checked).length;
  // The toggle for all is hidden for a single row, so this matters from two rows on: 2 of 3 ticked
  // offers to tick all, 3 of 3 to clear them.
  const isAll = ticked === rows.length;
  // Recorded work has the mistake as well.
  const isSlip = recorded !== null && groups.every(group => wasMistyped(group.update));
  // Stands above the recorded work normally and below it after a slip, so that the likelier answer
  // comes first and looks primary. It corrects prices alone and needs at least one ticked row.
  const update = (
    <Button
      title={ticked > 0 ? `Обновить (${ticked})` : 'Обновить'}
      kind={isSlip ? 'secondary' : 'primary'}
      disabled={ticked === 0}
      onPress={() => onApply({withRecorded: false})}
    />
  );
  return (
    <BottomSheet name={TITLE} onClose={onClose}>
      <Title>{TITLE}</Title>
      {rows.length > 1 && (
        <TickAll
          on={isAll}
          title={isAll ? 'Снять все' : 'Отметить все'}
          count={`${ticked} из ${rows.length}`}
          onPress={() => onChange(setAllOffer(groups, !isAll))}
        />
      )}
      <FlatList
        data={groups}
        keyExtractor={group => group.update.work_type_id}
        renderItem={({item}) => (
          <OfferedPrice group={item} onToggle={id => onChange(toggleOffer(groups, id))} />
        )}
        style={styles.list}
      />
      <Muted>Доли бригад пересчитаются сами. Прошлые выработки и отчёты не меняются.</Muted>
      {!isSlip && update}
      {recorded && (
        <>
          <Muted>
            {`Работа, записанная до этого без отчёта: ${formatRub(recorded.amount)}. Если старая цена была ошибкой, станет ${formatRub(recorded.corrected)}.`}
          </Muted>
          <Button
            title="Исправить и записанную работу"
            kind={isSlip ? 'primary' : 'secondary'}
            onPress={() => onApply({withRecorded: true})}
          />
        </>
      )}
      {isSlip && update}
      <Button title="Не надо" kind="secondary" onPress={onClose} />
    </BottomSheet>
  );
}

/** Where less than this is left beside the price, the price takes a line of its own. */
const NAME_WIDTH = 130;

type OfferedPriceProps = {group: OfferGroup; onToggle: (lineId: string) => void};

/** A changed price with the objects that could take it over. */
function OfferedPrice({group: {update, rows}, onToggle}: OfferedPriceProps) {
  const palette = usePalette();
  // A row whose price differs from the old one is marked as the object's own: where the old price
  // is 500 ₽, a row at 450 ₽ gets «своя» before its price. The row's label and its visible text
  // share this wording.
  const priceOf = ({price}: OfferRow) =>
    price === update.old_price ? formatRub(price) : `своя ${formatRub(price)}`;
  return (
    <View style={styles.group}>
      <Body bold>{update.name}</Body>
      <Muted>{`${formatRub(update.old_price)} → ${formatRub(update.price)}`}</Muted>
      {rows.map(row => (
        <TickRow
          key={row.object_work_id}
          on={row.checked}
          label={`${row.object_name}, ${priceOf(row)}`}
          onPress={() => onToggle(row.object_work_id)}
        >
          <View style={styles.object}>
            <View style={[styles.name, {minWidth: fs(NAME_WIDTH)}]}>
              <Body>{row.object_name}</Body>
            </View>
            <Text style={[type.small, tabular, styles.price, {color: palette.inkMuted}]}>
              {priceOf(row)}
            </Text>
          </View>
        </TickRow>
      ))}
    </View>
  );
}

/**
 * The list is as high as its rows up to 420, then scrolls, and may shrink further, so the buttons
 * below it keep their room.
 */
const styles = StyleSheet.create({
  list: {flexGrow: 0, flexShrink: 1, maxHeight: 420},
  group: {paddingBottom: spacing.md},
  object: {flexDirection: 'row', flexWrap: 'wrap', columnGap: spacing.sm},
  name: {flex: 1},
  price: {marginLeft: 'auto'},
});
