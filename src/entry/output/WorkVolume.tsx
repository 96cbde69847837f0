import {memo} from 'react';
import {StyleSheet, View} from 'react-native';
import type {Money} from '#/domain';
import {parseQty, pricePerUnit} from '#/domain';
import {PROPOSED_MARK} from '#/team/proposals/proposal';
import {Field} from '#/ui/kit/Field';
import {SquareButton} from '#/ui/kit/SquareButton';
import {Body, Muted} from '#/ui/kit/Text';
import {spacing} from '#/ui/theme';
import {OfferedPrice} from '#/widgets/prices/OfferedPrice';
import type {PickedWorks, WorkRow} from './output-works';
import {askedPrice} from './output-works';

export type ChangeWorks = (edit: (old: PickedWorks) => PickedWorks) => void;

type WorkVolumeProps = {
  work: WorkRow;
  price: Money;
  /** Another price that may be taken: that of the list, or the one that it had on the day of the work. */
  offered: Money | null;
  /** As typed. */
  volume: string;
  /** By a crew member, to the object's owner. */
  isProposed: boolean;
  /** The user has just picked the work, to type its volume at once. */
  isJustPicked: boolean;
  changeWorks: ChangeWorks;
  takePrice: (lineId: string, price: Money) => void;
  /** For a work that the user picked, and that must get a volume or go. */
  remove: ((lineId: string) => void) | null;
};

/** One of many: a keystroke in one must not draw the others. */
export const WorkVolume = memo(function WorkVolume({
  work,
  price,
  offered,
  volume,
  isProposed,
  isJustPicked,
  changeWorks,
  takePrice,
  remove,
}: WorkVolumeProps) {
  const {object_work_id: id, name, unit} = work;
  return (
    <View style={styles.work}>
      <Body bold>{name}</Body>
      <Muted>{priceLine(work, price, isProposed)}</Muted>
      {offered !== null && (
        <OfferedPrice
          price={offered}
          unit={unit}
          source={offered === askedPrice(work) ? listOf(work) : undefined}
          onTake={() => takePrice(id, offered)}
        />
      )}
      <View style={styles.volume}>
        <View style={styles.grows}>
          <Field
            label={`Объём, ${unit} - можно «12+8+15»`}
            value={volume}
            onChangeText={text => changeWorks(old => ({...old, qty: {...old.qty, [id]: text}}))}
            placeholder="0"
            parse={parseQty}
            autoFocus={isJustPicked}
            calc
          />
        </View>
        {remove && (
          <SquareButton icon="trash-2" label={`Убрать «${name}»`} onPress={() => remove(id)} />
        )}
      </View>
    </View>
  );
});

const listOf = ({price}: WorkRow) => (price > 0 ? 'В прайсе объекта' : 'В основном прайсе');

function priceLine(work: WorkRow, price: Money, isProposed: boolean): string {
  const priced = pricePerUnit({price, unit: work.unit});
  if (!isProposed) return priced + remark(work);
  return `${priced} · ${PROPOSED_MARK}: заказчик добавит в прайс или откажет`;
}

function remark({pending, removed}: WorkRow): string {
  if (pending) return ' · добавится в прайс объекта при сохранении';
  return removed ? ' · убрана из прайса объекта' : '';
}

const styles = StyleSheet.create({
  work: {gap: spacing.xs, paddingVertical: spacing.xs},
  volume: {flexDirection: 'row', alignItems: 'flex-end', gap: spacing.sm},
  grows: {flex: 1},
});
