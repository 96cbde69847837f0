import {memo} from 'react';
import {StyleSheet, View} from 'react-native';
import type {Money} from '#/domain';
import {parseQty, pricePerUnit} from '#/domain';
import {PROPOSED_MARK} from '#/team/proposals/proposal';
import {Field} from '#/ui/kit/Field';
import {Body, Muted} from '#/ui/kit/Text';
import {spacing} from '#/ui/theme';
import type {OpenWorks} from './output-state';
import type {WorkRow} from './output-works';

export type ChangeWorks = (edit: (old: OpenWorks) => OpenWorks) => void;

type WorkVolumeProps = {
  work: WorkRow;
  price: Money;
  /** As typed. */
  volume: string;
  /** By a crew member, to the object's owner. */
  isProposed: boolean;
  /** The user has just picked the work, to type its volume at once. */
  isPicked: boolean;
  changeWorks: ChangeWorks;
};

/** One of many: a keystroke in one must not draw the others. */
export const WorkVolume = memo(function WorkVolume({
  work,
  price,
  volume,
  isProposed,
  isPicked,
  changeWorks,
}: WorkVolumeProps) {
  const {object_work_id: id, name, unit} = work;
  return (
    <View style={styles.work}>
      <Body bold>{name}</Body>
      <Muted>{priceLine(work, price, isProposed)}</Muted>
      <Field
        label={`Объём, ${unit} - можно «12+8+15»`}
        value={volume}
        onChangeText={text => changeWorks(old => ({...old, qty: {...old.qty, [id]: text}}))}
        placeholder="0"
        parse={parseQty}
        autoFocus={isPicked}
        calc
      />
    </View>
  );
});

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
});
